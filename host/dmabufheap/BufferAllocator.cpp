#include <fcntl.h>

#include <atomic>
#include <cerrno>

#include "host/soc/Soc.h"

// Every start has its end.

#define EXPORTED extern "C" __attribute__((visibility("default")))

struct BufferAllocator {
  std::atomic<int> started = 0;
};

EXPORTED BufferAllocator* CreateDmabufHeapBufferAllocator() { return new BufferAllocator; }

EXPORTED void FreeDmabufHeapBufferAllocator(BufferAllocator* allocator) { delete allocator; }

using LegacySync = int (*)(int ionFd, int fd, void* data);

EXPORTED int DmabufHeapCpuSyncStart(BufferAllocator* allocator, unsigned fd, int, LegacySync,
                                    void*) {
  if (!allocator || fcntl(fd, F_GETFD) < 0) return -EINVAL;
  ++allocator->started;
  quiren::host::soc::SynchronizeFile(static_cast<int>(fd), /*toDevice=*/false);
  return 0;
}

EXPORTED int DmabufHeapCpuSyncEnd(BufferAllocator* allocator, unsigned fd, int, LegacySync, void*) {
  if (!allocator || fcntl(fd, F_GETFD) < 0 || allocator->started == 0) return -EINVAL;
  --allocator->started;
  quiren::host::soc::SynchronizeFile(static_cast<int>(fd), /*toDevice=*/true);
  return 0;
}
