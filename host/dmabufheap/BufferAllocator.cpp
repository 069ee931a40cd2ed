#include <fcntl.h>

#include <atomic>
#include <cerrno>

#include "host/soc/Soc.h"

// Stands in for a phone's library that flushes and invalidates the CPU's cache for buffers that the
// CPU and accelerators share. The CPU may use such a buffer between DmabufHeapCpuSyncStart and
// DmabufHeapCpuSyncEnd.

#define EXPORTED extern "C" __attribute__((visibility("default")))

struct BufferAllocator {
  std::atomic<int> openSyncs = 0;  // started and not ended yet
};

EXPORTED BufferAllocator* CreateDmabufHeapBufferAllocator() { return new BufferAllocator; }

EXPORTED void FreeDmabufHeapBufferAllocator(BufferAllocator* allocator) { delete allocator; }

// The caller's own way to synchronize a buffer, for systems without DMA-BUF heaps. Never called
// here.
using LegacySync = int (*)(int ionFd, int fd, void* data);

EXPORTED int DmabufHeapCpuSyncStart(BufferAllocator* allocator, unsigned fd, int, LegacySync,
                                    void*) {
  if (!allocator || fcntl(fd, F_GETFD) < 0) return -EINVAL;
  ++allocator->openSyncs;
  quiren::host::soc::SynchronizeFile(static_cast<int>(fd), /*toDevice=*/false);
  return 0;
}

EXPORTED int DmabufHeapCpuSyncEnd(BufferAllocator* allocator, unsigned fd, int, LegacySync, void*) {
  if (!allocator || fcntl(fd, F_GETFD) < 0 || allocator->openSyncs == 0) return -EINVAL;
  --allocator->openSyncs;
  quiren::host::soc::SynchronizeFile(static_cast<int>(fd), /*toDevice=*/true);
  return 0;
}
