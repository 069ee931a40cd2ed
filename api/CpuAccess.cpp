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

struct Function {
  const char* name;
  std::atomic<Sync*> address = nullptr;
  std::atomic<uint32_t> misses = 0;
};
constinit Function start{"DmabufHeapCpuSyncStart"}, end{"DmabufHeapCpuSyncEnd"};

bool Call(Function& function, int fd) {
  constexpr int kReadAndWrite = 3;
  // There may be no descriptor or memory to open the library with, just now. Where there is no such
  // library, looking for it takes time: after 20 misses, only one call in 20 looks again.
  auto& [name, address, misses] = function;
  if (!address && (misses < 20 || misses % 20 == 0)) address = library.Find<Sync>(name);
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

bool Flush(int fd) {
  const TraceSection section("FlushDmaBuffer");
  if (Debugs(kDebugMemory)) LogInfo("FlushDmaBuffer fd: {}", fd);
  return Call(start, fd) && Call(end, fd);
}

}  // namespace

CpuAccess::CpuAccess(std::span<const int> files) {
  size_t count = 0;
  while (count < files.size() && Flush(files[count]) && Call(start, files[count])) ++count;
  files_ = files.first(count);
}

CpuAccess::~CpuAccess() {
  bool flushes = true;
  for (const int fd : files_) flushes = Call(end, fd) && flushes && Flush(fd);
}

}  // namespace quiren
