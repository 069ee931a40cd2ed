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

  // How many bytes the commands move from and to each object, by the object's id. The more they
  // are, the more is an object worth a place in L1. An object that isn't in the map counts 0 bytes.
  // A backend that doesn't know the numbers leaves out the map, and then every object counts its
  // size.
  std::optional<std::map<uint64_t, uint64_t>> objectSizes;
};

namespace compiler {

// The place of a memory object. A backend can ask for a place with a hint, and the compiler tells
// the backend with a hint where it has put the object. A member that is std::nullopt isn't decided.
struct MemoryHint {
  // Whether the hint gives an exact place in L1.
  bool FixesL1Placement() const {
    return affinity == dla::MemoryAffinity::kL1 && addressGroup && offset && size;
  }
  bool operator==(const MemoryHint&) const = default;

  // Which L1 buffer has the object. AddressGroup::kNone is the one that all results of a network
  // share: a result finds there the objects that an earlier one has written.
  std::optional<uint8_t> addressGroup;
  std::optional<dla::MemoryAffinity> affinity;
  std::optional<uint64_t> offset;  // in that buffer, in bytes
  std::optional<uint64_t> size;    // how many bytes are reserved for the object
};
using MemoryHints = std::map<uint64_t, MemoryHint>;  // by object id

}  // namespace compiler
}  // namespace quiren
