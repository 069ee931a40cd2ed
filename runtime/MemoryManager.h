#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <limits>
#include <span>
#include <string>

namespace quiren::dla {
enum class BufferType : uint8_t;
enum class MemoryAffinity : uint8_t;
struct BufferRecord;
struct CompiledResult;
}  // namespace quiren::dla

namespace quiren {

struct RuntimeSettings;

// Describes the memory that a caller binds to an input or output, so that devices can work there
// without a copy: a range of a file that the caller has mapped. Accelerators also pass each other
// descriptors of another form, KolvexTransit, which have the same size.
struct IoBufferDescriptor {
  // Whether `tag` and `kind` say that this is a range of a file.
  bool IsFile() const {
    const IoBufferDescriptor file;
    return std::equal(std::begin(tag), std::end(tag), file.tag) && kind == file.kind;
  }

  char tag[8] = "quiren";
  uint32_t kind = 2;
  uint32_t length = 0;  // bytes
  int32_t fd = -1;
  uint32_t offset = 0;  // where the range begins in the file
};
static_assert(sizeof(IoBufferDescriptor) == 24);

// Allocates the buffers of a device and knows where they are. Some devices share a manager, which
// is then called an engine.
//
// A buffer is known by its handle, which is normally valid as long as the manager exists.
// dla::kNoHandle stands for no buffer. Functions that return a bool return false when they fail.
class MemoryManager {
 public:
  // `typeName` is the manager's name in log lines.
  MemoryManager(std::string_view typeName, const RuntimeSettings* settings)
      : typeName_(typeName), settings_(settings) {}
  virtual ~MemoryManager() = default;
  MemoryManager(const MemoryManager&) = delete;
  MemoryManager& operator=(const MemoryManager&) = delete;

  const std::string& GetTypeName() const { return typeName_; }

  // Returns the handle of a new buffer, even if `size` is 0, or dla::kNoHandle if it can't be
  // allocated. `owner` is the result that the buffer belongs to, or nullptr for constants and code.
  virtual uint64_t Allocate(uint64_t size, dla::BufferType type, dla::MemoryAffinity affinity,
                            const dla::CompiledResult* owner) = 0;
  virtual uint64_t Allocate(const dla::BufferRecord& buffer, const dla::CompiledResult* owner);

  // Called after Allocate has returned the handles of a compiled result's buffers. Some managers
  // give these buffers their memory only now, for instance to place all of them in one pool.
  // Buffers of inputs and outputs can be allocated later, without another call of this function.
  virtual bool FinalizeAllocation() = 0;

  // Makes the buffer use the caller's memory at `address`, so that the device works there directly.
  // If the device can't do that, the buffer uses its own memory, and the runtime copies the data.
  // If `address` and `descriptor` are nullptr, the buffer stops using the caller's memory.
  //
  // If `descriptor` is a KolvexTransit, the buffer instead uses memory that has another owner, such
  // as another accelerator's buffer, and can keep it for good. The runtime never binds the caller's
  // memory to such a buffer.
  //
  // `size` is the size of `descriptor`, or of the buffer if `descriptor` is nullptr.
  virtual bool HintFrontendBuffer(uint64_t handle, void* address,
                                  const IoBufferDescriptor* descriptor, uint64_t size) = 0;

  // Returns the buffer's address in this process, or nullptr if the CPU can't reach it (yet).
  virtual uint8_t* GetHostPtr(uint64_t handle) = 0;
  // GetDevBufferRef returns the number by which code refers to the buffer, and GetDeviceAddress the
  // buffer's address on the device. These are the same unless a manager overrides GetDeviceAddress.
  virtual uint64_t GetDevBufferRef(uint64_t handle) = 0;
  virtual uint64_t GetDeviceAddress(uint64_t handle) { return GetDevBufferRef(handle); }

  // Returns how many bytes of memory the device can address.
  virtual uint64_t GetAddressableSize() const = 0;

  // SyncBuffer makes what the host wrote visible to the device. InvalidateBuffer makes what the
  // device wrote visible to the host.
  virtual bool SyncBuffer(uint64_t /*handle*/) { return true; }
  virtual bool InvalidateBuffer(uint64_t /*handle*/) { return true; }

  // Enlarges the buffer to `size` bytes if it is smaller. Its contents are lost then. Some buffers
  // can't grow, such as one that uses the caller's memory.
  virtual bool ReallocateBuffer(uint64_t /*handle*/, uint64_t /*size*/) { return false; }

  // Whether this manager can use constants that a parent runtime (see Runtime::SetParent) has
  // already loaded. If so, and if there is a parent, ShareStaticBuffers is called in place of
  // FinalizeAllocation. `handles` are the buffers of constants, and `shared` is the parent's
  // manager for the same device.
  virtual bool CanShareStaticBuffers() const { return false; }
  virtual bool ShareStaticBuffers(std::span<const uint64_t> /*handles*/,
                                  MemoryManager& /*shared*/) {
    return false;
  }

 protected:
  const RuntimeSettings* GetSettings() const { return settings_; }

 private:
  std::string typeName_;
  const RuntimeSettings* settings_;
};

// Manages the buffers of an accelerator, which has 32-bit addresses. The accelerator can work in a
// caller's memory only if that comes from a file descriptor.
class IonMemoryManager : public MemoryManager {
 public:
  using MemoryManager::MemoryManager;

  uint64_t GetAddressableSize() const override { return std::numeric_limits<uint32_t>::max(); }

  // Whether the buffer is in the caller's memory now, so that its data needn't be copied.
  virtual bool IsION(uint64_t handle) = 0;
};

}  // namespace quiren
