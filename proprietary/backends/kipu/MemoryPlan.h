#pragma once

#include "proprietary/backends/kipu/MemCtrl.h"

namespace quiren::kipu {

// A place for each request. L1 and L2 are one buffer each, shared by offsets. In DRAM each place is
// a buffer, which several requests have one after the other.
struct MemoryPlan {
  struct Place {
    MemoryObject::Level level = MemoryObject::kDram;
    uint64_t size = 0;    // with the request's leading shift
    uint64_t offset = 0;  // in L1 or L2
  };

  std::vector<Place> places;
  std::map<Id, uint32_t> placeOfRequest;  // without those that are empty, or found no room
  bool meetsPreference = true;            // everyone lies where he wanted to
  uint64_t l1Peak = 0, l2Peak = 0;        // sizes of both buffers
  uint64_t dramTotal = 0;
};

inline constexpr uint32_t kUnlimited = ~0u;

// Costs what its requests cost, however long the network is: the search for tiles asks often.
MemoryPlan RunMemoryPlan(const MemCtrl& memory, uint32_t l1Capacity, uint32_t l2Capacity);

// How many bytes of L1 and of L2 are taken while each layer runs.
struct LayerMemory {
  uint64_t l1 = 0, l2 = 0;
};
std::vector<LayerMemory> GetMemoryByLayer(const MemCtrl& memory, const MemoryPlan& plan);

// Of the level that such requests prefer.
const char* GetRequestTypeName(uint32_t type);

}  // namespace quiren::kipu
