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

// What a caller knows of its memory beyond the address. The tag says how the last two words are to
// be read: here, as a range of a file descriptor.
struct IoBufferDescriptor {
  bool IsFile() const {
    const IoBufferDescriptor file;
    return std::equal(std::begin(tag), std::end(tag), file.tag) && kind == file.kind;
  }

  char tag[8] = "quiren";
  uint32_t kind = 2;
  uint32_t length = 0;
  int32_t fd = -1;
  uint32_t offset = 0;
};
static_assert(sizeof(IoBufferDescriptor) == 24);

// The buffers of one device, or of several that share an engine. A handle stays valid as long as
// its manager; dla::kNoHandle stands for no buffer.
class MemoryManager {
 public:
  // The type name tells managers apart in log lines.
  MemoryManager(std::string_view typeName, const RuntimeSettings* settings)
      : typeName_(typeName), settings_(settings) {}
  virtual ~MemoryManager() = default;
  MemoryManager(const MemoryManager&) = delete;
  MemoryManager& operator=(const MemoryManager&) = delete;

  const std::string& GetTypeName() const { return typeName_; }

  // A buffer of size 0 gets a handle, too. `owner` is null for static data.
  virtual uint64_t Allocate(uint64_t size, dla::BufferType type, dla::MemoryAffinity affinity,
                            const dla::CompiledResult* owner) = 0;
  virtual uint64_t Allocate(const dla::BufferRecord& buffer, const dla::CompiledResult* owner);

  // Called once the buffers of a compiled result have been asked for: a manager may now place them
  // in one pool.
  virtual bool FinalizeAllocation() = 0;

  // Lets the buffer be the caller's memory. A device that can't work there keeps the buffer's own,
  // and copies. Without an address the buffer gets its own memory back. `size` is that of the
  // descriptor where there is one, else that of the buffer.
  virtual bool HintFrontendBuffer(uint64_t handle, void* address,
                                  const IoBufferDescriptor* descriptor, uint64_t size) = 0;

  virtual uint8_t* GetHostPtr(uint64_t handle) = 0;
  // By what the device knows the buffer, and what relocations write into code.
  virtual uint64_t GetDevBufferRef(uint64_t handle) = 0;
  virtual uint64_t GetDeviceAddress(uint64_t handle) { return GetDevBufferRef(handle); }

  // How many bytes the device's addresses reach.
  virtual uint64_t GetAddressableSize() const = 0;

  // Makes what the host wrote visible to the device, and the other way round.
  virtual bool SyncBuffer(uint64_t /*handle*/) { return true; }
  virtual bool InvalidateBuffer(uint64_t /*handle*/) { return true; }

  // Makes room for `size` bytes; what the buffer held is lost. A buffer that is the caller's memory
  // stays there, and can't grow.
  virtual bool ReallocateBuffer(uint64_t /*handle*/, uint64_t /*size*/) { return false; }

  // Whether the constants of a network may lie in the buffers of a parent runtime, and the step
  // that then takes the place of FinalizeAllocation.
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

// Buffers of an accelerator, which has 32-bit addresses. They can be a caller's memory by its file
// descriptor.
class IonMemoryManager : public MemoryManager {
 public:
  using MemoryManager::MemoryManager;

  uint64_t GetAddressableSize() const override { return std::numeric_limits<uint32_t>::max(); }

  // Whether the buffer is such memory now: there is nothing to copy then.
  virtual bool IsION(uint64_t handle) = 0;
};

}  // namespace quiren
