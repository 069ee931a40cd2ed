#pragma once

#include "qir/serialization/CompiledResult.h"
#include "runtime/Transit.h"

namespace quiren::platforms::kolvex {

// Passes tensors between accelerators that Kolvex runs, without copying them: the accelerator that
// reads a tensor uses the memory where the other one wrote it.
class KolvexTransitHandler : public TransitHandler {
 public:
  std::optional<TransitActions> MakeTransit(const TransitEnd& source, const TransitEnd& destination,
                                            Runtime& runtime) override;
};

// Refers to a tensor in the memory of a compiled result. If one compiled result writes a tensor and
// another one reads it, each of the two has its own memory object for the tensor.
struct TensorRef {
  dla::MemoryObject& GetObject() const { return result.mMemoryMap.GetObject(id); }
  dla::BufferRecord& GetBuffer() const { return result.mMemoryMap.GetBufferOfObject(id); }

  MemoryManager& manager;  // of the result's buffers
  dla::CompiledResult& result;
  uint64_t id;  // of the memory object
};

// `written` is a tensor in the compiled result that writes it, and `read` is the same tensor in a
// compiled result that reads it. Makes the reader use the writer's memory for the tensor, so that
// nothing needs to be copied. Returns false if that isn't possible.
bool ShareMemory(const TensorRef& written, const TensorRef& read);

// Returns whether a tensor that one compiled result writes and another one reads has dynamic
// dimensions, that is, ones that are known only in an inference.
bool IsTransitDynamic(const TensorRef& written, const TensorRef& read);

}  // namespace quiren::platforms::kolvex
