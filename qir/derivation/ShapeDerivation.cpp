#include "qir/ShapeDerivation.h"

#include <map>

#include "qir/LayerQueries.h"
#include "qir/derivation/Rules.h"

namespace quiren::qir {
namespace derivation {

// Returns the extents of the results of a composite, which groups other layers: derives those of
// its layers one after the other. The results of the last layer are those of the composite.
ResultExtents DeriveExtents(const CompositeLayer& layer, InputExtents inputs) {
  // The extents that are known so far: those of the composite's operands, and of all results before
  // the current layer.
  std::map<const Tensor*, Dimensions> known;
  for (uint32_t i = 0; i < inputs.size(); ++i) known[layer.GetInput(i)] = inputs[i];

  // The extents of the current layer's results. DeriveOutputShapes returns them as `Dimensions`,
  // but this function must return `Extents`.
  llvm::SmallVector<Extents, 4> results;
  for (const Layer& part : layer.layers) {
    llvm::SmallVector<Dimensions, 4> operands;
    for (const Tensor* tensor : part.GetInputTensors()) {
      const auto found = known.find(tensor);
      if (found != known.end()) {
        operands.push_back(found->second);
        continue;
      }
      // A tensor that isn't in `known`, such as a constant, has the extents that are stored in it.
      operands.push_back(tensor ? tensor->shape.dims() : Dimensions());
      if (!CheckNotDynamic(layer, "operand shape", operands.back())) return std::nullopt;
    }

    // Remember the extents of this layer's results for the layers behind it. Those of the last
    // layer are the answer.
    const auto derived = DeriveOutputShapes(part, operands);
    if (!derived) return std::nullopt;
    results.clear();
    for (uint32_t i = 0; i < derived->size(); ++i) {
      known[part.GetOutput(i)] = (*derived)[i];
      results.push_back(ToExtents((*derived)[i]));
    }
  }
  return results;
}

}  // namespace derivation

// Returns the extents of each result of the layer, given those of its operands in `inputs`. The
// runtime needs them for networks whose inputs have dynamic extents. Some backends compare them
// with the extents that the results have. The rules for each kind of layer are in
// derivation/Rules.h.
std::optional<llvm::SmallVector<Dimensions, 4>> DeriveOutputShapes(
    const Layer& layer, llvm::ArrayRef<Dimensions> inputs) {
  if (!HasExpectedLinks(layer) || inputs.size() != layer.GetNumInputs()) {
    LogError("{}: unexpected number of inputs or results.", layer.GetKindName());
    return std::nullopt;
  }
  const derivation::ResultExtents results = Dispatch(
      layer, [&](const auto& concrete) { return derivation::DeriveExtents(concrete, inputs); });
  if (!results) return std::nullopt;

  // Convert the extents from the 64 bits of `Extents` to the 32 bits of `Dimensions`. The highest
  // number with 32 bits is kDynamic, which stands for a dynamic extent.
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
