#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "qir/serialization/StoredFields.h"

namespace quiren::dla {
struct CompiledResult;
}
namespace quiren::qir {
class Layer;
}

namespace quiren::platforms {

// The operation of the model that a layer was made from.
struct OpOrigin {
  uint32_t id = 0;
  std::string name;
  QUIREN_STORED(id, name)
};

// Which operations each command of a compiled result carries out, so that profiles can name them.
// The backend and its device agree on what the keys are.
struct OpOriginMap {
  struct Label {
    uint64_t id = 0;
    std::string name;
    QUIREN_STORED(id, name)
  };
  struct Entry {
    std::vector<OpOrigin> origins;
    std::vector<Label> labels;  // these two are kept, but nobody fills them
    std::vector<Label> notes;
    QUIREN_STORED(origins, labels, notes)
  };

  void Add(uint64_t command, OpOrigin origin) {
    commands[command].origins.push_back(std::move(origin));
  }
  // The layer's, or once each those of a composite's members. ~0 stands for none.
  void AddLayer(uint64_t command, const qir::Layer& layer);

  std::map<uint64_t, Entry> commands;
  QUIREN_STORED(commands)
};

// Stores the map with the compiled result, unless it has one.
void WriteOpOriginSection(dla::CompiledResult& result, const OpOriginMap& origins);

}  // namespace quiren::platforms
