#include "api/CpuAccess.h"

#include <atomic>
#include <cstdint>

#include "api/InterfaceFrame.h"
#include "api/PlatformLibrary.h"

namespace quiren {
namespace {

constinit PlatformLibrary library("libdmabufheap.so");

struct Allocator;
using Sync = int(Allocator*, unsigned fd, int access, void* legacyCallback, void* data);

Allocator* CreateAllocator() {
  const auto create = library.Find<Allocator*()>("CreateDmabufHeapBufferAllocator");
  return create ? create() : nullptr;
}

// A function of the platform that begins or ends the CPU's access to a file.
struct SyncFunction {
  const char* name;
  std::atomic<Sync*> address = nullptr;  // nullptr until the function is found
  std::atomic<uint32_t> misses = 0;      // how many calls didn't find it
};
constinit SyncFunction start{"DmabufHeapCpuSyncStart"}, end{"DmabufHeapCpuSyncEnd"};

// Calls `function` for the file. Returns false, and logs an error, if that fails.
bool Call(SyncFunction& function, int fd) {
  constexpr int kReadAndWrite = 3;
  auto& [name, address, misses] = function;

  // The library can't be opened while the process has no free descriptor or memory, so a later call
  // searches again. On a machine without the library that would take time at every call. Therefore,
  // after 20 calls without success, only every 20th one searches.
  constexpr uint32_t kPatience = 20;
  if (!address && (misses < kPatience || misses % kPatience == 0)) {
    address = library.Find<Sync>(name);
  }

  int result = -1;
  if (Sync* const sync = address) {
    static Allocator* const allocator = CreateAllocator();
    result = sync(allocator, fd, kReadAndWrite, nullptr, nullptr);
  } else {
    ++misses;
  }
  if (result != 0) LogError("{} failed: {}", name, result);
  return result == 0;
}

// Synchronises the CPU's caches with the file.
bool Flush(int fd) {
  const TraceSection section("FlushDmaBuffer");
  if (IsDebugging(kDebugMemory)) LogInfo("FlushDmaBuffer fd: {}", fd);
  return Call(start, fd) && Call(end, fd);
}

}  // namespace

CpuAccess::CpuAccess(std::span<const int> files) {
  size_t count = 0;
  while (count < files.size() && Flush(files[count]) && Call(start, files[count])) ++count;
  files_ = files.first(count);
}

CpuAccess::~CpuAccess() {
  // Access ends for all files, but after an error none is flushed any more.
  bool flushes = true;
  for (const int fd : files_) flushes = Call(end, fd) && flushes && Flush(fd);
}

}  // namespace quiren
