#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "qir/serialization/MemoryMap.h"
#include "quiren/proprietary/kolvex/TransitDescriptor.h"
#include "quiren/proprietary/vpu/Xrp.h"
#include "runtime/MemoryManager.h"

namespace quiren::platforms::vpu {

// A buffer that the DSP and the CPU can reach. A function that fails returns false, logs an error,
// and leaves the buffer as it was.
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
  // Returns the address at which the CPU finds the buffer, or nullptr if it has no memory.
  uint8_t* GetHost() const { return host_; }
  uint32_t GetSize() const { return size_; }

  // Returns the number by which command records refer to the buffer.
  virtual uint64_t GetReference() const = 0;
  // Returns the number by which the driver library knows the buffer's memory.
  virtual uint64_t GetLibraryId() const = 0;
  virtual uint64_t GetDeviceAddress() const = 0;

  // The next four functions change where the buffer is. `host` is the address at which the CPU
  // finds the new memory. Contents aren't copied.
  //
  // Moves the buffer to larger memory of its own.
  virtual bool Grow(uint32_t size) = 0;
  // Makes the buffer use a caller's shared memory.
  virtual bool Import(uint8_t* host, const IoBufferDescriptor& file) = 0;
  // Makes the buffer use the memory of another accelerator's buffer from now on.
  virtual bool UseMemoryOf(uint8_t* host, const kolvex::KolvexTransit& other) = 0;
  // Ends the effect of Import.
  virtual bool UseOwnMemory() = 0;

  // Makes what one side wrote visible to the other. Only for a buffer after Import.
  virtual bool Sync(quiren::vpu::xrp::Direction direction) = 0;
  // Logs that a buffer which isn't an input or output can't use a caller's memory.
  virtual void IgnoreHint(const IoBufferDescriptor* descriptor) const;

 protected:
  uint64_t GetHandle() const { return handle_; }

  uint8_t* host_ = nullptr;
  uint32_t size_ = 0;

 private:
  const uint64_t handle_;
  const dla::BufferType type_;
};

// The buffers of a VPU. Derived classes allocate them, in the way of their generation of the
// driver.
//
// All functions may be called from several threads at once: the caller's thread prepares one result
// while a worker runs another.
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
  // See VPUBuffer.
  uint64_t GetLibraryId(uint64_t handle);

 protected:
  // Returns nullptr and logs the reason if there is no memory. Called with the mutex locked.
  virtual std::unique_ptr<VPUBuffer> MakeBuffer(uint64_t handle, dla::BufferType type,
                                                uint32_t size) = 0;

  // Frees all buffers. A derived class must call it in its destructor if its buffers use one of its
  // members when they are freed.
  void DropBuffers() { entries_.clear(); }

  std::mutex& GetMutex() { return mutex_; }

 private:
  struct Entry {
    std::unique_ptr<VPUBuffer> buffer;
    bool isImported = false;  // whether it uses a caller's shared memory
  };

  // Returns `function`(entry) for the buffer with this handle, or a value-initialised result if
  // there is no such buffer. The mutex is locked during the call.
  template <class Function>
  auto CallWithEntry(uint64_t handle, Function&& function);
  bool Sync(uint64_t handle, quiren::vpu::xrp::Direction direction);

  std::mutex mutex_;
  std::vector<Entry> entries_;  // by handle
};

}  // namespace quiren::platforms::vpu
