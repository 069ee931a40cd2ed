#include "qir/Graph.h"
#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

namespace quiren::qir::validation {
namespace {

// The bytes of one tensor are handed on as the other.
bool HoldSameData(const Shape& a, const Shape& b) {
  return IsTypeCompatible(a, b) &&
         (a.IsDynamic() || b.IsDynamic() || a.GetNumElements64() == b.GetNumElements64());
}

// The layer's operands from `first` on enter the graph. Passes don't keep inputs that nothing reads
// in step with them.
bool CheckOperandsEnter(const Layer& layer, uint32_t first, const Graph& graph) {
  for (size_t i = 0; i < graph.inputs.size(); ++i) {
    const Tensor& input = *graph.inputs[i];
    if (!input.uses.empty() && !HoldSameData(In(layer, first + i), input.shape)) {
      return Fail("Input {} doesn't fit its subgraph.", first + i);
    }
  }
  return true;
}

// The graph's first outputs are the layer's results.
bool CheckResultsFit(const Layer& layer, const Graph& graph) {
  for (uint32_t i = 0; i < layer.GetNumOutputs(); ++i) {
    if (!HoldSameData(In(*graph.outputs[i]), Out(layer, i))) {
      return Fail("Output {} doesn't fit its subgraph.", i);
    }
  }
  return true;
}

}  // namespace

// Operand 0 is the condition, the others enter either branch.
bool Check(const IfLayer& layer) {
  if (!CheckHasInputs(layer) || !CheckHasOutputs(layer)) return false;
  for (const GraphLink* link : {&layer.subgraphs.first, &layer.subgraphs.second}) {
    const Graph* branch = link->Get();
    if (!Require(branch && branch->inputs.size() == layer.GetNumInputs() - 1,
                 "Incorrect number of subgraph inputs.") ||
        !Require(branch->outputs.size() == layer.GetNumOutputs(),
                 "Incorrect number of subgraph outputs.") ||
        !CheckOperandsEnter(layer, 1, *branch) || !CheckResultsFit(layer, *branch)) {
      return false;
    }
  }
  return true;
}

// All operands enter the condition and the body; the body's first outputs are the results, or enter
// both again.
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
    if (!HoldSameData(In(layer, i), Out(layer, i))) {
      return Fail("Output {} doesn't fit the input that it replaces.", i);
    }
  }
  const Shape& result = In(*condition->outputs[0]);
  return Require(result.GetNumElements64() == 1,
                 "The size of the cond graph result should be 1.") &&
         Require(result.type == DataType::Boolean,
                 "The data type of the cond graph result should be boolean.") &&
         Require(body && body->inputs.size() == inputs, "Incorrect number of body graph inputs.") &&
         Require(body->outputs.size() >= outputs, "Incorrect number of body graph outputs.") &&
         CheckOperandsEnter(layer, 0, *condition) && CheckOperandsEnter(layer, 0, *body) &&
         CheckResultsFit(layer, *body);
}

}  // namespace quiren::qir::validation
