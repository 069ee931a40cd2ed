// The first accelerator system's side of the kernel driver's library. A small processor on the
// chip, the MicroP, gets one image with the commands of all accelerators, and works through it by
// itself.
#pragma once

#include <cstdint>

#include "quiren/proprietary/kolvex/Kolvex.h"

namespace quiren::kolvex {

// What the driver tells of a buffer. It also keeps notes of its own behind this.
struct InstanceBuffer {
  uint32_t unused0[2] = {};
  alignas(8) void* hostAddress = nullptr;
  alignas(8) uint32_t deviceAddress = 0;
  uint32_t unused1 = 0;
};
static_assert(sizeof(InstanceBuffer) == 24);

// Functions stand where the library has them; the destructor takes the first two places.
class Instance {
 public:
  virtual ~Instance() = default;
  virtual uint32_t Run(InstanceBuffer* image) = 0;  // returns when all is done; 0 is a failure
  virtual void Unused3() = 0;
  virtual InstanceBuffer* Alloc(uint32_t size, uint32_t alignment) = 0;  // null: no memory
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
