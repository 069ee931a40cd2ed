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
  const dla::BufferRecord& written = writer.mMemoryMap.GetBufferOfObject(writtenId);
  const dla::BufferRecord& read = reader.mMemoryMap.GetBufferOfObject(readId);
  const uint64_t address = GetObjectAddress(writerManager, writer, writtenId);
  const bool isSamePlace =
      address != 0 && address == GetObjectAddress(readerManager, reader, readId);
  uint8_t* const host = writerManager.GetHostPtr(written.handle);
  // On the chip each result has contents of its own, but for those that all share.
  if (!host) return isSamePlace && written.IsSharedOnChip() && read.IsSharedOnChip();
  if (isSamePlace) return true;
  // Other objects in the buffer would move along.
  if (read.bufferType != dla::BufferType::kInput ||
      reader.mMemoryMap.GetObject(readId).offsetInBuffer != 0) {
    return false;
  }
  const uint64_t offset = writer.mMemoryMap.GetObject(writtenId).offsetInBuffer;
  const IoBufferDescriptor descriptor =
      KolvexTransit{.size = static_cast<uint32_t>(written.targetSize - offset),
                    .deviceAddress = address}
          .ToDescriptor();
  return readerManager.HintFrontendBuffer(read.handle, host + offset, &descriptor,
                                          sizeof(descriptor));
}

bool HasOpenShape(const dla::CompiledResult& writer, uint64_t writtenId,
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
  if (!HasOpenShape(source.result, written, destination.result, read)) {
    if (!ShareObject(source.memoryManager, source.result, written, destination.memoryManager,
                     destination.result, read)) {
      return std::nullopt;
    }
    return TransitActions{};
  }
  // Its buffer may still move, so that comes when the shapes are known.
  return TransitActions{nullptr,
                        [&writer = source.result, &reader = destination.result, written, read] {
                          reader.SetObjectRuntimeDims(read, writer.GetObjectRuntimeDims(written));
                          return true;
                        }};
}

}  // namespace quiren::platforms::kolvex
