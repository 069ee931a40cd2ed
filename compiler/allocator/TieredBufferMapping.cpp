#include "compiler/allocator/TieredBufferMapping.h"

#include <limits>

#include "common/Arithmetic.h"
#include "common/Log.h"

namespace quiren::compiler {
namespace {

constexpr uint32_t kGranule = 256;     // bytes: size of a slot; buffers count as multiples of it
constexpr uint8_t kOnChipGroup = 254;  // address group: on-chip memory that no other piece reads

uint64_t Align(uint64_t size) { return AlignTo(size, kGranule); }

// Returns into how many slots to cut L1: 0 unless the options ask for slots, and 0 for two cores.
uint32_t GetSlotCount(const CompilerOptions& options) {
  const bool useSlots =
      static_cast<BufferMappingMode>(options.bufferMapping) == BufferMappingMode::kTieredWithSlots;
  return useSlots && options.zunaCores != 2 ? options.l1Size / kGranule : 0;
}

// Returns the fastest memory that an object may use.
dla::MemoryAffinity GetFastestAllowed(uint64_t id, const dla::ObjectDecl& object,
                                      const MemoryHints* hints) {
  // Outputs of the compiled piece must lie in ordinary memory.
  if (object.kind == dla::ObjectKind::kOutput) return dla::MemoryAffinity::kDram;
  // If a hint names a memory for the object, this memory is the fastest one that the object may
  // use. Without such a hint, the object may use L1, the fastest of all.
  if (hints && hints->count(id)) {
    return hints->at(id).affinity.value_or(dla::MemoryAffinity::kL1);
  }
  return dla::MemoryAffinity::kL1;
}

// Returns whether memory `a` is faster than memory `b`. From kL1 on, the values of MemoryAffinity
// go from the fastest memory to the slowest.
bool IsFaster(dla::MemoryAffinity a, dla::MemoryAffinity b) { return a < b; }

}  // namespace

TieredBufferMapping::TieredBufferMapping(const BufferMappingRequest& request)
    : objects_(request.objects),
      schedule_(request.schedule),
      hints_(request.hints),
      pools_{{dla::MemoryAffinity::kL1, request.options.l1Size, {}},
             {dla::MemoryAffinity::kL2, request.options.l2Size, {}},
             {dla::MemoryAffinity::kDram, std::numeric_limits<uint64_t>::max(), {}}},
      slots_(GetSlotCount(request.options)) {}

// Inputs and constants get buffers of their own. For the other objects, walks through the commands
// in their order. An object gets its place when a command writes it, and gives it back to later
// objects after the last command that reads it. Outputs and objects without a fixed size keep
// theirs.
AllocationResult TieredBufferMapping::Allocate() {
  for (const dla::ObjectKind kind : {dla::ObjectKind::kInput, dla::ObjectKind::kConstant}) {
    AddPerObjectBuffers(
        objects_, [&](uint64_t id) { return objects_.Find(id)->kind == kind; }, result_);
  }
  // This strategy only looks at the first sequence of commands. Objects that only other sequences
  // write get no buffer.
  if (schedule_.sequences().empty()) return std::move(result_);
  const OrderGraph::Sequence& commands = schedule_.sequences().front();

  // Count how many commands read each object. A command may list an object twice, but counts once.
  std::unordered_map<uint64_t, uint32_t> readsLeft;
  for (const OrderGraph::Command& command : commands) {
    for (uint64_t id : std::set(command.inputs.begin(), command.inputs.end())) ++readsLeft[id];
  }

  for (const OrderGraph::Command& command : commands) {
    for (uint64_t id : command.outputs) PlaceOutput(id);
    for (uint64_t id : std::set(command.inputs.begin(), command.inputs.end())) {
      const bool isLastRead = --readsLeft[id] == 0;
      // Inputs, constants and outputs keep their buffers: Release does nothing for them.
      if (isLastRead) Release(id);
    }
  }
  return std::move(result_);
}

// Finds a place for an object that the current command writes. Chooses the fastest memory that has
// room and that the object may use. An object without a fixed size gets a buffer of its own.
void TieredBufferMapping::PlaceOutput(uint64_t id) {
  const dla::ObjectDecl* object = objects_.Find(id);
  QUIREN_CHECK(object) << "object " << id << " was not declared";
  if (object->dims.IsDynamic()) return result_.PlaceInOwnBuffer(id, *object);
  const bool isPlacedAlready = result_.objects.count(id) != 0;
  if (object->size == 0 || isPlacedAlready) return;

  // Try L1, then L2, then ordinary memory, which has room for everything.
  const dla::MemoryAffinity fastestAllowed = GetFastestAllowed(id, *object, hints_);
  for (Pool& pool : pools_) {
    if (IsFaster(pool.affinity, fastestAllowed)) continue;

    // A memory normally consists of buffers of any size. But the options can ask to cut L1 into
    // slots, small pieces of equal size.
    const bool hasSlots = pool.affinity == dla::MemoryAffinity::kL1 && slots_.size() != 0;
    const bool isPlaced = hasSlots ? PlaceInSlots(id, *object) : PlaceInPool(id, *object, pool);
    if (isPlaced) return;
  }
}

// Places an object in a buffer of one of the memories. Returns false if this memory has no room.
bool TieredBufferMapping::PlaceInPool(uint64_t id, const dla::ObjectDecl& object, Pool& pool) {
  const std::optional<uint32_t> buffer = TakeBuffer(pool, object);
  if (!buffer) return false;
  result_.Place(id, object, *buffer);
  // Note the buffer for Release, which frees it after the last command that reads the object.
  // Outputs of the compiled piece keep their buffers.
  const bool keepsBuffer = object.kind == dla::ObjectKind::kOutput;
  if (!keepsBuffer) reusable_[id] = {&pool, *buffer, /*slotCount=*/0};
  return true;
}

// Places an object in L1, which is cut into slots, small pieces of equal size. The object needs
// enough free slots next to each other. Returns false if there aren't any.
bool TieredBufferMapping::PlaceInSlots(uint64_t id, const dla::ObjectDecl& object) {
  const uint64_t slotCount = Align(object.size) / kGranule;
  if (slotCount > slots_.size()) return false;
  const uint32_t firstSlot = slots_.FindBestRun(slotCount);  // reserves the slots
  if (firstSlot == SlotBitmap::kNone) return false;

  // All slots lie in one buffer.
  if (!slotBuffer_) {
    slotBuffer_ = result_.AddBuffer(uint64_t{slots_.size()} * kGranule, dla::BufferType::kTemporary,
                                    dla::MemoryAffinity::kL1, kOnChipGroup);
  }
  result_.Place(id, object, *slotBuffer_, /*offset=*/uint64_t{firstSlot} * kGranule);

  // Note the slots for Release, which frees them after the last command that reads the object. They
  // belong to no pool.
  reusable_[id] = {/*pool=*/nullptr, firstSlot, static_cast<uint32_t>(slotCount)};
  return true;
}

// Makes a new buffer for an object and returns its id, or std::nullopt if the memory has no room.
std::optional<uint32_t> TieredBufferMapping::MakeBuffer(Pool& pool, const dla::ObjectDecl& object) {
  const uint64_t bytes = Align(object.size);
  uint64_t& bytesLeft = pool.capacity;
  if (bytesLeft < bytes) return std::nullopt;
  bytesLeft -= bytes;

  const bool isOutput = object.kind == dla::ObjectKind::kOutput;
  const auto type = isOutput ? dla::BufferType::kOutput : dla::BufferType::kTemporary;

  // On-chip buffers get the address group kOnChipGroup. It says that no other compiled piece reads
  // them.
  const bool isOnChip = pool.affinity != dla::MemoryAffinity::kDram;
  const uint8_t addressGroup = isOnChip ? kOnChipGroup : dla::AddressGroup::kNone;
  return result_.AddBuffer(object.size, type, pool.affinity, addressGroup);
}

// Returns the id of a buffer for an object, or std::nullopt if this memory has no room for it.
// Prefers a buffer that no object uses any more, and enlarges it if necessary.
std::optional<uint32_t> TieredBufferMapping::TakeBuffer(Pool& pool, const dla::ObjectDecl& object) {
  // An output of the compiled piece shares its buffer with no other object.
  const bool isOutput = object.kind == dla::ObjectKind::kOutput;
  if (pool.free.empty() || isOutput) return MakeBuffer(pool, object);

  // Take the smallest free buffer that is large enough. They are sorted by size.
  auto chosen = pool.free.lower_bound({object.size, /*id=*/0});
  if (chosen == pool.free.end()) {
    // None is large enough, so enlarge the largest. Buffers take whole multiples of kGranule from
    // the memory's capacity.
    --chosen;
    const uint64_t growth = Align(object.size) - Align(chosen->first);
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
  const auto it = reusable_.find(id);
  if (it == reusable_.end()) return;
  const auto& [pool, bufferOrSlot, slotCount] = it->second;
  if (pool) {
    pool->free.insert({result_.buffers[bufferOrSlot].targetSize, bufferOrSlot});
  } else {
    slots_.ToggleRange(bufferOrSlot, slotCount);
  }
  reusable_.erase(it);
}

}  // namespace quiren::compiler
