#include "proprietary/backends/kipu/platform/Buffers.h"

#include "common/Log.h"

namespace quiren::kipu {
namespace {

// False, and the reason in the log, when something went wrong before or while the event was waited
// for.
bool Finish(const char* function, Status status, ClEvent* event) {
  if (status != kSuccess) LogError("[KIPUMemoryMgr] {}() err={}", function, status);
  if (!event) return status == kSuccess;
  const Status waited = clWaitForEvents(1, &event);
  if (waited != kSuccess) LogError("[KIPUMemoryMgr] {}() wait event err={}", function, waited);
  clReleaseEvent(event);
  return status == kSuccess && waited == kSuccess;
}

}  // namespace

MemoryObject MakeMemoryObject(MemoryObject::Level level, uint32_t size, const Buffer& buffer) {
  return {level, size, size, buffer, buffer};
}

void* MapCLBuffer(const KIPURuntimeConfig& config, const Buffer& buffer, uint32_t size) {
  ClEvent* event = nullptr;
  Status status = kInvalidOperation;
  void* mapped = clEnqueueMapBuffer(config.queue.get(), buffer.get(), true, kMapReadWrite, 0, size,
                                    0, nullptr, &event, &status);
  Finish("MapCLBuffer", status, event);
  return mapped;
}

bool UnMapCLBuffer(const KIPURuntimeConfig& config, const Buffer& buffer, void* mapped) {
  ClEvent* event = nullptr;
  const Status status =
      clEnqueueUnmapMemObject(config.queue.get(), buffer.get(), mapped, 0, nullptr, &event);
  return Finish("UnMapCLBuffer", status, event);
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
