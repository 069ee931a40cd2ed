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

bool ShareObject(MemoryManager& writerManager, dla::CompiledResult& writer, uint64_t writtenId,
                 MemoryManager& readerManager, dla::CompiledResult& reader, uint64_t readId) {
  const dla::BufferRecord& writtenBuffer = writer.mMemoryMap.GetBufferOfObject(writtenId);
  const dla::BufferRecord& readBuffer = reader.mMemoryMap.GetBufferOfObject(readId);
  const uint64_t address = GetObjectAddress(writerManager, writer, writtenId);
  const bool isSamePlace =
      address != 0 && address == GetObjectAddress(readerManager, reader, readId);
  uint8_t* const host = writerManager.GetHostPtr(writtenBuffer.handle);

  // Memory on the chip has no address on the host. There the same address leads to other contents
  // for each result, except in buffers that all results share.
  if (!host) {
    return isSamePlace && writtenBuffer.IsSharedOnChip() && readBuffer.IsSharedOnChip();
  }
  if (isSamePlace) return true;

  // The whole buffer moves, so it may hold nothing but this tensor.
  if (readBuffer.bufferType != dla::BufferType::kInput ||
      reader.mMemoryMap.GetObject(readId).offsetInBuffer != 0) {
    return false;
  }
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

std::optional<TransitActions> KolvexTransitHandler::MakeTransit(const TransitEnd& source,
                                                                const TransitEnd& destination,
                                                                Runtime&) {
  for (const TransitEnd& end : {source, destination}) {
    if (!IsMicroPSupported(end.result)) return std::nullopt;
  }
  for (const TransitEnd& end : {source, destination}) {
    if (!AllocateFrom(end.memoryManager, end.buffer, &end.result)) return std::nullopt;
  }

  const uint64_t written = source.entry.mId, read = destination.entry.mId;
  if (!IsTransitDynamic(source.result, written, destination.result, read)) {
    if (!ShareObject(source.memoryManager, source.result, written, destination.memoryManager,
                     destination.result, read)) {
      return std::nullopt;
    }
    return TransitActions{};
  }
  // The writer's buffer moves when an inference needs a larger one, so KolvexDevice shares the
  // memory once the shapes are known. Until then only the shape is handed on.
  return TransitActions{nullptr,
                        [&writer = source.result, &reader = destination.result, written, read] {
                          reader.SetObjectRuntimeDims(read, writer.GetObjectRuntimeDims(written));
                          return true;
                        }};
}

}  // namespace quiren::platforms::kolvex
