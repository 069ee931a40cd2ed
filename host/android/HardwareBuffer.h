#pragma once

#include <atomic>

#include "common/Platform.h"

// A hardware buffer of the host: memory behind a descriptor, which stays mapped.
struct AHardwareBuffer {
  AHardwareBuffer_Desc desc;
  size_t size;
  int fd;
  void* memory;
  std::atomic<int> owners = 1;
  std::atomic<bool> isLocked = false;
};
