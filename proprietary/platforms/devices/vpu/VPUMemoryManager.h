#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "qir/serialization/MemoryMap.h"
#include "quiren/proprietary/kolvex/TransitDescriptor.h"
#include "quiren/proprietary/vpu/Xrp.h"
#include "runtime/MemoryManager.h"

namespace quiren::platforms::vpu {

// A buffer of the DSP. What fails leaves a line in the log, and the buffer as it was.
class VPUBuffer {
 public:
  VPUBuffer(uint64_t handle, dla::BufferType type) : handle_(handle), type_(type) {}
  virtual ~VPUBuffer() = default;
  VPUBuffer(const VPUBuffer&) = delete;
  VPUBuffer& operator=(const VPUBuffer&) = delete;

  bool IsOperand() const {
    return type_ == dla::BufferType::kInput || type_ == dla::BufferType::kOutput;
  }
  dla::BufferType GetType() const { return type_; }
  uint8_t* GetHost() const { return host_; }  // null where there is no memory
  uint32_t GetSize() const { return size_; }

  // What the index tables of records call it.
  virtual uint64_t GetReference() const = 0;
  // And the driver's library its own memory.
  virtual uint64_t GetLibraryId() const = 0;
  virtual uint64_t GetDeviceAddress() const = 0;

  virtual bool Grow(uint32_t size) = 0;
  // Moves it into a caller's file, which the host sees at this address,
  virtual bool Import(uint8_t* host, const IoBufferDescriptor& file) = 0;
  // or for good to where another accelerator has a buffer,
  virtual bool Join(uint8_t* host, const kolvex::KolvexTransit& other) = 0;
  // and back from a file to memory of its own.
  virtual bool Restore() = 0;
  // Of memory that was imported.
  virtual bool Sync(quiren::vpu::xrp::Direction direction) = 0;
  // Such a hint for a buffer that always keeps its memory.
  virtual void IgnoreHint(const IoBufferDescriptor* descriptor) const;

 protected:
  uint64_t GetHandle() const { return handle_; }

  uint8_t* host_ = nullptr;
  uint32_t size_ = 0;

 private:
  const uint64_t handle_;
  const dla::BufferType type_;
};

// The buffers of a VPU. Each generation of the driver has its own way to make them.
//
// Stands concurrent use: the caller's thread prepares one result while a worker runs another.
class VPUMemoryManagerBase : public IonMemoryManager {
 public:
  using IonMemoryManager::IonMemoryManager;

  uint64_t Allocate(uint64_t size, dla::BufferType type, dla::MemoryAffinity affinity,
                    const dla::CompiledResult* owner) override;
  bool FinalizeAllocation() override { return true; }
  bool HintFrontendBuffer(uint64_t handle, void* address, const IoBufferDescriptor* descriptor,
                          uint64_t size) override;
  uint8_t* GetHostPtr(uint64_t handle) override;
  uint64_t GetDevBufferRef(uint64_t handle) override;
  uint64_t GetDeviceAddress(uint64_t handle) override;
  bool SyncBuffer(uint64_t handle) override;
  bool InvalidateBuffer(uint64_t handle) override;
  bool ReallocateBuffer(uint64_t handle, uint64_t size) override;
  bool IsION(uint64_t handle) override;
  uint64_t GetLibraryId(uint64_t handle);

 protected:
  // Null, and the reason in the log, when there is no memory. Called under the lock.
  virtual std::unique_ptr<VPUBuffer> MakeBuffer(uint64_t handle, dla::BufferType type,
                                                uint32_t size) = 0;

  // For the end of what their memory comes from.
  void DropBuffers() { entries_.clear(); }

  std::mutex& GetMutex() { return mutex_; }

 private:
  struct Entry {
    std::unique_ptr<VPUBuffer> buffer;
    bool isImported = false;
  };

  // What the function answers, or an empty answer without such a buffer.
  template <class Function>
  auto With(uint64_t handle, Function&& function);
  bool Sync(uint64_t handle, quiren::vpu::xrp::Direction direction);

  std::mutex mutex_;
  std::vector<Entry> entries_;  // a handle is a position
};

}  // namespace quiren::platforms::vpu
