#include "api/CpuAccess.h"

#include <atomic>
#include <cstdint>

#include "api/InterfaceFrame.h"
#include "api/PlatformLibrary.h"

namespace quiren {
namespace {

constinit PlatformLibrary library("libdmabufheap.so");

// An object that the platform creates. It must be passed to the platform's functions for
// synchronising caches.
struct Allocator;
using Sync = int(Allocator*, unsigned fd, int access, void* legacyCallback, void* data);

Allocator* CreateAllocator() {
  const auto create = library.Find<Allocator*()>("CreateDmabufHeapBufferAllocator");
  return create ? create() : nullptr;
}

// A function of the platform that begins or ends the CPU's access to memory that it shares with
// devices. The memory is given by its file descriptor. Both functions synchronise the CPU's caches.
struct SyncFunction {
  const char* name;
  std::atomic<Sync*> address = nullptr;  // nullptr until the function is found
  std::atomic<uint32_t> misses = 0;      // how many calls didn't find it
};
constinit SyncFunction beginAccess{"DmabufHeapCpuSyncStart"}, endAccess{"DmabufHeapCpuSyncEnd"};

// Returns the address of a function of the platform, or nullptr if it isn't found.
//
// If an earlier call hasn't found the function, searches for it again: the library can't be opened
// while the process has no free descriptor or memory. But a machine may lack the library, and
// searching takes time. So after 20 calls without success, only every 20th call searches.
Sync* FindAddress(SyncFunction& function) {
  constexpr uint32_t kPatience = 20;
  auto& [name, address, misses] = function;
  const bool searchesNow = misses < kPatience || misses % kPatience == 0;
  if (!address && searchesNow) address = library.Find<Sync>(name);
  if (!address) ++misses;
  return address;
}

// Returns the allocator that the platform's functions for synchronising caches take, although they
// allocate nothing. It is created at the first call, for the whole process.
Allocator* GetAllocator() {
  static Allocator* const allocator = CreateAllocator();
  return allocator;
}

// Begins or ends the CPU's access to memory that it shares with devices, and synchronises the CPU's
// caches with it. `function` is `beginAccess` or `endAccess`, and `fd` is the memory's file
// descriptor. Returns false, and logs an error, if that fails.
bool SyncCaches(SyncFunction& function, int fd) {
  constexpr int kReadAndWrite = 3;
  int error = -1;  // stays so if the platform has no such function
  if (Sync* const sync = FindAddress(function)) {
    error = sync(GetAllocator(), fd, kReadAndWrite, /*legacyCallback=*/nullptr, /*data=*/nullptr);
  }
  if (error != 0) LogError("{} failed: {}", function.name, error);
  return error == 0;
}

// Synchronises the CPU's caches with the file. For that, begins an access to it and ends it at
// once.
bool Flush(int fd) {
  const TraceSection section("FlushDmaBuffer");
  if (IsDebugging(kDebugMemory)) LogInfo("FlushDmaBuffer fd: {}", fd);
  return SyncCaches(beginAccess, fd) && SyncCaches(endAccess, fd);
}

}  // namespace

CpuAccess::CpuAccess(std::span<const int> files) {
  size_t count = 0;
  while (count < files.size() && Flush(files[count]) && SyncCaches(beginAccess, files[count])) {
    ++count;
  }
  files_ = files.first(count);
}

CpuAccess::~CpuAccess() {
  // For each file, end the access and then call Flush. After an error, still end the access to the
  // remaining files, but don't call Flush any more.
  bool isWorking = true;
  for (const int fd : files_) isWorking = SyncCaches(endAccess, fd) && isWorking && Flush(fd);
}

}  // namespace quiren
