#include "api/CpuAccess.h"

#include "api/InterfaceFrame.h"
#include "api/PlatformLibrary.h"

namespace quiren {
namespace {

constinit PlatformLibrary library("libdmabufheap.so");

struct Allocator;
using Sync = int(Allocator*, unsigned fd, int access, void* legacyCallback, void* data);

bool Call(Sync* function, const char* name, int fd) {
  constexpr int kReadAndWrite = 3;
  static Allocator* const allocator = [] {
    const auto create = library.Find<Allocator*()>("CreateDmabufHeapBufferAllocator");
    return create ? create() : nullptr;
  }();
  const int result = function ? function(allocator, fd, kReadAndWrite, nullptr, nullptr) : -1;
  if (result != 0) LogError("{} failed: {}", name, result);
  return result == 0;
}

bool Begin(int fd) {
  constexpr const char* kName = "DmabufHeapCpuSyncStart";
  static Sync* const start = library.Find<Sync>(kName);
  return Call(start, kName, fd);
}

bool End(int fd) {
  constexpr const char* kName = "DmabufHeapCpuSyncEnd";
  static Sync* const end = library.Find<Sync>(kName);
  return Call(end, kName, fd);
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
