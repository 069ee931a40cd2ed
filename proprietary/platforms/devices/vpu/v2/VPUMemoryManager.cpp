#include "proprietary/platforms/devices/vpu/v2/VPUMemoryManager.h"

#include "common/Log.h"
#include "common/TypeName.h"
#include "common/UtilsLibrary.h"

namespace quiren::platforms::vpu::V2_0 {

using xrp::v2::BufferKind;

bool CheckStatus(xrp::Status status, std::string_view source, std::string_view failure,
                 std::source_location where) {
  if (status == 0) return true;
  LogError("file ../proprietary/platforms/devices/vpu/linux/2.x/{}, line {}: {}, xrp status = {}",
           source, where.line(), failure, status);
  return false;
}

// Opens version 2 of the VPU, the chip's vision DSP. Its driver library has a function that creates
// an object, through which everything else is done, and a function that deletes this object.
XrpInstance OpenXrpInstance() {
  const auto createInstance = reinterpret_cast<decltype(&xrp::createXrpInstanceInternal)>(
      LoadXrpSymbol("createXrpInstanceInternal"));
  const auto deleteInstance = reinterpret_cast<decltype(&xrp::deleteXrpInstanceInternal)>(
      LoadXrpSymbol("deleteXrpInstanceInternal"));
  if (createInstance && deleteInstance) {
    constexpr uint32_t kFixedArgument = 1;  // the driver library is always called with this number
    // The last owner of the instance deletes it.
    const XrpInstance instance(createInstance(kFixedArgument),
                               [deleteInstance](xrp::v2::Device* created) {
                                 if (created) deleteInstance(created);
                               });
    if (instance && CheckStatus(instance->Open(), "VPUAllocator", "Failed to setup xrp device")) {
      return instance;
    }
  }
  LogError("XtensaDriver: Open XRP device error!");
  return nullptr;
}

namespace {

// A buffer that the driver library has allocated. Whenever the buffer moves to other memory, the
// library must be told, because it knows the buffer only by a number.
class Buffer : public VPUBuffer {
 public:
  Buffer(xrp::v2::Device& device, uint64_t handle, dla::BufferType type)
      : VPUBuffer(handle, type), device_(device) {}

  uint64_t GetReference() const override { return id_; }
  uint64_t GetLibraryId() const override { return id_; }
  uint64_t GetDeviceAddress() const override { return device_.GetBuffer(id_).buffer.region; }

  bool Allocate(uint32_t size) {
    const xrp::v2::BufferAnswer answer =
        device_.AllocateBuffer(BufferKind::kOwn, xrp::v2::kReadWrite, {.size = size});
    if (!CheckAnswer(answer, "Failed to create new xrp device buffer")) return false;
    id_ = answer.buffer.id;
    size_ = size;
    host_ = static_cast<uint8_t*>(answer.buffer.hostAddress);
    return true;
  }

  bool Grow(uint32_t size) override {
    if (!UpdateMemory(BufferKind::kOwn, {.size = size},
                      "Failed to create reused xrp device buffer")) {
      return false;
    }
    size_ = size;
    return true;
  }

  // Makes the buffer use memory of the caller, which is a range of a file. The CPU finds this
  // memory at `host`.
  bool Import(uint8_t* host, const IoBufferDescriptor& file) override {
    if (size_ != 0 && file.length != size_) {
      LogWarning("frontendBufSize {} != requiredBufSize {}, buffer[{}].", file.length, size_,
                 GetHandle());
    }
    const auto fd = static_cast<uint32_t>(file.fd);
    return UpdateMemory(BufferKind::kShared,
                        {.size = file.length,
                         .size2 = file.length,
                         .region = fd,
                         .region2 = file.offset,
                         .regionAgain = fd,
                         .hostAddress = host},
                        "Failed to create reused xrp buffer");
  }

  // Makes the buffer use the memory of another accelerator's buffer, which the CPU finds at `host`.
  bool UseMemoryOf(uint8_t* host, const kolvex::KolvexTransit& other) override {
    if (!UpdateMemory(BufferKind::kMapped,
                      {.size = other.size,
                       .size2 = other.size,
                       .regionAgain = static_cast<uint32_t>(other.deviceAddress)},
                      "Failed to update reused xrp buffer by KolvexTransit bufInfo")) {
      return false;
    }
    host_ = host;
    size_ = other.size;
    return true;
  }

  bool UseOwnMemory() override {
    return UpdateMemory(BufferKind::kRestored, {.size = size_},
                        "Failed to restore using xrp device buffer");
  }

  bool Sync(xrp::Direction direction) override {
    return CheckStatus(device_.SyncBuffer(direction, {.id = id_}), "VPUBuffer",
                       "Failed to sync xrp buffer");
  }

 private:
  static bool CheckAnswer(const xrp::v2::BufferAnswer& answer, std::string_view failure,
                          std::source_location where = std::source_location::current()) {
    return CheckStatus(answer.status, "VPUBuffer", failure, where);
  }

  // Makes the library move the buffer to other memory, which `kind` and `memory` describe. Logs
  // `failure` if that fails.
  bool UpdateMemory(BufferKind kind, xrp::v2::BufferDesc memory, std::string_view failure,
                    std::source_location where = std::source_location::current()) {
    memory.id = id_;
    const xrp::v2::BufferAnswer answer = device_.UpdateBuffer(kind, xrp::v2::kReadWrite, memory);
    if (!CheckAnswer(answer, failure, where)) return false;
    host_ = static_cast<uint8_t*>(answer.buffer.hostAddress);
    return true;
  }

  xrp::v2::Device& device_;
  uint64_t id_ = 0;  // the library's number for the buffer
};

}  // namespace

VPUMemoryManager::VPUMemoryManager(const RuntimeSettings* settings, XrpInstance instance)
    : VPUMemoryManagerBase(util::GetTypeName<VPUMemoryManager>(), settings),
      instance_(std::move(instance)) {}

VPUMemoryManager::~VPUMemoryManager() {
  if (!instance_) LogError("VPUDevAllocator: bypass ReleaseXrpDevice");
}

xrp::v2::Device* VPUMemoryManager::GetInstance() const {
  if (!instance_) LogError("VPU xrp device has not been initialized");
  return instance_.get();
}

std::unique_ptr<VPUBuffer> VPUMemoryManager::MakeBuffer(uint64_t handle, dla::BufferType type,
                                                        uint32_t size) {
  if (instance_) {
    auto buffer = std::make_unique<Buffer>(*instance_, handle, type);
    if (buffer->Allocate(size)) return buffer;
  } else {
    LogError("AllocateBuffer with null xrp device");
  }
  LogError("VPUAllocator::Alloc: Fail to allocate buffer: handle = {}, size = {}", handle, size);
  return nullptr;
}

}  // namespace quiren::platforms::vpu::V2_0
