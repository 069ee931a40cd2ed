#include "compiler/allocator/BufferMapping.h"

#include <utility>

#include "common/Log.h"
#include "compiler/allocator/IntervalColoringAllocator.h"
#include "compiler/allocator/TieredBufferMapping.h"

namespace quiren::compiler {
namespace {

// Gives every object a buffer of its own.
class PerObjectBufferMapping : public BufferMapping {
 public:
  explicit PerObjectBufferMapping(const dla::ObjectDeclTable& objects) : objects_(objects) {}

  AllocationResult Allocate() override {
    AllocationResult result;
    AddPerObjectBuffers(objects_, [](uint64_t) { return true; }, result);
    return result;
  }

 private:
  const dla::ObjectDeclTable& objects_;
};

// Returns which type of buffer an object of this kind gets if it shares the buffer with no other.
dla::BufferType GetBufferType(dla::ObjectKind kind) {
  switch (kind) {
    case dla::ObjectKind::kInput:
      return dla::BufferType::kInput;
    case dla::ObjectKind::kOutput:
      return dla::BufferType::kOutput;
    case dla::ObjectKind::kConstant:
      return dla::BufferType::kStatic;
    case dla::ObjectKind::kTemporary:
      break;
  }
  return dla::BufferType::kTemporary;
}

}  // namespace

// Appends a buffer, into which memory objects can be placed, and returns its id.
uint32_t AllocationResult::AddBuffer(uint64_t size, dla::BufferType type,
                                     dla::MemoryAffinity affinity, uint8_t addressGroup) {
  dla::BufferRecord& buffer = buffers.emplace_back();
  buffer.targetSize = size;
  buffer.id = static_cast<uint32_t>(buffers.size() - 1);
  buffer.bufferType = type;
  buffer.memoryAffinity = affinity;
  buffer.addrGroupId.mGroupId = addressGroup;
  buffer.alwaysRebind = true;
  return buffer.id;
}

// Puts a memory object, such as a tensor, into a buffer, `offset` bytes from where that begins.
// Returns false, and changes nothing, if the object has a place already.
bool AllocationResult::Place(uint64_t id, const dla::ObjectDecl& object, uint32_t buffer,
                             uint64_t offset) {
  const dla::ObjectEntry entry = {.objSize = object.size,
                                  .offsetInBuffer = offset,
                                  .dims = object.dims,
                                  .pitch = object.pitch,
                                  .bufferId = buffer,
                                  .dataType = object.dataType,
                                  .rawDataType = object.rawDataType};
  return objects.emplace(id, entry).second;
}

void AllocationResult::PlaceInOwnBuffer(uint64_t id, const dla::ObjectDecl& object) {
  if (!Place(id, object, static_cast<uint32_t>(buffers.size()))) return;
  AddBuffer(object.size, GetBufferType(object.kind), dla::MemoryAffinity::kDram);
}

// Returns the strategy by which tensors and other memory objects get places in buffers. The options
// can name one. If they say kAutomatic, the backend chooses, and it can say kAutomatic, too.
std::unique_ptr<BufferMapping> CreateBufferMapping(const BufferMappingRequest& request) {
  auto mode = static_cast<BufferMappingMode>(request.options.bufferMapping);
  if (mode == BufferMappingMode::kAutomatic) mode = request.mode;
  // If the first `base` bytes of L1, the fast memory on the chip, are taken, only interval
  // colouring can leave them out.
  if (request.base != 0) mode = BufferMappingMode::kIntervalColoring;

  switch (mode) {
    case BufferMappingMode::kPerObject:
      return std::make_unique<PerObjectBufferMapping>(request.objects);
    case BufferMappingMode::kAutomatic:  // neither the options nor the backend have chosen
    case BufferMappingMode::kTiered:
    case BufferMappingMode::kTieredWithSlots:  // TieredBufferMapping asks the options about slots
      return std::make_unique<TieredBufferMapping>(request);
    case BufferMappingMode::kIntervalColoring:
      return std::make_unique<IntervalColoringAllocator>(request);
  }
  LogFatal("Unknown buffer mapping strategy");
}

dla::MemoryMap BuildMemoryObjectTable(BufferMapping& mapping) {
  AllocationResult result = mapping.Allocate();
  return dla::MemoryMap::Build(result.objects, std::move(result.buffers));
}

void AddPerObjectBuffers(const dla::ObjectDeclTable& objects,
                         const std::function<bool(uint64_t id)>& filter, AllocationResult& result) {
  for (const auto& [id, object] : objects) {
    if (filter(id)) result.PlaceInOwnBuffer(id, object);
  }
}

double GetTransferCost(uint64_t bytesInL1, uint64_t otherBytes, uint32_t weight) {
  // L1 counts as five times as fast as ordinary memory.
  constexpr int kL1Speed = 40;
  constexpr int kOrdinarySpeed = 8;
  return weight * (static_cast<double>(bytesInL1) / kL1Speed +
                   static_cast<double>(otherBytes) / kOrdinarySpeed);
}

}  // namespace quiren::compiler
