#include "proprietary/platforms/devices/vpu/v3/VPUMemoryManager.h"

#include <utility>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "common/TypeName.h"

namespace quiren::platforms::vpu::V3_0 {

class VPUMemoryManager::Buffer : public VPUBuffer {
 public:
  Buffer(const XrpDevice& device, uint64_t handle, dla::BufferType type, uint32_t size)
      : VPUBuffer(handle, type), device_(device) {
    size_ = size;
  }

  uint64_t GetReference() const override { return GetHandle(); }
  uint64_t GetLibraryId() const override { return own_ ? own_->id : xrp::BufferDesc().id; }
  uint64_t GetDeviceAddress() const override { return deviceAddress_; }

  // Returns whether FinalizeAllocation places the buffer in a pool, that is, in memory that several
  // buffers share.
  bool IsInPool() const {
    return GetType() == dla::BufferType::kTemporary || GetType() == dla::BufferType::kStatic;
  }
  void SetAddress(void* host, uint64_t deviceAddress) {
    host_ = static_cast<uint8_t*>(host);
    deviceAddress_ = deviceAddress;
  }

  // Allocates the buffer's first memory. No command refers to the buffer yet, so there is no need
  // to tell the driver library where it is, as MoveTo does.
  bool Allocate() {
    own_ = AllocateMemory(size_);
    if (own_) SetAddress(own_->hostAddress, own_->deviceAddress);
    return own_ != nullptr;
  }

  bool Grow(uint32_t size) override {
    if (IsInPool()) {
      LogError("Empty xrp info while reallocating vpu buffer[{}]", GetHandle());
      return false;
    }
    XrpMemory memory = AllocateMemory(size);
    if (!memory || !MoveTo(*memory, memory->hostAddress)) return false;
    own_ = std::move(memory);
    size_ = size;
    return true;
  }

  // Makes the buffer use memory of the caller, which is a range of a file. The CPU finds it at
  // `host`, or where the library has mapped it if `host` is nullptr.
  bool Import(uint8_t* host, const IoBufferDescriptor& file) override {
    xrp::BufferDesc answer = {.kind = kShared};
    if (device_.Call<&XrpLibrary::XRP_ImportBuffer>(static_cast<uint32_t>(file.fd), file.offset,
                                                    file.length, &answer) != 0) {
      LogError("Failed to update vpu host buffer[{}]", GetHandle());
      return false;
    }
    XrpMemory memory(new xrp::BufferDesc(answer), {&device_, GetHandle()});
    if (!MoveTo(*memory, host ? host : memory->hostAddress)) return false;
    imported_ = std::move(memory);
    return true;
  }

  bool UseMemoryOf(uint8_t* host, const kolvex::KolvexTransit& other) override {
    if (!MoveTo({.size = other.size, .deviceAddress = other.deviceAddress}, host)) return false;
    size_ = other.size;
    own_.reset();
    imported_.reset();
    return true;
  }

  bool UseOwnMemory() override {
    if (own_ ? !MoveTo(*own_, own_->hostAddress) : !Grow(size_)) return false;
    imported_.reset();
    return true;
  }

  bool Sync(xrp::Direction direction) override {
    const xrp::BufferDesc shared = {.kind = kShared, .id = imported_->id};
    if (device_.Call<&XrpLibrary::XRP_SyncBuffer>(direction, &shared) == 0) return true;
    LogError("Failed to sync vpu host buffer[{}]", GetHandle());
    return false;
  }

  void LogIgnoredHint(const IoBufferDescriptor* descriptor) const override {
    if (!IsInPool()) return VPUBuffer::LogIgnoredHint(descriptor);
    LogError("Invalid frontend buffer info {}", static_cast<const void*>(descriptor));
  }

 private:
  static constexpr uint32_t kShared = 1;  // the kind of memory that a caller shares, see BufferDesc

  XrpMemory AllocateMemory(uint32_t size) const {
    XrpMemory memory = device_.Allocate(size, GetHandle());
    if (memory && memory->size >= size) return memory;
    LogError("Failed to allocate vpu buffer[{}] with size {}", GetHandle(), size);
    return nullptr;
  }

  // Moves the buffer to other memory. The driver library makes commands that are already prepared
  // use that memory, too.
  bool MoveTo(const xrp::BufferDesc& memory, void* host) {
    const xrp::BufferDesc bound = {.kind = memory.kind,
                                   .id = GetHandle(),
                                   .size = memory.size,
                                   .deviceAddress = memory.deviceAddress};
    if (device_.Call<&XrpLibrary::XRP_BindBuffer>(&bound) != 0) {
      LogError("Failed to bind vpu buffer[{}]", GetHandle());
      return false;
    }
    SetAddress(host, memory.deviceAddress);
    return true;
  }

  const XrpDevice& device_;
  XrpMemory own_;       // null for a buffer in a pool; UseMemoryOf frees it
  XrpMemory imported_;  // memory of the caller
  uint64_t deviceAddress_ = 0;
};

VPUMemoryManager::VPUMemoryManager(const RuntimeSettings* settings,
                                   std::unique_ptr<XrpDevice> device)
    : VPUMemoryManagerBase(util::GetTypeName<VPUMemoryManager>(), settings),
      device_(std::move(device)) {}

VPUMemoryManager::~VPUMemoryManager() { DropBuffers(); }

std::unique_ptr<VPUBuffer> VPUMemoryManager::MakeBuffer(uint64_t handle, dla::BufferType type,
                                                        uint32_t size) {
  auto buffer = std::make_unique<Buffer>(*device_, handle, type, size);
  if (buffer->IsInPool()) {
    pending_.push_back(buffer.get());
  } else if (!buffer->Allocate()) {
    return nullptr;
  }
  return buffer;
}

// Allocates memory that several buffers share. Returns nullptr and logs an error if that fails.
static XrpMemory AllocatePool(const XrpDevice& device, uint64_t size, uint64_t number) {
  XrpMemory pool;
  if (std::in_range<uint32_t>(size)) pool = device.Allocate(size, number);
  if (pool && pool->size >= size) return pool;
  LogError("Failed to allocate static and temporary pool with size {}", size);
  return nullptr;
}

// Allocates one pool for all buffers for constants and intermediate tensors that were requested
// since the last call, and gives each of them a piece of the pool.
bool VPUMemoryManager::FinalizeAllocation() {
  constexpr uint32_t kPage = 4096;
  const std::lock_guard lock(GetMutex());
  const std::vector<Buffer*> buffers = std::exchange(pending_, {});
  uint64_t total = 0;
  for (const Buffer* buffer : buffers) total += AlignTo(buffer->GetSize(), kPage);
  if (total == 0) return true;
  XrpMemory pool = AllocatePool(*device_, total, pools_.size());
  if (!pool) return false;

  uint64_t offset = 0;
  for (Buffer* buffer : buffers) {
    buffer->SetAddress(static_cast<uint8_t*>(pool->hostAddress) + offset,
                       pool->deviceAddress + offset);
    offset += AlignTo(buffer->GetSize(), kPage);
  }
  pools_.push_back(std::move(pool));
  return true;
}

}  // namespace quiren::platforms::vpu::V3_0
