#pragma once

#include <cstdint>
#include <map>
#include <optional>

#include "compiler/OrderGraph.h"
#include "qir/serialization/MemoryMap.h"

namespace quiren {

// How a backend's commands use its memory objects. Where the objects are placed depends on it.
struct BufferTables {
  OrderGraph order;  // which command reads and writes which objects, and what runs before what

  // How many bytes the backend's commands move from and to each object, by the object's id. The
  // more bytes, the more it is worth to have the object in L1. An object that isn't in the map
  // counts as 0 bytes. If a backend doesn't set the map at all, each object counts as its size.
  std::optional<std::map<uint64_t, uint64_t>> objectSizes;
};

namespace compiler {

// The place of a memory object. A backend can ask for a place with a hint, and the compiler tells
// the backend with a hint where it has put the object. A member that is std::nullopt isn't decided.
struct MemoryHint {
  // Returns whether the hint gives an exact place in L1.
  bool FixesL1Placement() const {
    return affinity == dla::MemoryAffinity::kL1 && addressGroup && offset && size;
  }
  bool operator==(const MemoryHint&) const = default;

  // Tells in which L1 buffer the object lies, if `affinity` is kL1. All compiled steps of a network
  // share one L1 buffer, so that a step can leave a tensor there for a later step.
  // AddressGroup::kNone stands for this shared buffer.
  std::optional<uint8_t> addressGroup;
  std::optional<dla::MemoryAffinity> affinity;
  std::optional<uint64_t> offset;  // in that buffer, in bytes
  std::optional<uint64_t> size;    // how many bytes are reserved for the object
};
using MemoryHints = std::map<uint64_t, MemoryHint>;  // by object id

}  // namespace compiler
}  // namespace quiren
