// The interface of the kernel driver's library for the first generation of Kolvex. There a small
// processor on the chip, the MicroP, gets an image (see MicroPImage.h) with the commands for
// accelerators such as ZUNA. It starts each accelerator when its inputs are ready, without help
// from the CPU.
#pragma once

#include <cstdint>

#include "quiren/proprietary/kolvex/Kolvex.h"

namespace quiren::kolvex {

// A buffer for an image. The library allocates this record, too, and can keep data of its own
// behind these fields.
struct InstanceBuffer {
  uint32_t unused0[2] = {};
  alignas(8) void* hostAddress = nullptr;
  alignas(8) uint32_t deviceAddress = 0;
  uint32_t unused1 = 0;
};
static_assert(sizeof(InstanceBuffer) == 24);

// The order of the functions is fixed: it has to match the virtual function table of the library's
// own class, where the destructor has the first two entries. The names of unused functions end with
// the number of their entry.
class Instance {
 public:
  virtual ~Instance() = default;
  // Makes the MicroP run the accelerators' commands in `image`, a block of memory, and returns when
  // the MicroP has finished. Returns 0 on failure.
  virtual uint32_t Run(InstanceBuffer* image) = 0;
  virtual void Unused3() = 0;
  // Returns a new buffer of `size` bytes for an image, that is, for commands that Run() can pass to
  // the MicroP. Returns nullptr on failure.
  virtual InstanceBuffer* Alloc(uint32_t size, uint32_t alignment) = 0;
  virtual void Unused5() = 0;
  virtual void Unused6() = 0;
  virtual void Free(InstanceBuffer* buffer) = 0;
  virtual uint32_t Flush(InstanceBuffer* buffer) = 0;       // 0 is a failure
  virtual uint32_t Invalidate(InstanceBuffer* buffer) = 0;  // 0 is a failure
  virtual void Unused10() = 0;
  virtual void Unused11() = 0;
  virtual uint32_t GetCoreCount(DeviceType type) = 0;
};

extern "C" {
__attribute__((visibility("default"))) Instance* createKolvexInstanceInternal(const char* name);
__attribute__((visibility("default"))) void deleteKolvexInstanceInternal(Instance* instance);
}

}  // namespace quiren::kolvex
