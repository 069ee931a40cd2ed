#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "qir/serialization/MemoryMap.h"
#include "quiren/proprietary/kolvex/TransitDescriptor.h"
#include "quiren/proprietary/vpu/Xrp.h"
#include "runtime/MemoryManager.h"

namespace quiren::platforms::vpu {

// A buffer that the DSP and the CPU can reach. A function that fails returns false, and logs an
// error.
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
  // Returns the buffer's address in this process, or nullptr if the CPU can't reach it (yet).
  uint8_t* GetHost() const { return host_; }
  uint32_t GetSize() const { return size_; }

  // Returns the number by which command records refer to the buffer.
  virtual uint64_t GetReference() const = 0;
  // Returns the driver library's number for the memory that the library has allocated for this
  // buffer alone, or ~0 if there is none. Every code buffer has such memory.
  virtual uint64_t GetLibraryId() const = 0;
  virtual uint64_t GetDeviceAddress() const = 0;

  // Grow, Import, UseMemoryOf and UseOwnMemory move the buffer to other memory, without its
  // contents. `host` is the address at which the CPU finds that memory.
  //
  // Moves the buffer to new memory of `size` bytes.
  virtual bool Grow(uint32_t size) = 0;
  // Makes the buffer use memory of the caller, which is a range of a file.
  virtual bool Import(uint8_t* host, const IoBufferDescriptor& file) = 0;
  // Makes the buffer use the memory of another accelerator's buffer from now on.
  virtual bool UseMemoryOf(uint8_t* host, const kolvex::KolvexTransit& other) = 0;
  // Makes the buffer use its own memory, and no longer that of the caller.
  virtual bool UseOwnMemory() = 0;

  // Makes what the CPU wrote visible to the DSP, or the other way round. Can only be called while
  // the buffer uses memory of the caller.
  virtual bool Sync(quiren::vpu::xrp::Direction direction) = 0;
  // Logs that the buffer can't use memory of the caller, because it is neither input nor output.
  virtual void LogIgnoredHint(const IoBufferDescriptor* descriptor) const;

 protected:
  uint64_t GetHandle() const { return handle_; }

  uint8_t* host_ = nullptr;
  uint32_t size_ = 0;

 private:
  const uint64_t handle_;
  const dla::BufferType type_;
};

// Manages the buffers of a VPU. The driver library allocates them, in another way for each version
// of the VPU, so each has a derived class.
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
  // Returns the driver library's number for the memory that the library has allocated for this
  // buffer alone, or ~0 if there is none. Every code buffer has such memory.
  uint64_t GetLibraryId(uint64_t handle);

 protected:
  // Makes a buffer, or returns nullptr and logs the reason if that fails. The buffer can get its
  // memory later, in FinalizeAllocation. The mutex is locked when this is called.
  virtual std::unique_ptr<VPUBuffer> MakeBuffer(uint64_t handle, dla::BufferType type,
                                                uint32_t size) = 0;

  // Frees all buffers. A derived class must call it in its destructor if its buffers use one of its
  // members when they are freed.
  void DropBuffers() { entries_.clear(); }

  std::mutex& GetMutex() { return mutex_; }

 private:
  struct Entry {
    std::unique_ptr<VPUBuffer> buffer;
    bool usesCallerMemory = false;
  };

  // Returns `function`(entry) for the buffer with this handle, or a value-initialised result if
  // there is no such buffer. The mutex is locked during the call.
  template <class Function>
  auto CallWithEntry(uint64_t handle, Function&& function);
  bool Sync(uint64_t handle, quiren::vpu::xrp::Direction direction);
  // Makes an input or output use `memory`, which belongs to the caller, if the DSP can work there,
  // and its own memory otherwise.
  static bool UseCallerMemory(Entry& entry, uint8_t* host, const IoBufferDescriptor& memory);
  // Calls ReturnToOwnMemory if the buffer is in memory that the caller has given for an earlier
  // inference.
  static bool StopUsingCallerMemory(Entry& entry);
  // Makes a buffer use its own memory, and no longer that of the caller. Returns false if that
  // fails.
  static bool ReturnToOwnMemory(Entry& entry);

  std::mutex mutex_;
  std::vector<Entry> entries_;  // by handle
};

}  // namespace quiren::platforms::vpu
