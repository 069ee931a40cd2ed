#include "qir/Graph.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

// Returns true if the extents of any input or result are known only when the network runs.
bool HasDynamicShape(const Graph& graph) {
  const auto isDynamic = [](const Tensor* tensor) { return tensor->shape.IsDynamic(); };
  const auto hasDynamicOutput = [](const Layer& layer) { return layer.HasDynamicOutput(); };
  return llvm::any_of(graph.inputs, isDynamic) || llvm::any_of(graph, hasDynamicOutput);
}

}  // namespace

// Remembers what later passes need to know about the network as the caller described it, such as
// the types of its inputs and outputs. Other passes change these.
bool ModuleInfoPass::Run(Module& module) {
  const Graph* graph = module.GetMainGraph();
  if (!graph) return true;
  const auto rememberType = [this](const Tensor* tensor) {
    hasFloat16IO |= tensor->shape.type == DataType::Float16;
    hasFloat32IO |= tensor->shape.type == DataType::Float32;
  };
  for (const Input* input : graph->inputs) rememberType(input);
  for (const OutputLayer* output : graph->outputs) rememberType(output->GetInput(0));
  hasMultipleGraphs = module.graphs.size() > 1;
  hasDynamicShape = HasDynamicShape(*graph);
  return true;
}

}  // namespace quiren::qir
