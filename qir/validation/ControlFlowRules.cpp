#include "qir/Graph.h"
#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

namespace quiren::qir::validation {
namespace {

// Returns true if a tensor with the shape `a` can take the place of one with the shape `b`: the
// types must be compatible, and the numbers of elements must be equal if both are known.
bool HoldSameData(const Shape& a, const Shape& b) {
  return IsTypeCompatible(a, b) &&
         (a.IsDynamic() || b.IsDynamic() || a.GetNumElements64() == b.GetNumElements64());
}

// Checks that the operands of an If or While layer, from `first` on, fit the inputs of a graph that
// the layer runs.
bool CheckOperandsFit(const Layer& layer, uint32_t first, const Graph& graph) {
  for (size_t i = 0; i < graph.inputs.size(); ++i) {
    const Tensor& input = *graph.inputs[i];
    // An input that no layer reads isn't checked, since passes that change the operand don't change
    // it.
    if (!input.uses.empty() && !HoldSameData(InputShape(layer, first + i), input.shape)) {
      return Fail("Input {} doesn't fit its subgraph.", first + i);
    }
  }
  return true;
}

// Checks that the results of an If or While layer fit the first outputs of a graph that the layer
// runs.
bool CheckResultsFit(const Layer& layer, const Graph& graph) {
  for (uint32_t i = 0; i < layer.GetNumOutputs(); ++i) {
    if (!HoldSameData(InputShape(*graph.outputs[i]), OutputShape(layer, i))) {
      return Fail("Output {} doesn't fit its subgraph.", i);
    }
  }
  return true;
}

}  // namespace

// Checks a layer that runs one of two graphs, its branches. Operand 0 is the condition that decides
// which one. The other operands are the inputs of both branches.
bool Check(const IfLayer& layer) {
  if (!CheckHasInputs(layer) || !CheckHasOutputs(layer)) return false;
  for (const GraphLink* link : {&layer.subgraphs.first, &layer.subgraphs.second}) {
    const Graph* branch = link->Get();
    if (!Require(branch && branch->inputs.size() == layer.GetNumInputs() - 1,
                 "Incorrect number of subgraph inputs.") ||
        !Require(branch->outputs.size() == layer.GetNumOutputs(),
                 "Incorrect number of subgraph outputs.") ||
        !CheckOperandsFit(layer, /*first=*/1, *branch) || !CheckResultsFit(layer, *branch)) {
      return false;
    }
  }
  return true;
}

// Checks a layer that runs the graph `body` as long as the graph `condition` returns true. Both
// read the layer's operands. After each round, the outputs of `body` replace the first operands for
// the next round. After the last round, they are the layer's results.
bool Check(const WhileLayer& layer) {
  const uint32_t inputs = layer.GetNumInputs(), outputs = layer.GetNumOutputs();
  const Graph *condition = layer.subgraphs.first.Get(), *body = layer.subgraphs.second.Get();
  if (!CheckHasInputs(layer) || !CheckHasOutputs(layer) ||
      !Require(outputs <= inputs,
               "The number of outputs should be less than or equal to the number of inputs.") ||
      !Require(condition && condition->inputs.size() == inputs,
               "Incorrect number of cond graph inputs.") ||
      !Require(condition->outputs.size() == 1, "Incorrect number of cond graph outputs.")) {
    return false;
  }

  // Each result takes the place of the operand with the same position in the next round.
  for (uint32_t i = 0; i < outputs; ++i) {
    if (!HoldSameData(InputShape(layer, i), OutputShape(layer, i))) {
      return Fail("Output {} doesn't fit the input that it replaces.", i);
    }
  }

  const Shape& answer = InputShape(*condition->outputs[0]);
  if (!Require(answer.GetNumElements64() == 1, "The size of the cond graph result should be 1.") ||
      !Require(answer.type == DataType::Boolean,
               "The data type of the cond graph result should be boolean.")) {
    return false;
  }

  return Require(body && body->inputs.size() == inputs, "Incorrect number of body graph inputs.") &&
         Require(body->outputs.size() >= outputs, "Incorrect number of body graph outputs.") &&
         CheckOperandsFit(layer, /*first=*/0, *condition) &&
         CheckOperandsFit(layer, /*first=*/0, *body) && CheckResultsFit(layer, *body);
}

}  // namespace quiren::qir::validation
