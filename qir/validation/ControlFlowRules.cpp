#include "qir/Graph.h"
#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

namespace quiren::qir::validation {

// Operand 0 is the condition, the others enter either branch.
bool Check(const IfLayer& layer) {
  if (!CheckHasInputs(layer) || !CheckHasOutputs(layer)) return false;
  for (const GraphLink* link : {&layer.subgraphs.first, &layer.subgraphs.second}) {
    const Graph* branch = link->Get();
    if (!Require(branch && branch->inputs.size() == layer.GetNumInputs() - 1,
                 "Incorrect number of subgraph inputs.") ||
        !Require(branch->outputs.size() == layer.GetNumOutputs(),
                 "Incorrect number of subgraph outputs.")) {
      return false;
    }
  }
  return true;
}

// All operands enter the condition and the body; the body's first outputs are the results.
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
  const Shape& result = In(*condition->outputs[0]);
  return Require(result.GetNumElements64() == 1,
                 "The size of the cond graph result should be 1.") &&
         Require(result.type == DataType::Boolean,
                 "The data type of the cond graph result should be boolean.") &&
         Require(body && body->inputs.size() == inputs, "Incorrect number of body graph inputs.") &&
         Require(body->outputs.size() >= outputs, "Incorrect number of body graph outputs.");
}

}  // namespace quiren::qir::validation
