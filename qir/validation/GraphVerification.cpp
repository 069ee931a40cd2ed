#include "common/Log.h"
#include "qir/Graph.h"
#include "qir/LayerQueries.h"
#include "qir/Validation.h"

namespace quiren::qir {
namespace {

bool VerifyInputs(const Graph& graph) {
  const size_t usedInputs = llvm::count_if(CollectNonResultInputs(graph),
                                           [](const Tensor* tensor) { return tensor->IsInput(); });
  if (usedInputs > graph.inputs.size()) {
    LogError("Invalid number of graph inputs: {} (Used: {})", graph.inputs.size(), usedInputs);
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
  const auto outputLayers =
      llvm::count_if(graph, [](const Layer& l) { return l.Is<OutputLayer>(); });
  if (static_cast<size_t>(outputLayers) != graph.outputs.size()) {
    LogError("Invalid number of graph outputs: {} (OutputLayer: {})", graph.outputs.size(),
             outputLayers);
    return false;
  }
  // A graph without outputs is of use only if it updates inputs.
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
