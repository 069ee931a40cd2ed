#include "proprietary/platforms/devices/vpu/VPUMemoryManager.h"

#include <utility>

#include "common/Log.h"

namespace quiren::platforms::vpu {

using quiren::vpu::xrp::Direction;

namespace {

// The caller can pass an input or output as a range of a file. The DSP works in that memory only if
// the range begins at a multiple of this number of bytes. Otherwise, the runtime copies the data.
constexpr uint32_t kAlignment = 16;

}  // namespace

void VPUBuffer::LogIgnoredHint(const IoBufferDescriptor*) const {
  LogWarning("TODO: Keep the code buffer for patching in dynamic shape scenario.");
}

template <class Function>
auto VPUMemoryManagerBase::CallWithEntry(uint64_t handle, Function&& function) {
  using Result = decltype(function(entries_[0]));
  std::lock_guard lock(mutex_);
  return handle < entries_.size() ? function(entries_[handle]) : Result();
}

// Makes a buffer that the VPU can reach, and returns its handle. Returns dla::kNoHandle and logs an
// error if that fails. On VPU 3.0, buffers for constants and intermediate tensors get their memory
// only in FinalizeAllocation.
uint64_t VPUMemoryManagerBase::Allocate(uint64_t size, dla::BufferType type, dla::MemoryAffinity,
                                        const dla::CompiledResult*) {
  if (type < dla::BufferType::kInput || type > dla::BufferType::kCode) {
    LogError("VPUMemoryManager: unknown buffer type {}", static_cast<int>(type));
    return dla::kNoHandle;
  }
  std::lock_guard lock(mutex_);
  const uint64_t handle = entries_.size();
  // The driver library takes sizes of 32 bits.
  if (!std::in_range<uint32_t>(size)) {
    LogError("Failed to allocate vpu buffer[{}] with size {}", handle, size);
    return dla::kNoHandle;
  }
  std::unique_ptr<VPUBuffer> buffer = MakeBuffer(handle, type, size);
  if (!buffer) return dla::kNoHandle;
  entries_.push_back({std::move(buffer)});
  return handle;
}

// Returns whether the DSP can work in this memory of the caller, in place of the buffer's own.
static bool CanWorkIn(const IoBufferDescriptor& memory, const VPUBuffer& buffer) {
  return memory.IsFile() && memory.length >= buffer.GetSize() && memory.offset % kAlignment == 0;
}

bool VPUMemoryManagerBase::ReturnToOwnMemory(Entry& entry) {
  if (!entry.buffer->UseOwnMemory()) return false;
  entry.usesCallerMemory = false;
  return true;
}

bool VPUMemoryManagerBase::StopUsingCallerMemory(Entry& entry) {
  return !entry.usesCallerMemory || ReturnToOwnMemory(entry);
}

// Makes an input or output use `memory`, which belongs to the caller. If the DSP can't work there,
// the buffer uses its own memory, and the runtime copies the data.
bool VPUMemoryManagerBase::UseCallerMemory(Entry& entry, uint8_t* host,
                                           const IoBufferDescriptor& memory) {
  if (!CanWorkIn(memory, *entry.buffer)) return StopUsingCallerMemory(entry);
  // A failed import can leave the buffer in the caller's memory. So the buffer counts as being
  // there until it is back in its own memory.
  entry.usesCallerMemory = true;
  return entry.buffer->Import(host, memory) || ReturnToOwnMemory(entry);
}

// Makes an input or output buffer use the memory at `address`, which `descriptor` describes. This
// memory belongs to the caller, or to another accelerator's buffer. Returns true even if the DSP
// can't work in the caller's memory, because the runtime then copies the data. If `descriptor` is
// nullptr, the buffer stops using the caller's memory.
bool VPUMemoryManagerBase::HintFrontendBuffer(uint64_t handle, void* address,
                                              const IoBufferDescriptor* descriptor, uint64_t) {
  std::lock_guard lock(mutex_);
  if (handle >= entries_.size()) {
    LogError("HintFrontendBuffer: invalid vpu buffer handle {}", handle);
    return false;
  }
  Entry& entry = entries_[handle];
  const bool isInputOrOutput = entry.buffer->IsOperand();
  if (!isInputOrOutput) {
    entry.buffer->LogIgnoredHint(descriptor);
    return true;
  }
  if (!descriptor) return StopUsingCallerMemory(entry);

  // If the memory belongs to another accelerator's buffer, the descriptor is a KolvexTransit.
  auto* host = static_cast<uint8_t*>(address);
  const std::optional<kolvex::KolvexTransit> otherBuffer = kolvex::KolvexTransit::Read(*descriptor);
  if (!otherBuffer) return UseCallerMemory(entry, host, *descriptor);
  if (!entry.buffer->UseMemoryOf(host, *otherBuffer)) return false;
  entry.usesCallerMemory = false;
  return true;
}

uint8_t* VPUMemoryManagerBase::GetHostPtr(uint64_t handle) {
  return CallWithEntry(handle, [](Entry& entry) { return entry.buffer->GetHost(); });
}

uint64_t VPUMemoryManagerBase::GetDevBufferRef(uint64_t handle) {
  return CallWithEntry(handle, [](Entry& entry) { return entry.buffer->GetReference(); });
}

uint64_t VPUMemoryManagerBase::GetLibraryId(uint64_t handle) {
  return CallWithEntry(handle, [](Entry& entry) { return entry.buffer->GetLibraryId(); });
}

uint64_t VPUMemoryManagerBase::GetDeviceAddress(uint64_t handle) {
  return CallWithEntry(handle, [](Entry& entry) { return entry.buffer->GetDeviceAddress(); });
}

bool VPUMemoryManagerBase::Sync(uint64_t handle, Direction direction) {
  return CallWithEntry(handle, [direction](Entry& entry) {
    return !entry.usesCallerMemory || entry.buffer->Sync(direction);
  });
}

bool VPUMemoryManagerBase::SyncBuffer(uint64_t handle) {
  return Sync(handle, Direction::kToDevice);
}

bool VPUMemoryManagerBase::InvalidateBuffer(uint64_t handle) {
  return Sync(handle, Direction::kFromDevice);
}

bool VPUMemoryManagerBase::ReallocateBuffer(uint64_t handle, uint64_t size) {
  return CallWithEntry(handle, [size](Entry& entry) {
    if (size <= entry.buffer->GetSize()) return true;
    return !entry.usesCallerMemory && std::in_range<uint32_t>(size) && entry.buffer->Grow(size);
  });
}

bool VPUMemoryManagerBase::IsION(uint64_t handle) {
  return CallWithEntry(handle, [](Entry& entry) { return entry.usesCallerMemory; });
}

}  // namespace quiren::platforms::vpu
