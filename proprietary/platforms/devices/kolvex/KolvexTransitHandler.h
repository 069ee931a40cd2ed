#pragma once

#include "runtime/Transit.h"

namespace quiren::platforms::kolvex {

// Between accelerators behind the kernel driver objects stay where they are: the reader's buffer
// becomes the writer's memory.
class KolvexTransitHandler : public TransitHandler {
 public:
  std::optional<TransitActions> MakeTransit(const TransitEnd& source, const TransitEnd& destination,
                                            Runtime& runtime) override;
};

// Where a device finds the object. 0, and a line in the log, when its buffer has no such address.
uint64_t GetObjectAddress(MemoryManager& manager, const dla::CompiledResult& result, uint64_t id);

// Lets the reader's buffer be the writer's memory, unless both objects are in one place already.
// False when that can't be.
bool ShareObject(MemoryManager& writerManager, dla::CompiledResult& writer, uint64_t writtenId,
                 MemoryManager& readerManager, dla::CompiledResult& reader, uint64_t readId);

// Whether the shape of what passes between two results is known only when they run.
bool HasOpenShape(const dla::CompiledResult& writer, uint64_t writtenId,
                  const dla::CompiledResult& reader, uint64_t readId);

}  // namespace quiren::platforms::kolvex
