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

// Tells where the memory objects of a compiled piece lie. A compiled piece is what one backend
// makes of its part of a network. Each object lies in a buffer, alone or with others.
struct AllocationResult {
  // Appends a buffer and returns its id, which is its position in `buffers`.
  uint32_t AddBuffer(uint64_t size, dla::BufferType type, dla::MemoryAffinity affinity,
                     uint8_t addressGroup = dla::AddressGroup::kNone);
  // Puts an object into a buffer, `offset` bytes from where that begins. Returns false, and changes
  // nothing, if the object has a place already.
  bool Place(uint64_t id, const dla::ObjectDecl& object, uint32_t buffer, uint64_t offset = 0);
  // Gives an object a new buffer in ordinary memory, unless the object has a place already.
  void PlaceInOwnBuffer(uint64_t id, const dla::ObjectDecl& object);

  std::map<uint64_t, dla::ObjectEntry> objects;  // by object id
  std::vector<dla::BufferRecord> buffers;
};

// A strategy that finds places for memory objects. Some objects may get none, such as empty ones.
class BufferMapping {
 public:
  virtual ~BufferMapping() = default;
  virtual AllocationResult Allocate() = 0;
};

enum class BufferMappingMode : uint8_t {
  kAutomatic = 0,         // the mode that the backend asks for; kTiered if it asks for none
  kPerObject = 1,         // every object has a buffer of its own
  kTiered = 2,            // see TieredBufferMapping
  kTieredWithSlots = 3,   // like kTiered, but L1 is normally a single buffer for many objects.
                          // Only CompilerOptions::bufferMapping can choose this mode. If a
                          // backend asks for it, it gets kTiered.
  kIntervalColoring = 4,  // see IntervalColoringAllocator
};

// The objects that a strategy shall place, and what it needs to know for that.
struct BufferMappingRequest {
  const CompilerOptions& options;
  const dla::ObjectDeclTable& objects;
  const OrderGraph& schedule;  // the commands that read and write the objects
  // Hints for some objects: in which memory an object should lie, or at which offset in L1 it must
  // lie. May be nullptr. Only interval colouring heeds offsets.
  const MemoryHints* hints = nullptr;
  // Only for interval colouring: rates a choice of objects for L1, see CostFunction. By default,
  // the cost is the time that it takes to move each object once.
  CostFunction cost = nullptr;
  uint32_t alignment = 256;  // in bytes, of objects that share a buffer; used by interval colouring
  // The strategy that the backend prefers, or kAutomatic if it prefers none. If
  // `options.bufferMapping` names a strategy, that strategy is used instead.
  BufferMappingMode mode = BufferMappingMode::kAutomatic;

  // The first free byte of L1. It isn't rounded up to `alignment`. If `base` isn't 0, interval
  // colouring is used even if `mode` or the options name another strategy, since no other strategy
  // heeds `base`.
  uint64_t base = 0;
  // Only for interval colouring: what happens to temporary objects of fixed size that get no place
  // in L1. With `true`, they get a place in ordinary memory. With `false`, they get no place, and
  // are missing in the result.
  bool placeRestInDram = true;
};

// Chooses the strategy for a request. All that the request refers to must outlive the strategy.
std::unique_ptr<BufferMapping> CreateBufferMapping(const BufferMappingRequest& request);

// Lets `mapping` place its memory objects, and returns the objects and their buffers in the form
// that a dla::CompiledResult stores.
dla::MemoryMap BuildMemoryObjectTable(BufferMapping& mapping);

// Calls `filter` with the id of each object. If `filter` returns true, gives the object a buffer of
// its own in ordinary memory, unless the object has a place already.
void AddPerObjectBuffers(const dla::ObjectDeclTable& objects,
                         const std::function<bool(uint64_t id)>& filter, AllocationResult& result);

// Returns `weight` times the time that it takes to move `bytesInL1` bytes from or to L1, and
// `otherBytes` bytes from or to ordinary memory. Only good for comparisons: it has no unit.
double GetTransferCost(uint64_t bytesInL1, uint64_t otherBytes, uint32_t weight);

}  // namespace quiren::compiler
