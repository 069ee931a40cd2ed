#include "proprietary/backends/kipu/MemCtrl.h"

#include <algorithm>

#include "common/Log.h"
#include "proprietary/backends/kipu/platform/Buffers.h"

namespace quiren::kipu {
namespace {

// Extends `span` so that it includes `layer`. Does nothing for -1, which stands for no layer.
void IncludeLayer(Lifespan& span, int32_t layer) {
  if (layer < 0) return;
  span.first = span.first < 0 ? layer : std::min(span.first, layer);
  span.last = std::max(span.last, layer);
}

// Returns a name such as "ST_4096_pro_3_0_table" for the buffer of a constant. It consists of the
// constant's size, its layer, its index among the constants of that layer, and `name` if that isn't
// empty.
std::string MakeConstBufferName(uint32_t size, int32_t layer, size_t index,
                                const std::string& name) {
  const std::string bufferName = fmt::format("ST_{}_pro_{}_{}", size, layer, index);
  return name.empty() ? bufferName : bufferName + "_" + name;
}

// Logs that the runtime refused to create a buffer for a constant. `index` is the constant's index
// among those of the layer. The first message names a function that this code doesn't have.
void LogConstBufferError(Status status, int32_t layer, size_t index) {
  LogError("[KIPUMemoryMgr] PreAllocateConstBuff() wait event err={}", status);
  LogError("[KIPU MemCtrl] AddProprietaryConstTensor() fail to allocate. layer={}, index={}", layer,
           index);
}

// Creates a buffer for a constant that the operation of `layer` makes for itself. `index` is the
// constant's index among those of the layer. Returns an empty handle and logs the reason on
// failure.
Buffer CreateConstBuffer(const KIPURuntimeConfig& config, int32_t layer, size_t index,
                         uint32_t size, const std::string& name) {
  const std::string bufferName = MakeConstBufferName(size, layer, index, name);
  Status status = kInvalidOperation;
  Buffer buffer = Own(clCreateBufferVYK(config.context.get(), kConstantBuffer, size,
                                        /*hostAddress=*/nullptr, &status, bufferName.c_str()));
  if (!buffer) LogConstBufferError(status, layer, index);
  return buffer;
}

// A position in a buffer of the runtime.
struct BufferPosition {
  ClBuffer* buffer;
  uint32_t offset;  // in bytes
};
// Returns the position `offset` bytes behind the start of `buffer`. If that is a part of a larger
// buffer, returns the position in the larger one.
BufferPosition FindPositionInWholeBuffer(const Buffer& buffer, uint32_t offset) {
  const auto parent = GetValue<ClBuffer*>(clGetMemObjectInfo, buffer.get(), kBufferParent);
  const bool isPart = parent && *parent;
  if (!isPart) return {buffer.get(), offset};
  return {*parent, GetBufferOffset(buffer) + offset};
}

// Returns the flags with which the runtime creates a part of `buffer`: those of `buffer`, and
// kCarvedBuffer. Leaves out kNamedBuffer, which would make the part an argument of the pattern, the
// KIPU's compiled commands.
uint64_t GetFlagsForPart(const Buffer& buffer) {
  const auto flags = static_cast<uint32_t>(
      GetValue<uint64_t>(clGetMemObjectInfo, buffer.get(), kBufferFlags).value_or(0));
  return (flags & ~kNamedBuffer) | kCarvedBuffer;
}

}  // namespace

Id MemCtrl::AddMemoryRequest(int32_t owner, uint32_t size, int32_t first, int32_t last,
                             uint32_t type, uint32_t access, const std::string& name,
                             uint8_t leadingShift) {
  if (first == -1 || last == -1) {
    const Lifespan span = GetLayerSpan(owner);
    if (first == -1) first = span.first;
    if (last == -1) last = span.last;
  }
  return CreateMemoryRequest(size, first, last, type, access, name, leadingShift);
}

Id MemCtrl::CreateMemoryRequest(uint32_t size, int32_t first, int32_t last, uint32_t type,
                                uint32_t access, const std::string& name, uint8_t leadingShift) {
  const Id id = qir::TakeTensorId();
  requests_.emplace_hint(requests_.end(), id,
                         MemoryRequest{first, last, size, type, access, name, leadingShift});
  return id;
}

void MemCtrl::RemoveMemoryRequest(Id id) {
  if (requests_.erase(id) != 0) return;
  LogError("[KIPU MemCtrl] RemoveMemoryRequest() invalid handle {}", id);
}

void MemCtrl::ExtendMemoryLifespan(Id id, int32_t first, int32_t last) {
  const auto found = requests_.find(id);
  if (found == requests_.end()) {
    LogError("[KIPU MemCtrl] ExtendMemoryLifespan() invalid handle {}", id);
    return;
  }
  MemoryRequest& request = found->second;
  if (first != -1) request.first = std::min(request.first, first);
  if (last != -1) request.last = std::max(request.last, last);
}

Lifespan MemCtrl::GetMemoryLifespan(Id id) const {
  const auto found = requests_.find(id);
  if (found != requests_.end()) return {found->second.first, found->second.last};
  LogError("[KIPU MemCtrl] GetMemoryLifespan() invalid handle {}", id);
  return {};
}

uint32_t MemCtrl::GetRequestedMemSize(Id id) const {
  const auto found = requests_.find(id);
  if (found != requests_.end()) return found->second.size;
  LogError("[KIPU MemCtrl] GetRequestedMemSize() invalid handle {}", id);
  return 0;
}

Lifespan MemCtrl::GetTensorSpan(Id id) const {
  Lifespan span;
  const qir::Tensor* tensor = network_.GetTensor(id);
  if (!tensor) return span;
  IncludeLayer(span, network_.GetProducer(id));
  for (const qir::InputLink& use : tensor->uses) {
    IncludeLayer(span, network_.GetLayerIndex(use.user));
  }
  return span;
}

Lifespan MemCtrl::GetLayerSpan(int32_t layer) const {
  Lifespan span = {layer, layer};
  for (const Id result : network_.GetLayerOutputs(layer)) {
    const Lifespan resultSpan = GetTensorSpan(result);
    IncludeLayer(span, resultSpan.first);
    IncludeLayer(span, resultSpan.last);
  }
  return span;
}

// Creates a buffer of `size` bytes for a constant that the operation of `layer` makes for itself.
// Returns the address where the operation can write its data, or nullptr on failure.
void* MemCtrl::AddProprietaryConstTensor(int32_t layer, uint32_t size, const std::string& name) {
  std::vector<ProprietaryConst>& constants = constants_[layer];
  const Buffer buffer = CreateConstBuffer(config_, layer, constants.size(), size, name);
  void* address = buffer ? MapCLBuffer(config_, buffer, size) : nullptr;
  if (!address) {
    hasAllConstants_ = false;  // makes FinishProprietaryConsts() return false later
    return nullptr;
  }

  const Id id = qir::TakeTensorId();
  constants.push_back({id, size, name});
  SetMemoryObject(id, MakeMemoryObject(MemoryObject::kDram, size, buffer));
  // The operation can write to the address until FinishProprietaryConsts() unmaps it.
  mappedConstants_.push_back({address, buffer});
  return address;
}

bool MemCtrl::FinishProprietaryConsts() {
  for (const MappedConst& constant : mappedConstants_) {
    hasAllConstants_ &= UnMapCLBuffer(config_, constant.buffer, constant.host);
  }
  mappedConstants_.clear();
  return hasAllConstants_;
}

// Returns the buffer that belongs to a tensor or a memory request, or the part of it that begins
// `offset` bytes behind its start. Logs an error and returns an empty object on failure, for
// example if `id` has no buffer yet.
MemoryObject MemCtrl::GetMemoryObject(Id id, uint32_t offset) {
  const auto found = objects_.find(id);
  if (found == objects_.end()) {
    LogError("[KIPU MemCtrl] GetMemoryObject() invalid handle:{}", id);
    return {};
  }
  const MemoryObject& object = found->second;
  if (offset >= object.size) {
    LogError("[KIPU MemCtrl] GetMemoryObject() invalid offset:{}, memory size:{}", offset,
             object.size);
    return {};
  }
  return offset == 0 ? object : CarveBuffer(object, offset);
}

// Creates a buffer for the part of `object` that begins `offset` bytes behind its start. Logs an
// error and returns an empty object on failure.
MemoryObject MemCtrl::CarveBuffer(const MemoryObject& object, uint32_t offset) {
  // The runtime can't create a part of a part, so create a part of the whole buffer.
  const BufferPosition begin = FindPositionInWholeBuffer(object.buffer, offset);
  const BufferRegion region = {.origin = begin.offset, .size = object.size - offset};
  const uint64_t flags = GetFlagsForPart(object.buffer);
  // The name tells developers where the part comes from.
  const std::string name = fmt::format("{}_s{:x}_r{:x}", QueryMemObjectName(object.buffer), offset,
                                       carvedBuffers_.size());

  Status status = kInvalidOperation;
  const Buffer carved = Own(
      clCreateSubBufferVYK(begin.buffer, flags, kCreateByRegion, &region, &status, name.c_str()));
  if (!carved) {
    LogError("[KIPU MemCtrl] GetMemoryObject() subBuffer error:{}", status);
    return {};
  }
  carvedBuffers_.push_back(carved);
  return MakeMemoryObject(MemoryObject::Level{object.memoryType}, region.size, carved);
}

const char* GetLevelName(uint32_t level) {
  static constexpr const char* kNames[] = {"UNKNOWN", "L1", "L2", "DRAM"};
  return kNames[level < std::size(kNames) ? level : 0];
}

}  // namespace quiren::kipu
