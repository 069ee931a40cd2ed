#pragma once

#include "proprietary/backends/kipu/MemCtrl.h"

namespace quiren::kipu {

// Tells where each memory request of a compilation gets its memory. L1 and L2 are one buffer each,
// in which a place is a range of bytes. In DRAM, each place is a buffer of its own, which several
// requests can use one after the other.
struct MemoryPlan {
  struct Place {
    MemoryObject::Level level = MemoryObject::kDram;
    // The size in bytes. This includes the bytes that stay free in front of the data
    // (MemoryRequest::leadingShift).
    uint64_t size = 0;
    uint64_t offset = 0;  // in L1 or L2; 0 in DRAM
  };

  std::vector<Place> places;
  // For each request, the index of its place in `places`. Empty requests have no place, nor have
  // requests for which there was no room.
  std::map<Id, uint32_t> placeOfRequest;
  // Whether all requests lie in the memory that they prefer. False if there is an empty request.
  bool meetsPreference = true;
  uint64_t l1Peak = 0, l2Peak = 0;  // how many bytes of L1 and L2 the plan needs
  uint64_t dramTotal = 0;           // how many bytes of DRAM the plan needs
};

inline constexpr uint32_t kUnlimited = ~0u;

// Finds a place for each memory request, if there is room. Capacities are in bytes, or kUnlimited.
// This function has to be fast, because the search for tile sizes calls it often. So its run time
// depends on the number of requests, not on the length of the network.
MemoryPlan RunMemoryPlan(const MemCtrl& memory, uint32_t l1Capacity, uint32_t l2Capacity);

// How many bytes of L1 and L2 are in use while a layer runs.
struct LayerMemory {
  uint64_t l1 = 0, l2 = 0;
};
// Returns how much memory on the chip is in use while each layer runs, by the index of the layer.
std::vector<LayerMemory> GetMemoryByLayer(const MemCtrl& memory, const MemoryPlan& plan);

// Returns the name of the memory that requests of this RequestType prefer, such as "L1".
const char* GetRequestTypeName(uint32_t type);

}  // namespace quiren::kipu
