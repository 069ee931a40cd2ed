#pragma once

#include <atomic>
#include <mutex>

#include "common/Platform.h"

// Stands in for a phone's AHardwareBuffer on Linux machines. The buffer is a file in memory, which
// is mapped as long as the buffer exists.
struct AHardwareBuffer {
  AHardwareBuffer_Desc desc;
  size_t size;
  int fd;
  void* memory;  // where the file is mapped
  std::atomic<int> owners = 1;
  std::atomic<bool> isLocked = false;
  std::mutex writing = {};  // held while a device writes to the buffer
};
