#include "qir/Graph.h"
#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

namespace quiren::qir::validation {
namespace {

// Returns true if the data of one tensor can be used as the other: the types must be compatible,
// and the numbers of elements equal as far as they are known.
bool HoldSameData(const Shape& a, const Shape& b) {
  return IsTypeCompatible(a, b) &&
         (a.IsDynamic() || b.IsDynamic() || a.GetNumElements64() == b.GetNumElements64());
}

// Checks that the layer's operands from `first` on fit the inputs of a graph that it runs.
bool CheckOperandsFit(const Layer& layer, uint32_t first, const Graph& graph) {
  for (size_t i = 0; i < graph.inputs.size(); ++i) {
    const Tensor& input = *graph.inputs[i];
    // Passes that change an operand don't change an input that nothing reads.
    if (!input.uses.empty() && !HoldSameData(InputShape(layer, first + i), input.shape)) {
      return Fail("Input {} doesn't fit its subgraph.", first + i);
    }
  }
  return true;
}

// Checks that the layer's results fit the first outputs of a graph that it runs.
bool CheckResultsFit(const Layer& layer, const Graph& graph) {
  for (uint32_t i = 0; i < layer.GetNumOutputs(); ++i) {
    if (!HoldSameData(InputShape(*graph.outputs[i]), OutputShape(layer, i))) {
      return Fail("Output {} doesn't fit its subgraph.", i);
    }
  }
  return true;
}

}  // namespace

// Operand 0 is the condition. The other operands are the inputs of the branch that runs.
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

// The layer runs `body` as long as `condition` returns true. Both have the layer's operands as
// inputs. The outputs of `body` replace the first of these inputs for the next round. In the end
// the first of them are the layer's results.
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
  for (uint32_t i = 0; i < outputs; ++i) {
    if (!HoldSameData(InputShape(layer, i), OutputShape(layer, i))) {
      return Fail("Output {} doesn't fit the input that it replaces.", i);
    }
  }
  const Shape& result = InputShape(*condition->outputs[0]);
  return Require(result.GetNumElements64() == 1,
                 "The size of the cond graph result should be 1.") &&
         Require(result.type == DataType::Boolean,
                 "The data type of the cond graph result should be boolean.") &&
         Require(body && body->inputs.size() == inputs, "Incorrect number of body graph inputs.") &&
         Require(body->outputs.size() >= outputs, "Incorrect number of body graph outputs.") &&
         CheckOperandsFit(layer, /*first=*/0, *condition) &&
         CheckOperandsFit(layer, /*first=*/0, *body) && CheckResultsFit(layer, *body);
}

}  // namespace quiren::qir::validation
