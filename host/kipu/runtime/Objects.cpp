#include "host/kipu/runtime/Objects.h"

#include <algorithm>
#include <cstring>
#include <limits>

namespace quiren::kipu {

struct ClPlatform {};
struct ClDevice {};

namespace {

using host::kipu::Answer;
using host::kipu::kInvalidHandle;
using host::kipu::kRuntime;

ClPlatform platform;
ClDevice device;

constexpr uint32_t kL1Size = 512 << 10, kL2Size = 2 << 20;  // in bytes

// Answers a caller that wants a list of all platforms or devices. There is only one of each.
template <class Handle>
Status List(Handle* only, uint32_t capacity, Handle** list, uint32_t* count) {
  if (count) *count = 1;
  if (!list) return count ? kSuccess : kInvalidValue;
  if (capacity == 0) return kInvalidValue;
  *list = only;
  return kSuccess;
}

// Returns whether a buffer is no larger than the memory that its flags choose: L1, L2 or DRAM.
bool HasRoom(uint64_t flags, size_t size) {
  // kL1Buffer and kL2Buffer combine several flags. Remove the flags that buffers in DRAM can have,
  // too. This leaves one flag that stands for L1, and one that stands for L2.
  constexpr uint64_t kInL1 = kL1Buffer & ~kConstantBuffer, kInL2 = kL2Buffer & ~kScratchBuffer;
  if (flags & kInL1) return size <= kL1Size;
  if (flags & kInL2) return size <= kL2Size;
  return size <= std::numeric_limits<uint32_t>::max();
}

}  // namespace

uint8_t* ClBuffer::GetMemory() {
  if (parent) {
    uint8_t* parentMemory = parent->GetMemory();
    return parentMemory ? parentMemory + offset : nullptr;
  }
  const std::lock_guard lock(mutex_);
  // The pages of a large buffer take up memory only once they are used.
  if (!memory_) memory_ = MakeHostMemory(size);
  return memory_.get();
}

std::pair<ClBuffer*, uint64_t> ClBuffer::GetRoot() {
  if (!parent || (flags & kNamedBuffer)) return {this, 0};
  const auto [root, parentOffset] = parent->GetRoot();
  return {root, parentOffset + offset};
}

Status clGetPlatformIDs(uint32_t capacity, ClPlatform** platforms, uint32_t* count) {
  return List(&platform, capacity, platforms, count);
}

// Answers a question about the platform, which stands for the KIPU's runtime library.
Status clGetPlatformInfo(ClPlatform* asked, uint32_t item, size_t size, void* value,
                         size_t* sizeOut) {
  if (!asked) return kInvalidHandle;
  switch (item) {
    case kPlatformName:
      return Answer("VYK", size, value, sizeOut);
    case kPlatformVersion:
      return Answer("OpenCL 1.2", size, value, sizeOut);
    default:
      return kInvalidValue;
  }
}

Status clGetDeviceIDs(ClPlatform* asked, uint64_t, uint32_t capacity, ClDevice** devices,
                      uint32_t* count) {
  return asked ? List(&device, capacity, devices, count) : kInvalidHandle;
}

// Answers a question about the device, the KIPU: for instance, how much memory it has.
Status clGetDeviceInfo(ClDevice* asked, uint32_t item, size_t size, void* value, size_t* sizeOut) {
  if (!asked) return kInvalidHandle;
  switch (item) {
    case kDeviceName:
      return Answer("KIPU2", size, value, sizeOut);
    case kDevicePlatform:
      return Answer(&platform, size, value, sizeOut);
    case kDevicePatternVersion:
      return Answer("1.0", size, value, sizeOut);
    case kDeviceL1Size:
      return Answer(kL1Size, size, value, sizeOut);
    case kDeviceL1Alignment: {
      constexpr uint32_t kBytes = 64;
      return Answer(kBytes, size, value, sizeOut);
    }
    case kDeviceL2Size:
      return Answer(kL2Size, size, value, sizeOut);
    case kDeviceBaseAddressAlignment: {
      constexpr uint32_t kBits = 1024;
      return Answer(kBits, size, value, sizeOut);
    }
    default:
      return kInvalidValue;
  }
}

// The device exists as long as the library, so nobody has to count its holders.
Status clRetainDevice(ClDevice* asked) { return asked ? kSuccess : kInvalidHandle; }
Status clReleaseDevice(ClDevice* asked) { return asked ? kSuccess : kInvalidHandle; }

Status clSetRingBufferSizeVYK(ClDevice* asked, uint32_t kind, uint32_t) {
  if (!asked) return kInvalidHandle;
  return kind >= kConstantPool && kind <= kPrivate ? kSuccess : kInvalidValue;
}

ClContext* clCreateContext(const intptr_t*, uint32_t deviceCount, ClDevice* const* devices,
                           void (*)(const char*, const void*, size_t, void*), void*,
                           Status* status) {
  return host::kipu::Make<ClContext>(status, [&](Status& result) -> ClContext* {
    if (deviceCount == 1 && devices && devices[0]) return new ClContext;
    result = kInvalidValue;
    return nullptr;
  });
}
Status clRetainContext(ClContext* context) { return host::kipu::Retain(context); }
Status clReleaseContext(ClContext* context) { return host::kipu::Release(context); }

ClQueue* clCreateCommandQueue(ClContext* context, ClDevice* on, uint64_t, Status* status) {
  return host::kipu::Make<ClQueue>(status, [&](Status& result) -> ClQueue* {
    if (context && on) return new ClQueue;
    result = kInvalidHandle;
    return nullptr;
  });
}
Status clRetainCommandQueue(ClQueue* queue) { return host::kipu::Retain(queue); }
Status clReleaseCommandQueue(ClQueue* queue) { return host::kipu::Release(queue); }

// Creates a buffer for the KIPU. `flags` choose its memory: L1, L2 or DRAM. Memory for its contents
// is only allocated when the CPU first needs them.
ClBuffer* clCreateBufferVYK(ClContext* context, uint64_t flags, size_t size, void* callersMemory,
                            Status* status, const char* name) {
  return host::kipu::Make<ClBuffer>(status, [&](Status& result) -> ClBuffer* {
    if (!context) {
      result = kInvalidHandle;
      return nullptr;
    }
    // A buffer that uses the caller's memory isn't supported.
    if (size == 0 || callersMemory) {
      result = kInvalidValue;
      return nullptr;
    }
    if (!HasRoom(flags, size)) {
      result = host::kipu::kOutOfMemory;
      return nullptr;
    }

    auto buffer = std::make_unique<ClBuffer>();
    buffer->flags = flags;
    buffer->size = static_cast<uint32_t>(size);
    buffer->name = name ? name : "";
    return buffer.release();
  });
}

// Creates a buffer that is a part of `parent`. `region` tells which part.
ClBuffer* clCreateSubBufferVYK(ClBuffer* parent, uint64_t flags, uint32_t kind, const void* region,
                               Status* status, const char* name) {
  return host::kipu::Make<ClBuffer>(status, [&](Status& result) -> ClBuffer* {
    if (!parent) {
      result = kInvalidHandle;
      return nullptr;
    }
    if (!region || kind != kCreateByRegion) {
      result = kInvalidValue;
      return nullptr;
    }

    BufferRegion part;
    std::memcpy(&part, region, sizeof part);
    if (part.size == 0 || uint64_t{part.origin} + part.size > parent->size) {
      result = kInvalidValue;
      return nullptr;
    }
    auto buffer = std::make_unique<ClBuffer>();
    buffer->flags = flags;
    buffer->size = part.size;
    buffer->name = name ? name : "";
    buffer->parent = host::kipu::Hold(parent);
    buffer->offset = part.origin;
    return buffer.release();
  });
}
Status clRetainMemObject(ClBuffer* buffer) { return host::kipu::Retain(buffer); }
Status clReleaseMemObject(ClBuffer* buffer) { return host::kipu::Release(buffer); }

// Answers a question about a buffer, such as how large it is.
Status clGetMemObjectInfo(ClBuffer* buffer, uint32_t item, size_t size, void* value,
                          size_t* sizeOut) {
  if (!buffer) return kInvalidHandle;
  switch (item) {
    case kBufferFlags:
      return Answer(buffer->flags, size, value, sizeOut);
    case kBufferSize:
      return Answer(size_t{buffer->size}, size, value, sizeOut);
    case kBufferParent:
      return Answer(buffer->parent.get(), size, value, sizeOut);
    case kBufferOffset:
      return Answer(size_t{buffer->offset}, size, value, sizeOut);
    case kBufferName:
      return Answer(buffer->name, size, value, sizeOut);
    default:
      return kInvalidValue;
  }
}

// Returns the address where the caller can read and write `size` bytes of a buffer, from `offset`
// on. Calls of this library only return when their work is done, so there is nothing to wait for,
// and `event` gets an event that is already done.
void* clEnqueueMapBuffer(ClQueue* queue, ClBuffer* buffer, uint32_t /*blocking*/,
                         uint64_t /*flags*/, size_t offset, size_t size, uint32_t /*waitCount*/,
                         ClEvent* const* /*waits*/, ClEvent** event, Status* status) {
  return host::kipu::Make<void>(status, [&](Status& result) -> void* {
    if (!queue || !buffer) {
      result = kInvalidHandle;
      return nullptr;
    }
    if (offset > buffer->size || size > buffer->size - offset) {
      result = kInvalidValue;
      return nullptr;
    }
    uint8_t* memory = buffer->GetMemory();
    if (!memory) {
      result = host::kipu::kOutOfMemory;
      return nullptr;
    }
    if (event) *event = new ClEvent;
    return memory + offset;
  });
}

Status clEnqueueUnmapMemObject(ClQueue* queue, ClBuffer* buffer, void* mapped, uint32_t,
                               ClEvent* const*, ClEvent** event) {
  return host::Guard(kRuntime, Status{host::kipu::kOutOfMemory}, [&]() -> Status {
    if (!queue || !buffer) return kInvalidHandle;
    if (!mapped) return kInvalidValue;
    if (event) *event = new ClEvent;
    return kSuccess;
  });
}

Status clWaitForEvents(uint32_t count, ClEvent* const* events) {
  return count > 0 && events && std::all_of(events, events + count, [](auto* e) { return e; })
             ? kSuccess
             : kInvalidValue;
}
Status clReleaseEvent(ClEvent* event) { return host::kipu::Release(event); }

}  // namespace quiren::kipu
