#include <fcntl.h>

#include <atomic>
#include <cerrno>

// The caches of a Linux machine keep themselves coherent with its memory: there is nothing to do
// for a descriptor but to see that it is one, and that every start has its end.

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
  return 0;
}

EXPORTED int DmabufHeapCpuSyncEnd(BufferAllocator* allocator, unsigned fd, int, LegacySync, void*) {
  if (!allocator || fcntl(fd, F_GETFD) < 0 || allocator->started == 0) return -EINVAL;
  --allocator->started;
  return 0;
}
