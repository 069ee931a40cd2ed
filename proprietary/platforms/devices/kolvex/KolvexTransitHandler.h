#pragma once

#include "runtime/Transit.h"

namespace quiren::platforms::kolvex {

// Passes tensors between accelerators that Kolvex runs, without copying them: the accelerator that
// reads a tensor uses the memory where the other one wrote it.
class KolvexTransitHandler : public TransitHandler {
 public:
  std::optional<TransitActions> MakeTransit(const TransitEnd& source, const TransitEnd& destination,
                                            Runtime& runtime) override;
};

// Returns the address by which an accelerator finds the memory object `id` of `result`, or 0 if the
// object's buffer has no memory yet.
uint64_t GetObjectAddress(MemoryManager& manager, const dla::CompiledResult& result, uint64_t id);

// Makes `reader` use the memory where `writer` writes a tensor, unless it already does. The tensor
// is the memory object `writtenId` of `writer`, and `readId` of `reader`. Returns false if the two
// can't use the same memory.
bool ShareObject(MemoryManager& writerManager, dla::CompiledResult& writer, uint64_t writtenId,
                 MemoryManager& readerManager, dla::CompiledResult& reader, uint64_t readId);

// Returns whether a tensor that passes from one result to another has dynamic dimensions, that is,
// ones that are known only in an inference.
bool IsTransitDynamic(const dla::CompiledResult& writer, uint64_t writtenId,
                      const dla::CompiledResult& reader, uint64_t readId);

}  // namespace quiren::platforms::kolvex
