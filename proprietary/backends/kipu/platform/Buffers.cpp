#include "proprietary/backends/kipu/platform/Buffers.h"

#include "common/Log.h"

namespace quiren::kipu {
namespace {

// Waits until a call of the runtime has finished its work. `status` is what the call returned.
// Waits for `event` and releases it, unless it is nullptr. Returns false and logs the reason if the
// call or the waiting failed.
bool WaitForCall(const char* function, Status status, ClEvent* event) {
  if (status != kSuccess) LogError("[KIPUMemoryMgr] {}() err={}", function, status);
  if (!event) return status == kSuccess;
  const Status waited = clWaitForEvents(1, &event);
  if (waited != kSuccess) LogError("[KIPUMemoryMgr] {}() wait event err={}", function, waited);
  clReleaseEvent(event);
  return status == kSuccess && waited == kSuccess;
}

}  // namespace

MemoryObject MakeMemoryObject(MemoryObject::Level level, uint32_t size, const Buffer& buffer) {
  return {level, /*size=*/size, /*size2=*/size, /*buffer=*/buffer, /*buffer2=*/buffer};
}

void* MapCLBuffer(const KIPURuntimeConfig& config, const Buffer& buffer, uint32_t size) {
  ClEvent* event = nullptr;
  Status status = kInvalidOperation;
  void* mapped = clEnqueueMapBuffer(config.queue.get(), buffer.get(), /*blocking=*/true,
                                    kMapReadWrite, /*offset=*/0, size, /*waitCount=*/0,
                                    /*waits=*/nullptr, &event, &status);
  WaitForCall("MapCLBuffer", status, event);
  return mapped;
}

bool UnMapCLBuffer(const KIPURuntimeConfig& config, const Buffer& buffer, void* mapped) {
  ClEvent* event = nullptr;
  const Status status =
      clEnqueueUnmapMemObject(config.queue.get(), buffer.get(), mapped, /*waitCount=*/0,
                              /*waits=*/nullptr, &event);
  return WaitForCall("UnMapCLBuffer", status, event);
}

std::string QueryMemObjectName(const Buffer& buffer) {
  return GetText(clGetMemObjectInfo, buffer.get(), kBufferName).value_or("");
}

std::string GetBufferName(const MemoryObject& object) {
  return QueryMemObjectName(object.memoryType == MemoryObject::kL1 ? object.buffer2
                                                                   : object.buffer);
}

std::string GetParentName(const MemoryObject& object) {
  if (object.memoryType == MemoryObject::kL1) return "";
  const auto parent = GetValue<ClBuffer*>(clGetMemObjectInfo, object.buffer.get(), kBufferParent);
  if (parent && !*parent) return "";
  // If the runtime doesn't tell of which buffer this is a part, returns the part's own name.
  if (!parent || clRetainMemObject(*parent) != kSuccess) return GetBufferName(object);
  return QueryMemObjectName(Own(*parent));
}

uint32_t GetBufferOffset(const Buffer& buffer) {
  return static_cast<uint32_t>(
      GetValue<size_t>(clGetMemObjectInfo, buffer.get(), kBufferOffset).value_or(0));
}

bool HasDumpMark(std::string_view name) {
  return name.find("_DUMP_TILE_") != name.npos || name.find("_DUMP_PPIN_") != name.npos;
}

}  // namespace quiren::kipu
