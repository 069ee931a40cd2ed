#include "common/Log.h"
#include "qir/Graph.h"
#include "qir/LayerQueries.h"
#include "qir/Validation.h"

namespace quiren::qir {
namespace {

// Checks that the layers don't read more inputs than the graph lists, and that the listed inputs
// have usable types and extents.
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

// Checks that the graph lists as many outputs as it has output layers, and that it has an output or
// updates an input.
bool VerifyOutputs(const Graph& graph) {
  const auto outputLayers =
      llvm::count_if(graph, [](const Layer& l) { return l.Is<OutputLayer>(); });
  if (static_cast<size_t>(outputLayers) != graph.outputs.size()) {
    LogError("Invalid number of graph outputs: {} (OutputLayer: {})", graph.outputs.size(),
             outputLayers);
    return false;
  }

  // A graph without outputs is of use only if it updates an input, as the state for the next
  // inference.
  if (graph.outputs.empty() &&
      llvm::none_of(graph, [](const Layer& l) { return l.Is<UpdateInputLayer>(); })) {
    LogError("Graphs without any output are invalid");
    return false;
  }
  return true;
}

}  // namespace

// Returns true if inputs, outputs and all layers of the graph are valid, and logs what is wrong.
// Goes on after an invalid layer, so that the log names all of them, but stops at a result that has
// no usable type or extents.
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
