#include "compiler/allocator/TieredBufferMapping.h"

#include <limits>

#include "common/Arithmetic.h"
#include "common/Log.h"

namespace quiren::compiler {
namespace {

constexpr uint32_t kGranule = 256;     // bytes: buffers take multiples of it, slots have its size
constexpr uint8_t kOnChipGroup = 254;  // on-chip memory that no other compiled piece looks into

uint64_t Align(uint64_t size) { return AlignTo(size, kGranule); }

// Returns into how many slots to cut L1: 0 unless the options ask for slots, and 0 for two cores.
uint32_t GetSlotCount(const CompilerOptions& options) {
  const bool useSlots =
      static_cast<BufferMappingMode>(options.bufferMapping) == BufferMappingMode::kTieredWithSlots;
  return useSlots && options.zunaCores != 2 ? options.l1Size / kGranule : 0;
}

}  // namespace

TieredBufferMapping::TieredBufferMapping(const BufferMappingRequest& request)
    : objects_(request.objects),
      schedule_(request.schedule),
      hints_(request.hints),
      pools_{{dla::MemoryAffinity::kL1, request.options.l1Size, {}},
             {dla::MemoryAffinity::kL2, request.options.l2Size, {}},
             {dla::MemoryAffinity::kDram, std::numeric_limits<uint64_t>::max(), {}}},
      slots_(GetSlotCount(request.options)) {
  if (slots_.size() != 0) pools_[0].capacity = 0;  // the slots take all of L1
}

// Inputs and constants get buffers of their own. For the other objects, walks through the commands
// in their order. An object gets its buffer when a command writes it, and gives it back to later
// objects after the last command that reads it. Outputs keep theirs.
AllocationResult TieredBufferMapping::Allocate() {
  for (const dla::ObjectKind kind : {dla::ObjectKind::kInput, dla::ObjectKind::kConstant}) {
    AddPerObjectBuffers(
        objects_, [&](uint64_t id) { return objects_.Find(id)->kind == kind; }, result_);
  }
  if (schedule_.sequences().empty()) return std::move(result_);

  // Count how many commands read each object. A command may list an object twice, but counts once.
  const OrderGraph::Sequence& commands = schedule_.sequences().front();
  std::unordered_map<uint64_t, uint32_t> readsLeft;
  for (const OrderGraph::Command& command : commands) {
    for (uint64_t id : std::set(command.inputs.begin(), command.inputs.end())) ++readsLeft[id];
  }

  for (const OrderGraph::Command& command : commands) {
    for (uint64_t id : command.outputs) PlaceOutput(id);
    for (uint64_t id : std::set(command.inputs.begin(), command.inputs.end())) {
      if (--readsLeft[id] == 0) Release(id);
    }
  }
  return std::move(result_);
}

// Places an object that the current command writes in the fastest memory that has room and that the
// object may use. There is a pool for each memory: L1, L2, and ordinary memory, which has room for
// everything.
void TieredBufferMapping::PlaceOutput(uint64_t id) {
  const dla::ObjectDecl* object = objects_.Find(id);
  QUIREN_CHECK(object) << "object " << id << " was not declared";
  if (object->dims.IsDynamic()) return result_.PlaceInOwnBuffer(id, *object);
  if (object->size == 0 || result_.objects.count(id)) return;

  // Find the fastest memory that the object may use. The values of MemoryAffinity go from the
  // fastest memory to the slowest, and begin with kUnknown, which rules out none. Outputs of the
  // compiled piece must lie in ordinary memory. A hint rules out memories faster than its own.
  auto fastest = dla::MemoryAffinity::kUnknown;
  if (object->kind == dla::ObjectKind::kOutput) {
    fastest = dla::MemoryAffinity::kDram;
  } else if (hints_ && hints_->count(id)) {
    fastest = hints_->at(id).affinity.value_or(fastest);
  }

  // L1 can be cut into slots, small pieces of equal size. Then its pool has no room.
  const bool mayUseL1 = fastest <= dla::MemoryAffinity::kL1;
  if (mayUseL1 && PlaceInSlots(id, *object)) return;

  // Otherwise take a buffer from the fastest pool that has room.
  for (Pool& pool : pools_) {
    if (pool.affinity < fastest) continue;
    const std::optional<uint32_t> buffer = TakeBuffer(pool, *object);
    if (!buffer) continue;
    result_.Place(id, *object, *buffer);
    // Release gives back the memory of objects with an assignment. Outputs keep theirs.
    const bool isReleased = object->kind != dla::ObjectKind::kOutput;
    if (isReleased) assignments_[id] = {&pool, *buffer, /*slotCount=*/0};
    return;
  }
}

// Places an object in L1 if that is cut into slots, small pieces of equal size. The object needs
// enough free slots next to each other; returns false if there aren't any.
bool TieredBufferMapping::PlaceInSlots(uint64_t id, const dla::ObjectDecl& object) {
  const uint64_t count = Align(object.size) / kGranule;
  if (count > slots_.size()) return false;
  const uint32_t first = slots_.FindBestRun(count);
  if (first == SlotBitmap::kNone) return false;

  if (!slotBuffer_) {
    slotBuffer_ = result_.AddBuffer(uint64_t{slots_.size()} * kGranule, dla::BufferType::kTemporary,
                                    dla::MemoryAffinity::kL1, kOnChipGroup);
  }
  result_.Place(id, object, *slotBuffer_, uint64_t{first} * kGranule);
  assignments_[id] = {/*pool=*/nullptr, first, static_cast<uint32_t>(count)};
  return true;
}

// Returns the id of a buffer for an object, or std::nullopt if this memory has no room for it.
// Takes the smallest free buffer that is large enough. If there is none, the largest free buffer
// grows. A new buffer is only made when none is free, and for an output of the compiled piece,
// which shares its buffer with no other object.
std::optional<uint32_t> TieredBufferMapping::TakeBuffer(Pool& pool, const dla::ObjectDecl& object) {
  // Make a new buffer.
  const bool isOutput = object.kind == dla::ObjectKind::kOutput;
  const uint64_t bytes = Align(object.size);
  if (pool.free.empty() || isOutput) {
    if (pool.capacity < bytes) return std::nullopt;
    pool.capacity -= bytes;
    const bool isOnChip = pool.affinity != dla::MemoryAffinity::kDram;
    return result_.AddBuffer(object.size,
                             isOutput ? dla::BufferType::kOutput : dla::BufferType::kTemporary,
                             pool.affinity, isOnChip ? kOnChipGroup : dla::AddressGroup::kNone);
  }

  // Take a free one. They are sorted by size, so the first that is large enough is the smallest.
  auto chosen = pool.free.lower_bound({object.size, /*id=*/0});
  const bool mustGrow = chosen == pool.free.end();
  if (mustGrow) {
    --chosen;  // the largest
    const uint64_t growth = bytes - Align(chosen->first);
    if (pool.capacity < growth) return std::nullopt;
    pool.capacity -= growth;
    result_.buffers[chosen->second].targetSize = object.size;
  }
  const uint32_t buffer = chosen->second;
  pool.free.erase(chosen);
  return buffer;
}

// Gives back the memory of an object after the last command that reads it, so that later objects
// can have it: a buffer of one of the pools, or slots of L1. Does nothing for objects that keep
// their memory, such as inputs, constants and outputs.
void TieredBufferMapping::Release(uint64_t id) {
  const auto it = assignments_.find(id);
  if (it == assignments_.end()) return;
  const auto& [pool, bufferOrSlot, slotCount] = it->second;
  if (pool) {
    pool->free.insert({result_.buffers[bufferOrSlot].targetSize, bufferOrSlot});
  } else {
    slots_.ToggleRange(bufferOrSlot, slotCount);
  }
  assignments_.erase(it);
}

}  // namespace quiren::compiler
