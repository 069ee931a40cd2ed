#pragma once

#include <cstdint>
#include <map>
#include <optional>

#include "compiler/OrderGraph.h"
#include "qir/serialization/MemoryMap.h"

namespace quiren {

// What a backend's commands do with its memory objects.
struct BufferTables {
  OrderGraph order;

  // How many bytes the commands move from and to each object, where the backend knows; objects that
  // are missing then count 0. Without this map an object counts its size.
  std::optional<std::map<uint64_t, uint64_t>> objectSizes;
};

namespace compiler {

// A decision, or a wish, about the place of a memory object.
struct MemoryHint {
  // Whether all is said about a place in L1.
  bool FixesL1Placement() const {
    return affinity == dla::MemoryAffinity::kL1 && addressGroup && offset && size;
  }
  bool operator==(const MemoryHint&) const = default;

  // Of the L1 buffer. AddressGroup::kNone stands for the L1 that all results of a network see as
  // one memory: an object that one of them leaves there, the next one finds.
  std::optional<uint8_t> addressGroup;
  std::optional<dla::MemoryAffinity> affinity;
  std::optional<uint64_t> offset;  // in the group's buffer
  std::optional<uint64_t> size;    // reserved there
};
using MemoryHints = std::map<uint64_t, MemoryHint>;  // by object id

}  // namespace compiler
}  // namespace quiren
