#include "api/Memory.h"

#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <limits>
#include <map>
#include <mutex>

#include "api/InterfaceFrame.h"
#include "api/PlatformLibrary.h"
#include "common/Platform.h"
#include "common/UtilsLibrary.h"

namespace quiren {
namespace {

// The platform's functions for hardware buffers. `getFd` is in the vendor's utilities library.
struct HardwareBufferFunctions {
  void (*describe)(const AHardwareBuffer*, AHardwareBuffer_Desc*);
  int (*lock)(AHardwareBuffer*, uint64_t usage, int32_t fence, const void* area, void** address);
  int (*unlock)(AHardwareBuffer*, int32_t* fence);
  int (*getFd)(const AHardwareBuffer*);

  bool AreComplete() const { return describe && lock && unlock && getFd; }

  // Returns the functions of the platform, which are searched only once. Those that aren't found
  // are nullptr.
  static const HardwareBufferFunctions& Get() {
    static const HardwareBufferFunctions functions = [] {
      PlatformLibrary library("libandroid.so");
      HardwareBufferFunctions found;
      const auto find = [&library]<typename F>(F*& function, const char* name) {
        function = library.Find<F>(name);
      };
      find(found.describe, "AHardwareBuffer_describe");
      find(found.lock, "AHardwareBuffer_lock");
      find(found.unlock, "AHardwareBuffer_unlock");
      found.getFd = reinterpret_cast<decltype(getFd)>(
          GetUtilsLibrarySymbol("getFdFromAHardwareBufferInternal"));
      return found;
    }();
    return functions;
  }
};

// The hardware buffers that the CPU can access now. The platform may refuse to lock a buffer that
// is locked already. But several networks can use the same buffer at once, from different threads,
// for instance to look for different things in an image of the camera. So all of them share one
// lock.
class LockedBuffers {
 public:
  // Locks the buffer, unless it is locked already, for another network or for another input or
  // output of this one. Returns its address, or nullptr if it can't be locked. After each success,
  // call Unlock once.
  void* Lock(AHardwareBuffer* buffer) {
    constexpr uint64_t kUsage =
        AHARDWAREBUFFER_USAGE_CPU_READ_OFTEN | AHARDWAREBUFFER_USAGE_CPU_WRITE_OFTEN;
    constexpr int32_t kNoFence = -1;
    Entry& entry = GetEntry(buffer);
    // The platform's function can wait until a device has written the buffer. Meanwhile, only other
    // threads that need the same buffer have to wait, too.
    const std::lock_guard lock(entry.mutex);
    if (entry.users == 0) {
      const int error = HardwareBufferFunctions::Get().lock(buffer, kUsage, kNoFence,
                                                            /*area=*/nullptr, &entry.address);
      if (error != 0) {
        LogError("RunTimePoolInfo Can't lock the AHardwareBuffer. Error: {}", error);
        return nullptr;
      }
    }
    ++entry.users;
    return entry.address;
  }

  void Unlock(AHardwareBuffer* buffer) {
    Entry& entry = GetEntry(buffer);
    const std::lock_guard lock(entry.mutex);
    if (--entry.users == 0) HardwareBufferFunctions::Get().unlock(buffer, /*fence=*/nullptr);
  }

 private:
  struct Entry {
    std::mutex mutex;
    void* address = nullptr;
    uint32_t users = 0;
  };

  // Returns the entry of a buffer. Entries are never removed, because another thread may be about
  // to use them. If a new buffer gets the address of a freed one, it also gets its entry.
  Entry& GetEntry(AHardwareBuffer* buffer) {
    const std::lock_guard lock(mutex_);
    return entries_[buffer];
  }

  std::mutex mutex_;  // protects the map, and each entry's own mutex protects the entry
  std::map<AHardwareBuffer*, Entry> entries_;
};

// Returns where in the file the mapping of a memory object has to begin: at the memory object, or
// in front of it.
size_t GetMappingOffset(const QuirenMemory& memory, bool isRegularFile) {
  // A file that isn't regular, such as a device, is mapped from offset 0. Some devices create only
  // as much memory as the mapping is long. So for a memory object of 50 bytes at offset 100, the
  // mapping must be 150 bytes long.
  if (!isRegularFile) return 0;

  // A mapping has to begin at a page.
  const size_t offsetInPage = memory.offset % sysconf(_SC_PAGESIZE);
  return memory.offset - offsetInPage;
}

}  // namespace

std::optional<RunTimePoolInfo> RunTimePoolInfo::Create(const QuirenMemory& memory, bool isWritten) {
  auto pool = memory.hardwareBuffer ? OpenHardwareBuffer(memory.hardwareBuffer)
                                    : MapFile(memory, isWritten);
  struct stat file;
  if (pool && fstat(pool->fd, &file) == 0) pool->identity = {file.st_dev, file.st_ino};
  return pool;
}

// Maps a part of a file into this process, so that the CPU can access it. `isWritten` is true for
// the memory of an output.
std::optional<RunTimePoolInfo> RunTimePoolInfo::MapFile(const QuirenMemory& memory,
                                                        bool isWritten) {
  // All of the memory must lie in the file. The system ends a process that touches a page behind
  // the end of a mapped file.
  struct stat file;
  const bool isRegular = fstat(memory.fd, &file) == 0 && S_ISREG(file.st_mode);
  const uint64_t end = uint64_t{memory.offset} + memory.size;
  if (isRegular && end > static_cast<uint64_t>(file.st_size)) {
    LogError("RunTimePoolInfo: {} bytes at {} are not all in the file", memory.size, memory.offset);
    return std::nullopt;
  }

  // The mapping can begin in front of the memory object: at the start of a page in a regular file,
  // and at offset 0 in any other file. `bytesBefore` is the number of these additional bytes.
  const size_t mappingOffset = GetMappingOffset(memory, isRegular);
  const size_t bytesBefore = memory.offset - mappingOffset;
  const size_t length = bytesBefore + memory.size;
  const int protect = memory.protect | PROT_READ | (isWritten ? PROT_WRITE : 0);
  void* const start = mmap(/*addr=*/nullptr, length, protect, MAP_SHARED, memory.fd, mappingOffset);
  if (start == MAP_FAILED) {
    LogError("RunTimePoolInfo can't map {} bytes at {} of fd {}: {}", memory.size, memory.offset,
             memory.fd, std::strerror(errno));
    return std::nullopt;
  }
  if (IsDebugging(kDebugMemory)) {
    LogInfo("mmap_fd, mSize: {}, mOffset: {}, mMemoryFd: {}", memory.size, memory.offset,
            memory.fd);
  }

  RunTimePoolInfo pool;
  pool.size = memory.size;
  pool.offset = memory.offset;
  pool.fd = memory.fd;
  pool.mapping_ = {static_cast<uint8_t*>(start) + bytesBefore,
                   [start, length](uint8_t*) { munmap(start, length); }};
  return pool;
}

// Finds out the size and the file of one of Android's hardware buffers. Returns std::nullopt, and
// logs why, if networks can't use the buffer.
std::optional<RunTimePoolInfo> RunTimePoolInfo::OpenHardwareBuffer(AHardwareBuffer* buffer) {
  const HardwareBufferFunctions& functions = HardwareBufferFunctions::Get();
  if (!functions.AreComplete()) {
    LogError("RunTimePoolInfo: this machine has no hardware buffers");
    return std::nullopt;
  }

  // A buffer is either a blob, that is, a row of bytes, or an image.
  AHardwareBuffer_Desc desc;
  functions.describe(buffer, &desc);
  const bool isBlob = desc.format == AHARDWAREBUFFER_FORMAT_BLOB;
  if (!isBlob && desc.format != AHARDWAREBUFFER_FORMAT_R8G8B8A8_UNORM) {
    LogError(
        "Only support AHARDWAREBUFFER_FORMAT_BLOB & AHARDWAREBUFFER_FORMAT_R8G8B8A8_UNORM "
        "currently");
    return std::nullopt;
  }
  if (IsDebugging(kDebugMemory)) {
    LogInfo("AWHB, desc.height: {}, desc.width: {}, desc.stride: {}", desc.height, desc.width,
            desc.stride);
  }
  if (!isBlob && desc.stride != desc.width) {
    LogError("Only support AHARDWAREBUFFER_FORMAT_R8G8B8A8_UNORM with stride == width");
    return std::nullopt;
  }
  constexpr uint32_t kBytesPerPixel = 4;  // R8G8B8A8
  const uint64_t pixels = uint64_t{desc.width} * desc.height;
  if (!isBlob && pixels > std::numeric_limits<uint32_t>::max() / kBytesPerPixel) {
    LogError("RunTimePoolInfo: a hardware buffer of {} pixels is too large", pixels);
    return std::nullopt;
  }

  RunTimePoolInfo pool;
  pool.size = isBlob ? desc.width : static_cast<uint32_t>(pixels * kBytesPerPixel);
  pool.fd = functions.getFd(buffer);
  pool.hardwareBuffer = buffer;
  if (IsDebugging(kDebugMemory)) {
    LogInfo("hardware_buffer_blob, mSize: {}, mOffset: {}, mMemoryFd: {}", pool.size, pool.offset,
            pool.fd);
  }
  return pool;
}

// Returns the address by which the CPU accesses the memory. A hardware buffer stays locked until
// the last pointer to it is destroyed, also those that other executions have got.
std::shared_ptr<uint8_t> RunTimePoolInfo::Lock() const {
  if (!hardwareBuffer) return mapping_;
  // Never destroyed, since inferences may still run while the process ends.
  static auto& lockedBuffers = *new LockedBuffers;
  void* const address = lockedBuffers.Lock(hardwareBuffer);
  if (!address) return nullptr;
  return {static_cast<uint8_t*>(address),
          [buffer = hardwareBuffer](uint8_t*) { lockedBuffers.Unlock(buffer); }};
}

}  // namespace quiren
