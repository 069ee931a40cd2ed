#include "proprietary/platforms/devices/kolvex/KolvexTransitHandler.h"

#include "proprietary/platforms/devices/kolvex/MicroPSupport.h"
#include "qir/serialization/CompiledResult.h"
#include "quiren/proprietary/kolvex/TransitDescriptor.h"
#include "runtime/BufferAllocation.h"
#include "runtime/MemoryManager.h"

namespace quiren::platforms::kolvex {

// Returns the address by which accelerators find a tensor, or 0 if its buffer has no memory yet.
static uint64_t GetDeviceAddress(const TensorRef& tensor) {
  const uint64_t buffer = tensor.manager.GetDeviceAddress(tensor.GetBuffer().handle);
  return buffer == 0 ? 0 : buffer + tensor.GetObject().offsetInBuffer;
}

// A range of memory that the CPU and the accelerators can reach, each by an address of its own.
struct MemoryRange {
  uint8_t* hostAddress;
  uint64_t deviceAddress;
  uint64_t size;
};

// Makes the buffer of a tensor use `memory` in place of its own. Returns false if that fails.
static bool ReplaceMemory(const TensorRef& tensor, const MemoryRange& memory) {
  // The whole buffer gets other memory, so it must not hold any other tensors. An input buffer
  // always holds a single tensor.
  const dla::BufferRecord& buffer = tensor.GetBuffer();
  const bool isAlone = buffer.bufferType == dla::BufferType::kInput;
  const bool beginsBuffer = tensor.GetObject().offsetInBuffer == 0;
  if (!isAlone || !beginsBuffer) return false;

  // HintFrontendBuffer usually makes a buffer use memory of the caller. This descriptor tells it
  // that `memory` belongs to another accelerator's buffer.
  const KolvexTransit transit = {.size = static_cast<uint32_t>(memory.size),
                                 .deviceAddress = memory.deviceAddress};
  const IoBufferDescriptor descriptor = transit.ToDescriptor();
  return tensor.manager.HintFrontendBuffer(buffer.handle, memory.hostAddress, &descriptor,
                                           sizeof(descriptor));
}

// Returns whether both buffers lie in the memory on the chip that all compiled results share.
// Elsewhere on the chip, two results can see different data at the same address.
static bool AreSharedOnChip(const dla::BufferRecord& a, const dla::BufferRecord& b) {
  return a.IsSharedOnChip() && b.IsSharedOnChip();
}

// `written` is a tensor in the compiled result that writes it, and `read` is the same tensor in a
// compiled result that reads it. Makes the reader use the writer's memory for the tensor, so that
// nothing needs to be copied. Returns false if that isn't possible.
bool ShareMemory(const TensorRef& written, const TensorRef& read) {
  const uint64_t address = GetDeviceAddress(written);
  const bool hasMemory = address != 0;
  const bool haveSameAddress = hasMemory && GetDeviceAddress(read) == address;

  const dla::BufferRecord& buffer = written.GetBuffer();
  uint8_t* const hostBuffer = written.manager.GetHostPtr(buffer.handle);
  const bool isOnChip = hostBuffer == nullptr;  // the CPU has no address for such memory
  if (isOnChip) return haveSameAddress && AreSharedOnChip(buffer, read.GetBuffer());
  if (haveSameAddress) return true;

  // Make the reader's buffer begin where the tensor is written.
  const uint64_t offset = written.GetObject().offsetInBuffer;
  return ReplaceMemory(read, {.hostAddress = hostBuffer + offset,
                              .deviceAddress = address,
                              .size = buffer.targetSize - offset});
}

bool IsTransitDynamic(const TensorRef& written, const TensorRef& read) {
  return written.GetObject().objGraphDimensions.IsDynamic() ||
         read.GetObject().objGraphDimensions.IsDynamic();
}

// Returns what the runtime must do in each inference for a tensor with dynamic dimensions: tell the
// compiled result that reads the tensor which dimensions it has.
static TransitActions PassDimensions(const TransitEnd& source, const TransitEnd& destination) {
  const auto passDimensions = [&writer = source.result, &reader = destination.result,
                               written = source.entry.mId, read = destination.entry.mId] {
    reader.SetObjectRuntimeDims(read, writer.GetObjectRuntimeDims(written));
    return true;
  };
  // The runtime calls `beforeFit` before Device::FitDynamicShape, which needs the tensor's
  // dimensions. `afterInputs` would copy the tensor's data, but no copy is needed here.
  return {.afterInputs = nullptr, .beforeFit = passDimensions};
}

static TensorRef GetTensor(const TransitEnd& end) {
  return {end.memoryManager, end.result, end.entry.mId};
}

// Lets a tensor pass from the compiled result that writes it, `source`, to one that reads it,
// without a copy. Returns what the runtime must do for that in each inference, or std::nullopt if
// that isn't possible.
std::optional<TransitActions> KolvexTransitHandler::MakeTransit(const TransitEnd& source,
                                                                const TransitEnd& destination,
                                                                Runtime&) {
  const bool canKolvexRunBoth =
      IsMicroPSupported(source.result) && IsMicroPSupported(destination.result);
  if (!canKolvexRunBoth) return std::nullopt;
  // Allocate both buffers if that hasn't been done. Only then can the buffer of `destination` use
  // the memory of `source` in place of its own.
  for (const TransitEnd& end : {source, destination}) {
    if (!AllocateFrom(end.memoryManager, end.buffer, &end.result)) return std::nullopt;
  }

  const TensorRef written = GetTensor(source), read = GetTensor(destination);
  if (IsTransitDynamic(written, read)) {
    // The buffers can grow in each inference, and then they move. So KolvexDevice shares the memory
    // each time, and the runtime only has to pass on the dimensions.
    return PassDimensions(source, destination);
  }
  if (!ShareMemory(written, read)) return std::nullopt;
  return TransitActions{};  // the runtime has nothing to do
}

}  // namespace quiren::platforms::kolvex
