#include "host/android/HardwareBuffer.h"

// The descriptor stays the buffer's.
extern "C" __attribute__((visibility("default"))) int getFdFromAHardwareBufferInternal(
    const AHardwareBuffer* buffer) {
  return buffer->fd;
}
