#include "qir/Tensor.h"

#include <algorithm>
#include <atomic>

#include "qir/Layers.h"

namespace quiren::qir {
namespace {

// All contexts share this counter, so that the ids are unique in the process.
std::atomic<uint64_t> nextTensorId = 1;

}  // namespace

uint64_t TakeTensorId() { return nextTensorId.fetch_add(1, std::memory_order_relaxed); }

Tensor::Tensor(Kind kind, const Shape& tensorShape)
    : shape(tensorShape), id_(TakeTensorId()), kind_(kind) {}

Layer* Tensor::GetProducer() const {
  return IsOpResult() ? static_cast<const OpResult*>(this)->producer : nullptr;
}

uint32_t Tensor::GetOutputIndex() const {
  // The results of a layer are one array, and this tensor is an element of it.
  return static_cast<const OpResult*>(this) - GetProducer()->GetOutputs().data();
}

bool Tensor::IsGraphOutput() const {
  return std::any_of(uses.begin(), uses.end(),
                     [](const InputLink& use) { return use.user->Is<OutputLayer>(); });
}

void Tensor::ReplaceAllUsesWith(Tensor* replacement) {
  ReplaceUsesIf(replacement, [](const InputLink&) { return true; });
}

void Tensor::ReplaceUsesIf(Tensor* replacement,
                           llvm::function_ref<bool(const InputLink&)> predicate) {
  for (InputLink& use : uses) {
    if (predicate(use)) use.Set(replacement);
  }
}

void Tensor::ReplaceUsesExcept(Tensor* replacement, llvm::ArrayRef<const Layer*> layers) {
  ReplaceUsesIf(replacement,
                [&](const InputLink& use) { return !llvm::is_contained(layers, use.user); });
}

Shape Tensor::GetResolvedType(const std::function<Dimensions(const Dimensions&)>& transform) const {
  if (IsOpResult()) return NormalizeTypeTo4D(shape);
  Shape result = shape;
  if (IsInput() || IsConstant()) result.TransformIfNot4D(transform);
  return result;
}

}  // namespace quiren::qir
