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

// Makes a buffer use the memory at `host` in place of its own. `memory` tells where accelerators
// find it, and how large it is.
static bool UseMemory(MemoryManager& manager, uint64_t buffer, uint8_t* host,
                      const KolvexTransit& memory) {
  const IoBufferDescriptor descriptor = memory.ToDescriptor();
  return manager.HintFrontendBuffer(buffer, host, &descriptor, sizeof(descriptor));
}

// Returns whether two compiled results see the same contents in a piece of memory on the chip.
// There they usually see different ones at the same address, unless the whole network shares the
// buffer.
static bool SeeSameContentsOnChip(const dla::BufferRecord& written, const dla::BufferRecord& read) {
  return written.IsSharedOnChip() && read.IsSharedOnChip();
}

// Makes `reader` read a tensor where `writer` writes it, so that nothing needs to be copied.
// Returns false if these compiled results can't use the same memory.
bool ShareObject(MemoryManager& writerManager, dla::CompiledResult& writer, uint64_t writtenId,
                 MemoryManager& readerManager, dla::CompiledResult& reader, uint64_t readId) {
  const dla::BufferRecord& written = writer.mMemoryMap.GetBufferOfObject(writtenId);
  const dla::BufferRecord& read = reader.mMemoryMap.GetBufferOfObject(readId);
  const uint64_t address = GetObjectAddress(writerManager, writer, writtenId);
  const bool isSamePlace =
      address != 0 && address == GetObjectAddress(readerManager, reader, readId);
  uint8_t* const host = writerManager.GetHostPtr(written.handle);
  const bool isOnChip = !host;  // the CPU has no address for such memory
  if (isOnChip) return isSamePlace && SeeSameContentsOnChip(written, read);
  if (isSamePlace) return true;

  // The reader's buffer can move to the tensor only if it holds nothing else.
  const bool holdsOnlyTensor = read.bufferType == dla::BufferType::kInput &&
                               reader.mMemoryMap.GetObject(readId).offsetInBuffer == 0;
  if (!holdsOnlyTensor) return false;
  const uint64_t offset = writer.mMemoryMap.GetObject(writtenId).offsetInBuffer;
  const auto size = static_cast<uint32_t>(written.targetSize - offset);
  return UseMemory(readerManager, read.handle, host + offset,
                   {.size = size, .deviceAddress = address});
}

bool IsTransitDynamic(const dla::CompiledResult& writer, uint64_t writtenId,
                      const dla::CompiledResult& reader, uint64_t readId) {
  return writer.mMemoryMap.GetObject(writtenId).objGraphDimensions.IsDynamic() ||
         reader.mMemoryMap.GetObject(readId).objGraphDimensions.IsDynamic();
}

// Returns the function that tells the reader of a tensor its dimensions in each inference. Only
// then does KolvexDevice let the reader use the writer's buffer, which can still move before.
static TransitActions PassDimensions(const TransitEnd& source, const TransitEnd& destination) {
  const auto passDimensions = [&writer = source.result, &reader = destination.result,
                               written = source.entry.mId, read = destination.entry.mId] {
    reader.SetObjectRuntimeDims(read, writer.GetObjectRuntimeDims(written));
    return true;
  };
  // The runtime calls `beforeFit` before it adapts the reader to its dimensions. `afterInputs`
  // would copy the tensor's data.
  return {.afterInputs = nullptr, .beforeFit = passDimensions};
}

// Lets a tensor pass from one compiled result to another without a copy, if Kolvex runs both.
// Returns what is left to do in each inference, or std::nullopt if the tensor has to be copied.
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
  if (IsTransitDynamic(source.result, written, destination.result, read)) {
    return PassDimensions(source, destination);
  }
  const bool isShared = ShareObject(source.memoryManager, source.result, written,
                                    destination.memoryManager, destination.result, read);
  return isShared ? std::optional(TransitActions{}) : std::nullopt;
}

}  // namespace quiren::platforms::kolvex
