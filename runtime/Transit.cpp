#include "runtime/Transit.h"

#include <memory>

#include "common/HostMemory.h"
#include "common/Log.h"
#include "qir/serialization/CompiledResult.h"
#include "runtime/BufferAllocation.h"
#include "runtime/Device.h"

namespace quiren {
namespace {

const dla::MemoryObject& GetObject(const TransitEnd& end) {
  return end.result.mMemoryMap.GetObject(end.entry.mId);
}

bool IsDynamic(const TransitEnd& end) { return GetObject(end).objGraphDimensions.IsDynamic(); }

// Moves an object, such as a tensor, from one device to another through a block of host memory. The
// source device copies the object into the block, and the destination device copies it from there.
class HostTransit {
 public:
  HostTransit(const TransitEnd& source, const TransitEnd& destination)
      : source_(source), destination_(destination) {}

  // Allocates the block for an object with a fixed shape, and offers it to both devices in place of
  // their own buffers. Devices that work in host memory then normally use it directly, without
  // copies.
  bool OfferBlockToDevices() {
    if (!Reserve(std::max(source_.buffer.targetSize, destination_.buffer.targetSize))) return false;
    for (const TransitEnd& end : {source_, destination_}) {
      end.memoryManager.HintFrontendBuffer(end.buffer.handle, block_.get(), /*descriptor=*/nullptr,
                                           end.buffer.targetSize);
    }
    return true;
  }

  bool Move() { return Move(source_.buffer.targetSize, destination_.buffer.targetSize); }

  // Moves an object with a dynamic shape. Enlarges the block of host memory first if the object
  // doesn't fit into it.
  bool MoveDynamic() {
    const dla::MemoryObject& object = GetObject(source_);
    const std::optional<uint64_t> denseSize = object.GetRuntimeType().GetByteSize64();
    if (!denseSize) return false;
    // The padded size is larger if the device leaves room between pixels.
    const uint64_t size = std::max(*denseSize, object.GetPaddedSize());
    return Reserve(size) && Move(size, size);
  }

  // Gives the destination's object the dimensions that the source's object has now.
  bool PassOnShape() {
    const qir::Dimensions& dims = source_.result.GetObjectRuntimeDims(source_.entry.mId);
    destination_.result.SetObjectRuntimeDims(destination_.entry.mId, dims);
    return true;
  }

 private:
  static DeviceBufferRef GetBuffer(const TransitEnd& end) {
    return MakeBufferRef(end.memoryManager, end.result, end.entry.mId);
  }

  // Makes sure that the block has at least `size` bytes.
  bool Reserve(uint64_t size) {
    if (size <= size_) return true;
    block_ = MakeHostMemory(size);
    size_ = block_ ? size : 0;
    return block_ != nullptr;
  }

  bool Move(uint64_t sourceSize, uint64_t destinationSize) {
    return source_.memoryManager.InvalidateBuffer(source_.buffer.handle) &&
           source_.device.PostprocessOutput(block_.get(), sourceSize, GetBuffer(source_)) &&
           destination_.device.PreprocessInput(GetBuffer(destination_), block_.get(),
                                               destinationSize) &&
           destination_.memoryManager.SyncBuffer(destination_.buffer.handle);
  }

  const TransitEnd source_;
  const TransitEnd destination_;
  HostMemory block_;
  uint64_t size_ = 0;  // of the block, in bytes
};

// Allocates `end.buffer`, which holds the object at one end of the transit, unless this buffer has
// memory already. Returns false, and logs an error, if the allocation fails or if the host can't
// reach the buffer.
bool AllocateReachableBuffer(const TransitEnd& end) {
  if (!AllocateFrom(end.memoryManager, end.buffer, &end.result)) return false;
  if (end.memoryManager.GetHostPtr(end.buffer.handle)) return true;
  LogError("Object {} lies where only its device can reach it, and another one needs it",
           end.entry.mId);
  return false;
}

}  // namespace

// Returns the functions that bring an object, such as a tensor, from the device that writes it to
// the one that reads it, through a block of the host's memory. The runtime calls them in each
// inference. Returns std::nullopt if there isn't enough memory, or if the host can't reach the
// buffer of one of the devices.
std::optional<TransitActions> DefaultTransitHandler::MakeTransit(const TransitEnd& source,
                                                                 const TransitEnd& destination,
                                                                 Runtime&) {
  if (!AllocateReachableBuffer(source) || !AllocateReachableBuffer(destination)) {
    return std::nullopt;
  }

  const auto transit = std::make_shared<HostTransit>(source, destination);
  TransitActions actions;
  if (IsDynamic(source) || IsDynamic(destination)) {
    // The shape can be another one in each inference. So the runtime first calls `beforeFit`, and
    // the reading device fits its buffer to the shape. Then the runtime calls `afterInputs`.
    actions.beforeFit = [transit] { return transit->PassOnShape(); };
    actions.afterInputs = [transit] { return transit->MoveDynamic(); };
    return actions;
  }

  // The size is known, so allocate the block now, and let the devices use it in place of their
  // buffers. A device that works directly in the block needn't copy the object.
  if (!transit->OfferBlockToDevices()) return std::nullopt;
  actions.afterInputs = [transit] { return transit->Move(); };
  return actions;
}

void TransitRecord::Add(const TransitEnd& source, const TransitEnd& destination,
                        TransitActions actions) {
  actions_.try_emplace({&destination.result, destination.entry.mId}, std::move(actions));
  objects_.insert(source.entry.mId);
  objects_.insert(destination.entry.mId);
}

bool TransitRecord::FetchObject(const dla::CompiledResult& reader, uint64_t objId,
                                bool afterInputs) const {
  const auto found = actions_.find({&reader, objId});
  if (found == actions_.end()) return true;
  const auto& action = afterInputs ? found->second.afterInputs : found->second.beforeFit;
  return !action || action();
}

}  // namespace quiren
