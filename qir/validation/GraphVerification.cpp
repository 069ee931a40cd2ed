#include <llvm/ADT/SmallPtrSet.h>

#include "common/Log.h"
#include "qir/Graph.h"
#include "qir/LayerQueries.h"
#include "qir/Validation.h"

namespace quiren::qir {
namespace {

void CollectUsedInputs(const LayerList& layers, llvm::SmallPtrSetImpl<const Tensor*>& used) {
  for (const Layer& layer : layers) {
    if (const auto* composite = layer.As<CompositeLayer>()) {
      CollectUsedInputs(composite->layers, used);
      continue;
    }
    for (const InputLink& input : layer.GetInputs()) {
      if (input.Get() && input.Get()->IsInput()) used.insert(input.Get());
    }
  }
}

bool VerifyInputs(const Graph& graph) {
  llvm::SmallPtrSet<const Tensor*, 8> used;
  CollectUsedInputs(graph, used);
  if (used.size() > graph.inputs.size()) {
    LogError("Invalid number of graph inputs: {} (Used: {})", graph.inputs.size(), used.size());
    return false;
  }
  for (const Input* input : graph.inputs) {
    if (CheckTensorShape(*input)) continue;
    LogWarning("Invalid input tensor");
    return false;
  }
  return true;
}

bool VerifyOutputs(const Graph& graph) {
  const auto marked = llvm::count_if(graph, [](const Layer& l) { return l.Is<OutputLayer>(); });
  if (static_cast<size_t>(marked) != graph.outputs.size()) {
    LogError("Invalid number of graph outputs: {} (OutputLayer: {})", graph.outputs.size(), marked);
    return false;
  }
  // A graph that only writes back its inputs does something, too.
  if (graph.outputs.empty() &&
      llvm::none_of(graph, [](const Layer& l) { return l.Is<UpdateInputLayer>(); })) {
    LogError("Graphs without any output are invalid");
    return false;
  }
  return true;
}

}  // namespace

bool Graph::Verify() const {
  const bool inputsValid = VerifyInputs(*this);
  const bool outputsValid = VerifyOutputs(*this);
  bool layersValid = true;
  for (const Layer& layer : *this) {
    layersValid &= ValidateLayer(layer);
    for (const OpResult& result : layer.GetOutputs()) {
      if (CheckTensorShape(result)) continue;
      LogWarning("Invalid op result");
      return false;
    }
  }
  return inputsValid && outputsValid && layersValid;
}

}  // namespace quiren::qir
