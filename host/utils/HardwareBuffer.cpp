#include "host/android/HardwareBuffer.h"

// Returns the descriptor of the buffer's memory. The buffer closes it, not the caller.
extern "C" __attribute__((visibility("default"))) int getFdFromAHardwareBufferInternal(
    const AHardwareBuffer* buffer) {
  return buffer->fd;
}
