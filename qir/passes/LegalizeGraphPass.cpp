#include "qir/GraphBuilder.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {

// Backends expect that a layer computes each output of the graph. So if an output is just an input
// of the graph or a constant, this pass inserts a layer that copies it.
template <typename Copy>
bool LegalizeGraphPass<Copy>::Run(Graph& graph) {
  for (OutputLayer* output : graph.outputs) {
    Tensor* tensor = output->GetInput(0);
    if (tensor->IsOpResult()) continue;
    GraphBuilder builder = GraphBuilder::Before(graph.GetContext(), *output);
    output->SetInput(0, builder.Create<Copy>(tensor->shape, tensor)->GetOutput());
  }
  return true;
}

template struct LegalizeGraphPass<IdentityLayer>;
template struct LegalizeGraphPass<LoadLayer>;
template struct LegalizeGraphPass<ReshapeLayer>;

}  // namespace quiren::qir
