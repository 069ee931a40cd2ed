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

// The operation of the caller's model from which a layer was made.
struct OpOrigin {
  uint32_t id = 0;  // LayerOrigin::kUnknown if the layer comes from none
  std::string name;
  QUIREN_STORED(id, name)
};

// Maps the commands of a compiled result to the operations of the model that they compute, so that
// a profile can name these operations.
struct OpOriginMap {
  struct Label {
    uint64_t id = 0;
    std::string name;
    QUIREN_STORED(id, name)
  };
  struct Entry {
    std::vector<OpOrigin> origins;
    // These two belong to the stored form, but are always empty.
    std::vector<Label> labels;
    std::vector<Label> notes;
    QUIREN_STORED(origins, labels, notes)
  };

  void Add(uint64_t command, OpOrigin origin) {
    commands[command].origins.push_back(std::move(origin));
  }
  // Adds the origin of a layer, or the origins of the members of a composite. Each is added once.
  void AddLayer(uint64_t command, const qir::Layer& layer);

  // Tells for each command which operations of the model it computes. The key is a number that the
  // backend chooses, such as the command's position. A command can have several keys, or be
  // missing.
  std::map<uint64_t, Entry> commands;
  QUIREN_STORED(commands)
};

// Stores the map in a section of the compiled result, unless it has such a section.
void WriteOpOriginSection(dla::CompiledResult& result, const OpOriginMap& origins);

}  // namespace quiren::platforms
