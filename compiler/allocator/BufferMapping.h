#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "compiler/BufferTables.h"
#include "compiler/CompilerOptions.h"
#include "compiler/allocator/L1Selection.h"
#include "qir/serialization/MemoryMap.h"
#include "qir/serialization/ObjectDeclTable.h"

namespace quiren::compiler {

// Where the objects of a compiled piece lie.
struct AllocationResult {
  // Returns the id of the new buffer, its position in the list.
  uint32_t AddBuffer(uint64_t size, dla::BufferType type, dla::MemoryAffinity affinity,
                     uint8_t addressGroup = dla::AddressGroup::kNone);
  // An object keeps the first place it gets; false when it has one.
  bool Place(uint64_t id, const dla::ObjectDecl& object, uint32_t buffer, uint64_t offset = 0);
  // In ordinary memory.
  void PlaceInOwnBuffer(uint64_t id, const dla::ObjectDecl& object);

  std::map<uint64_t, dla::ObjectEntry> objects;
  std::vector<dla::BufferRecord> buffers;
};

// A strategy that gives every object its place.
class BufferMapping {
 public:
  virtual ~BufferMapping() = default;
  virtual AllocationResult Allocate() = 0;
};

enum class BufferMappingMode : uint8_t {
  kAutomatic = 0,         // what the backend asks for, else kTiered
  kPerObject = 1,         // every object alone in its buffer
  kTiered = 2,            // see TieredBufferMapping
  kTieredWithSlots = 3,   // the same, with objects of any size side by side in L1
  kIntervalColoring = 4,  // see IntervalColoringAllocator
};

struct BufferMappingRequest {
  const CompilerOptions& options;
  const dla::ObjectDeclTable& objects;
  const OrderGraph& schedule;
  const MemoryHints* hints = nullptr;
  CostFunction cost = nullptr;  // by default the time that moving all objects once takes
  uint32_t alignment = 256;     // of the objects that share a buffer
  BufferMappingMode mode = BufferMappingMode::kAutomatic;  // the options' mode goes before it
  uint64_t base = 0;       // L1 may be used from here; only interval colouring can heed it
  bool emitRegion = true;  // false: only what lies in L1 is of interest
};

// What is in the request must outlive the strategy.
std::unique_ptr<BufferMapping> CreateBufferMapping(const BufferMappingRequest& request);

dla::MemoryMap BuildMemoryObjectTable(BufferMapping& mapping);

// Gives each object that the filter accepts a buffer of its own.
void AddPerObjectBuffers(const dla::ObjectDeclTable& objects,
                         const std::function<bool(uint64_t id)>& filter, AllocationResult& result);

// The time to move the objects of a proposal, in units that only compare: L1 is five times as fast.
double GetTransferCost(uint64_t bytesInL1, uint64_t otherBytes, uint32_t weight);

}  // namespace quiren::compiler
