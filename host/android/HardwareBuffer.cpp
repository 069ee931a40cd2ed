#include "host/android/HardwareBuffer.h"

#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>

#include "host/soc/Soc.h"

#define EXPORTED extern "C" __attribute__((visibility("default")))

// Allocates a hardware buffer, that is, memory that apps and accelerators share. On a Linux
// machine, it is a file in memory. Returns 0, or a negative error code.
EXPORTED int AHardwareBuffer_allocate(const AHardwareBuffer_Desc* desc, AHardwareBuffer** buffer) {
  const bool isBlob = desc->format == AHARDWAREBUFFER_FORMAT_BLOB;
  if (!isBlob && desc->format != AHARDWAREBUFFER_FORMAT_R8G8B8A8_UNORM) return -EINVAL;

  // Each row of an image begins at a multiple of 64 bytes. The width of a blob is its size in
  // bytes.
  constexpr uint32_t kBytesPerPixel = 4, kPixelsPer64Bytes = 64 / kBytesPerPixel;
  const uint32_t stride =
      isBlob ? desc->width
             : (desc->width + kPixelsPer64Bytes - 1) / kPixelsPer64Bytes * kPixelsPer64Bytes;
  const size_t size = isBlob ? desc->width : size_t{stride} * desc->height * kBytesPerPixel;

  const int fd = memfd_create("AHardwareBuffer", MFD_CLOEXEC);
  if (fd < 0) return -errno;
  void* memory = ftruncate(fd, size) == 0
                     ? mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0)
                     : MAP_FAILED;
  if (memory == MAP_FAILED) {
    const int error = errno;
    close(fd);
    return -error;
  }
  *buffer = new AHardwareBuffer{*desc, size, fd, memory};
  (*buffer)->desc.stride = stride;
  return 0;
}

EXPORTED void AHardwareBuffer_acquire(AHardwareBuffer* buffer) { ++buffer->owners; }

EXPORTED void AHardwareBuffer_release(AHardwareBuffer* buffer) {
  if (--buffer->owners > 0) return;
  munmap(buffer->memory, buffer->size);
  close(buffer->fd);
  delete buffer;
}

EXPORTED void AHardwareBuffer_describe(const AHardwareBuffer* buffer, AHardwareBuffer_Desc* desc) {
  *desc = buffer->desc;
}

// Makes the buffer's memory available to the CPU, until it is unlocked. Waits for a device that
// still writes to the buffer. Returns -EBUSY if the buffer is locked already. On a phone, locking a
// buffer twice to write to it may also fail, or leave wrong data in the buffer.
EXPORTED int AHardwareBuffer_lock(AHardwareBuffer* buffer, uint64_t, int32_t, const void*,
                                  void** address) {
  if (buffer->isLocked.exchange(true)) return -EBUSY;
  const std::lock_guard hasFinished(buffer->writing);
  quiren::host::soc::SynchronizeFile(buffer->fd, /*toDevice=*/false);
  *address = buffer->memory;
  return 0;
}

EXPORTED int AHardwareBuffer_unlock(AHardwareBuffer* buffer, int32_t* fence) {
  quiren::host::soc::SynchronizeFile(buffer->fd, /*toDevice=*/true);
  if (fence) *fence = -1;
  return buffer->isLocked.exchange(false) ? 0 : -EINVAL;
}
