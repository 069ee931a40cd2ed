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
static bool MoveBuffer(const TensorRef& tensor, const MemoryRange& memory) {
  // The buffer can only move if it holds nothing but the tensor. Buffers of type kInput always
  // hold a single tensor.
  const dla::BufferRecord& buffer = tensor.GetBuffer();
  const bool holdsOnlyTensor =
      buffer.bufferType == dla::BufferType::kInput && tensor.GetObject().offsetInBuffer == 0;
  if (!holdsOnlyTensor) return false;

  const KolvexTransit transit = {.size = static_cast<uint32_t>(memory.size),
                                 .deviceAddress = memory.deviceAddress};
  const IoBufferDescriptor descriptor = transit.ToDescriptor();
  return tensor.manager.HintFrontendBuffer(buffer.handle, memory.hostAddress, &descriptor,
                                           sizeof(descriptor));
}

// Makes the compiled result that reads a tensor use the memory where another one writes it, so that
// nothing needs to be copied. `written` and `read` are the tensor in these two results. Returns
// false if they can't use the same memory.
bool ShareMemory(const TensorRef& written, const TensorRef& read) {
  const uint64_t address = GetDeviceAddress(written);
  // Two tensors without memory both have address 0, which doesn't count as the same.
  const bool haveSameAddress = address != 0 && address == GetDeviceAddress(read);
  const dla::BufferRecord& buffer = written.GetBuffer();
  uint8_t* const hostBuffer = written.manager.GetHostPtr(buffer.handle);

  const bool isOnChip = hostBuffer == nullptr;  // the CPU has no address for such memory
  if (isOnChip) {
    // On the chip, results can only exchange data in a buffer that the whole network shares.
    const bool areBuffersShared = buffer.IsSharedOnChip() && read.GetBuffer().IsSharedOnChip();
    return areBuffersShared && haveSameAddress;  // such a buffer can't move to another address
  }

  if (haveSameAddress) return true;
  const uint64_t offset = written.GetObject().offsetInBuffer;
  return MoveBuffer(read, {.hostAddress = hostBuffer + offset,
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
  // The runtime calls `beforeFit` before it adapts the reading result to the tensor's dimensions.
  // `afterInputs` would be for copying the tensor's data, but nothing is copied here.
  return {.afterInputs = nullptr, .beforeFit = passDimensions};
}

static TensorRef GetTensor(const TransitEnd& end) {
  return {end.memoryManager, end.result, end.entry.mId};
}

// Lets a tensor pass from the compiled result that writes it, `source`, to one that reads it,
// without a copy. Returns what the runtime must do for that in each inference, or std::nullopt if
// the tensor has to be copied.
std::optional<TransitActions> KolvexTransitHandler::MakeTransit(const TransitEnd& source,
                                                                const TransitEnd& destination,
                                                                Runtime&) {
  const bool canKolvexRunBoth =
      IsMicroPSupported(source.result) && IsMicroPSupported(destination.result);
  if (!canKolvexRunBoth) return std::nullopt;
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
