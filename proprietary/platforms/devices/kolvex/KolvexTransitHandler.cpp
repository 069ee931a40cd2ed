#include "proprietary/platforms/devices/kolvex/KolvexTransitHandler.h"

#include "proprietary/platforms/devices/kolvex/MicroPSupport.h"
#include "qir/serialization/CompiledResult.h"
#include "quiren/proprietary/kolvex/TransitDescriptor.h"
#include "runtime/BufferAllocation.h"
#include "runtime/MemoryManager.h"

namespace quiren::platforms::kolvex {

uint64_t GetObjectAddress(MemoryManager& manager, const dla::CompiledResult& result, uint64_t id) {
  const uint64_t buffer = manager.GetDeviceAddress(result.mMemoryMap.GetBufferOfObject(id).handle);
  return buffer == 0 ? 0 : buffer + result.mMemoryMap.GetObject(id).offsetInBuffer;
}

// Makes `reader` read a tensor where `writer` writes it, so that nothing needs to be copied. Both
// are compiled results, and know the tensor as `readId` and `writtenId`. Returns false if they
// can't use the same memory.
bool ShareObject(MemoryManager& writerManager, dla::CompiledResult& writer, uint64_t writtenId,
                 MemoryManager& readerManager, dla::CompiledResult& reader, uint64_t readId) {
  const dla::BufferRecord& writtenBuffer = writer.mMemoryMap.GetBufferOfObject(writtenId);
  const dla::BufferRecord& readBuffer = reader.mMemoryMap.GetBufferOfObject(readId);
  const uint64_t address = GetObjectAddress(writerManager, writer, writtenId);
  const bool isSamePlace =
      address != 0 && address == GetObjectAddress(readerManager, reader, readId);
  uint8_t* const host = writerManager.GetHostPtr(writtenBuffer.handle);

  // The CPU has no address for the tensor, so it lies in L1, the memory on the chip. At the same
  // address in L1, each result usually sees contents of its own. Only buffers that are shared on
  // the chip have the same contents for all results.
  if (!host) {
    return isSamePlace && writtenBuffer.IsSharedOnChip() && readBuffer.IsSharedOnChip();
  }
  // In ordinary memory, the same address means the same data.
  if (isSamePlace) return true;

  // Otherwise the reader's buffer has to move to the tensor. That is only possible if the buffer
  // holds nothing else. That is so for an input that begins where its buffer begins.
  const bool holdsOnlyTensor = readBuffer.bufferType == dla::BufferType::kInput &&
                               reader.mMemoryMap.GetObject(readId).offsetInBuffer == 0;
  if (!holdsOnlyTensor) return false;

  // HintFrontendBuffer makes the reader's buffer use the writer's memory. `descriptor` tells at
  // which address accelerators find this memory, and how many bytes there are from the tensor on.
  const uint64_t offset = writer.mMemoryMap.GetObject(writtenId).offsetInBuffer;
  const IoBufferDescriptor descriptor =
      KolvexTransit{.size = static_cast<uint32_t>(writtenBuffer.targetSize - offset),
                    .deviceAddress = address}
          .ToDescriptor();
  return readerManager.HintFrontendBuffer(readBuffer.handle, host + offset, &descriptor,
                                          sizeof(descriptor));
}

bool IsTransitDynamic(const dla::CompiledResult& writer, uint64_t writtenId,
                      const dla::CompiledResult& reader, uint64_t readId) {
  return writer.mMemoryMap.GetObject(writtenId).objGraphDimensions.IsDynamic() ||
         reader.mMemoryMap.GetObject(readId).objGraphDimensions.IsDynamic();
}

// Lets a tensor pass from one compiled result to another without a copy, if Kolvex, the driver
// system for accelerators, runs both. Returns what is left to do in each inference, or std::nullopt
// if the tensor has to be copied.
std::optional<TransitActions> KolvexTransitHandler::MakeTransit(const TransitEnd& source,
                                                                const TransitEnd& destination,
                                                                Runtime&) {
  // Kolvex must be able to run both results.
  for (const TransitEnd& end : {source, destination}) {
    if (!IsMicroPSupported(end.result)) return std::nullopt;
  }
  // Both buffers must have their memory before one can use that of the other.
  for (const TransitEnd& end : {source, destination}) {
    if (!AllocateFrom(end.memoryManager, end.buffer, &end.result)) return std::nullopt;
  }

  // If the tensor's dimensions are known, connect both ends now. Then nothing is left to do later.
  const uint64_t written = source.entry.mId, read = destination.entry.mId;
  if (!IsTransitDynamic(source.result, written, destination.result, read)) {
    if (!ShareObject(source.memoryManager, source.result, written, destination.memoryManager,
                     destination.result, read)) {
      return std::nullopt;
    }
    return TransitActions{};
  }

  // The writer's buffer moves when an inference needs a larger one. So KolvexDevice makes the
  // reader use this buffer in each inference, once all dimensions are known. Here, only the
  // dimensions are passed on.
  const auto passDimensions = [&writer = source.result, &reader = destination.result, written,
                               read] {
    reader.SetObjectRuntimeDims(read, writer.GetObjectRuntimeDims(written));
    return true;
  };
  return TransitActions{.afterInputs = nullptr, .beforeFit = passDimensions};
}

}  // namespace quiren::platforms::kolvex
