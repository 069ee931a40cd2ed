#include "qir/ShapeDerivation.h"

#include <map>

#include "qir/LayerQueries.h"
#include "qir/derivation/Rules.h"

namespace quiren::qir {
namespace derivation {

// Derives the results of one layer after the other. `known` has the extents of the composite's own
// operands and of all results so far. Other tensors that a layer reads, such as constants, have the
// extents that are stored in them.
Results Derive(const CompositeLayer& layer, Inputs inputs) {
  std::map<const Tensor*, Dimensions> known;
  for (uint32_t i = 0; i < inputs.size(); ++i) known[layer.GetInput(i)] = inputs[i];

  Results results = MakeResults({});
  for (const Layer& part : layer.layers) {
    llvm::SmallVector<Dimensions, 4> operands;
    for (const Tensor* tensor : part.GetInputTensors()) {
      const auto found = known.find(tensor);
      if (found != known.end()) {
        operands.push_back(found->second);
        continue;
      }
      operands.push_back(tensor ? tensor->shape.dims() : Dimensions());
      if (!CheckNotDynamic(layer, "operand shape", operands.back())) return std::nullopt;
    }
    const auto derived = DeriveOutputShapes(part, operands);
    if (!derived) return std::nullopt;
    results->clear();
    for (uint32_t i = 0; i < derived->size(); ++i) {
      known[part.GetOutput(i)] = (*derived)[i];
      results->push_back(ToExtents((*derived)[i]));
    }
  }
  return results;
}

}  // namespace derivation

std::optional<llvm::SmallVector<Dimensions, 4>> DeriveOutputShapes(
    const Layer& layer, llvm::ArrayRef<Dimensions> inputs) {
  if (!HasExpectedLinks(layer) || inputs.size() != layer.GetNumInputs()) {
    LogError("{}: unexpected number of inputs or results.", layer.GetKindName());
    return std::nullopt;
  }
  const derivation::Results results =
      Dispatch(layer, [&](const auto& concrete) { return derivation::Derive(concrete, inputs); });
  if (!results) return std::nullopt;

  llvm::SmallVector<Dimensions, 4> shapes;
  for (const derivation::Extents& extents : *results) {
    Dimensions& dims = shapes.emplace_back();
    for (int64_t extent : extents) {
      if (extent < 0 || extent > kDynamic) {
        LogError("{}: output extent {} is out of range.", layer.GetKindName(), extent);
        return std::nullopt;
      }
      dims.push_back(extent);
    }
  }
  return shapes;
}

std::optional<llvm::SmallVector<Dimensions, 4>> DeriveOutputShapes(const Layer& layer) {
  llvm::SmallVector<Dimensions, 4> inputs;
  for (const Tensor* input : layer.GetInputTensors()) {
    inputs.push_back(input ? input->shape.dims() : Dimensions());
  }
  return DeriveOutputShapes(layer, inputs);
}

}  // namespace quiren::qir
