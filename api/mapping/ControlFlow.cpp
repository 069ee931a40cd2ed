#include "api/mapping/Mapping.h"

// MapIf and MapWhile convert a model's operations If and While into layers that run other graphs.
// Each of these two functions begins with an enum, which names the inputs of its operation.

namespace quiren {
namespace {

using namespace qir;

// Returns the graph of the model that input `i` refers to, such as the body of a loop. Refuses the
// operation, and returns nullptr, if the input isn't a model.
Graph* GetSubgraph(Operation& op, uint32_t i) {
  const auto index = static_cast<uint32_t>(op.InputRecord(i).subgraphIndex);
  const std::vector<Graph*>& subgraphs = op.mapper.subgraphs;
  Graph* graph = index < subgraphs.size() ? subgraphs[index] : nullptr;
  if (!graph) op.MarkInvalid("input {} of an operation that runs models refers to none", i);
  return graph;
}

// Creates an IfLayer or a WhileLayer, which runs two graphs. The operation's inputs `firstModel`
// and `firstModel + 1` are the models that these graphs were made from.
template <typename Layer>
void CreateControlFlow(Operation& op, uint32_t firstModel, llvm::ArrayRef<Tensor*> inputs) {
  Graph* first = GetSubgraph(op, firstModel);
  Graph* second = GetSubgraph(op, firstModel + 1);
  if (auto* layer = op.Create<Layer>(op.ResultShapes(), inputs)) {
    layer->subgraphs.first.user = layer->subgraphs.second.user = layer;
    layer->subgraphs.first.Set(first);
    layer->subgraphs.second.Set(second);
  }
}

// Creates a layer that runs one of two models, depending on a condition. The layer reads the
// condition, and then the inputs of the models.
void MapIf(Operation& op) {
  enum { kCondition, kThenModel, kElseModel, kFirstInput };
  if (op.InputRecord(kCondition).lifetime == OperandLifetime::kNoValue) {
    if (op.Refuse(MapResult::kNotTaken)) LogInfo("Cannot read IF condition operand value.");
    return;
  }
  auto inputs = op.Inputs(kFirstInput, op.NumInputs());
  inputs.insert(inputs.begin(), op.Input(kCondition));
  CreateControlFlow<IfLayer>(op, kThenModel, inputs);
}

// Creates a layer that runs one model, the body, again and again, as long as another one computes
// that the condition holds.
void MapWhile(Operation& op) {
  enum { kConditionModel, kBodyModel, kFirstInput };
  const auto inputs = op.Inputs(kFirstInput, op.NumInputs());
  CreateControlFlow<WhileLayer>(op, kConditionModel, inputs);
}

constexpr Mapping kMappings[] = {
    {QUIREN_IF, "", "MapIf", InputsFrom(3), MapIf, InputsFrom(1), Mapping::kCountsSilently},
    {QUIREN_WHILE, "", "MapWhile", InputsFrom(3), MapWhile, InputsFrom(1),
     Mapping::kCountsSilently},
};

}  // namespace

std::span<const Mapping> GetControlFlowMappings() { return kMappings; }

}  // namespace quiren
