#include "api/mapping/Mapping.h"

// Operations that run other graphs.

namespace quiren {
namespace {

using namespace qir;

// The graph of the model that an input refers to.
Graph* GetSubgraph(Operation& op, uint32_t i) {
  const auto index = static_cast<uint32_t>(op.Operand(i).subgraphIndex);
  const std::vector<Graph*>& subgraphs = op.mapper.subgraphs;
  Graph* graph = index < subgraphs.size() ? subgraphs[index] : nullptr;
  if (!graph) op.Fail("input {} of an operation that runs models refers to none", i);
  return graph;
}

// The two graphs are those of the inputs from `subgraph` on.
template <typename Layer>
void CreateControlFlow(Operation& op, uint32_t subgraph, llvm::ArrayRef<Tensor*> inputs) {
  Graph* first = GetSubgraph(op, subgraph);
  Graph* second = GetSubgraph(op, subgraph + 1);
  if (auto* layer = op.Create<Layer>(op.OutTypes(), inputs)) {
    layer->subgraphs.first.user = layer->subgraphs.second.user = layer;
    layer->subgraphs.first.Set(first);
    layer->subgraphs.second.Set(second);
  }
}

//   condition, thenModel, elseModel, inputs ...
void MapIf(Operation& op) {
  if (op.Operand(0).lifetime == OperandLifetime::kNoValue) {
    if (op.Refuse(MapResult::kNotTaken)) LogInfo("Cannot read IF condition operand value.");
    return;
  }
  auto inputs = op.In(3, op.NumInputs());
  inputs.insert(inputs.begin(), op.In(0));
  CreateControlFlow<IfLayer>(op, 1, inputs);
}

//   conditionModel, bodyModel, inputs ...
void MapWhile(Operation& op) {
  const auto inputs = op.In(2, op.NumInputs());
  CreateControlFlow<WhileLayer>(op, 0, inputs);
}

constexpr Mapping kMappings[] = {
    {QUIREN_IF, "", "MapIf", InFrom(3), MapIf, InFrom(1), Mapping::kCountsSilently},
    {QUIREN_WHILE, "", "MapWhile", InFrom(3), MapWhile, InFrom(1), Mapping::kCountsSilently},
};

}  // namespace

std::span<const Mapping> GetControlFlowMappings() { return kMappings; }

}  // namespace quiren
