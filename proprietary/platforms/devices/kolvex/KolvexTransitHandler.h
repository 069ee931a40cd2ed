#pragma once

#include "runtime/Transit.h"

namespace quiren::platforms::kolvex {

// Hands tensors from one accelerator behind the kernel driver to another without a copy: the
// reader's buffer becomes the memory where the writer put the tensor.
class KolvexTransitHandler : public TransitHandler {
 public:
  std::optional<TransitActions> MakeTransit(const TransitEnd& source, const TransitEnd& destination,
                                            Runtime& runtime) override;
};

// Returns the address by which an accelerator finds the object, or 0 if its buffer has none. The
// log says so then.
uint64_t GetObjectAddress(MemoryManager& manager, const dla::CompiledResult& result, uint64_t id);

// Makes the reader's buffer use the memory where the writer puts the tensor, unless both have the
// same address already. `writtenId` and `readId` are the tensor's objects in the two results.
// Returns false if the two can't share memory.
bool ShareObject(MemoryManager& writerManager, dla::CompiledResult& writer, uint64_t writtenId,
                 MemoryManager& readerManager, dla::CompiledResult& reader, uint64_t readId);

// Returns whether a tensor that passes from one result to another has dynamic dimensions, which are
// known only when an inference runs.
bool IsTransitDynamic(const dla::CompiledResult& writer, uint64_t writtenId,
                      const dla::CompiledResult& reader, uint64_t readId);

}  // namespace quiren::platforms::kolvex
