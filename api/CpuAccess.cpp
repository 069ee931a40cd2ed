#include "api/CpuAccess.h"

#include <atomic>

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

bool Call(std::atomic<Sync*>& function, const char* name, int fd) {
  constexpr int kReadAndWrite = 3;
  // There may be no descriptor to open the library with, just now. After some tries there is none.
  static std::atomic<int> triesLeft = 20;
  if (!function && triesLeft > 0) {
    function = library.Find<Sync>(name);
    if (!function) --triesLeft;
  }
  int result = -1;
  if (Sync* const sync = function) {
    static Allocator* const allocator = CreateAllocator();
    result = sync(allocator, fd, kReadAndWrite, nullptr, nullptr);
  }
  if (result != 0) LogError("{} failed: {}", name, result);
  return result == 0;
}

bool Begin(int fd) {
  static std::atomic<Sync*> start;
  return Call(start, "DmabufHeapCpuSyncStart", fd);
}

bool End(int fd) {
  static std::atomic<Sync*> end;
  return Call(end, "DmabufHeapCpuSyncEnd", fd);
}

bool Flush(int fd) {
  const TraceSection section("FlushDmaBuffer");
  if (Debugs(kDebugMemory)) LogInfo("FlushDmaBuffer fd: {}", fd);
  return Begin(fd) && End(fd);
}

}  // namespace

CpuAccess::CpuAccess(std::span<const int> files) {
  size_t count = 0;
  while (count < files.size() && Flush(files[count]) && Begin(files[count])) ++count;
  files_ = files.first(count);
}

CpuAccess::~CpuAccess() {
  bool flushes = true;
  for (const int fd : files_) flushes = End(fd) && flushes && Flush(fd);
}

}  // namespace quiren
