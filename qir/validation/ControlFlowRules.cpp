#include "qir/Graph.h"
#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

namespace quiren::qir::validation {
namespace {

// Returns true if a tensor with the shape `a` can take the place of one with the shape `b`: the
// types must be compatible, and the numbers of elements must be equal if both are known. Quantised
// tensors must also have the same scale and zero point, since nothing converts their elements.
bool HoldSameData(const Shape& a, const Shape& b) {
  return IsTypeCompatible(a, b) && (!a.IsQuantized() || a.quant == b.quant) &&
         (a.IsDynamic() || b.IsDynamic() || a.GetNumElements64() == b.GetNumElements64());
}

// Checks that the operands of an If or While layer, from `first` on, fit the inputs of a graph that
// the layer runs.
bool CheckOperandsFit(const Layer& layer, uint32_t first, const Graph& graph) {
  for (size_t i = 0; i < graph.inputs.size(); ++i) {
    const Tensor& input = *graph.inputs[i];
    // Don't check an input that no layer of the graph reads. A pass that changes the type of the
    // operand may leave such an input as it is.
    if (!input.uses.empty() && !HoldSameData(InputShape(layer, first + i), input.shape)) {
      return Fail("Input {} doesn't fit its subgraph.", first + i);
    }
  }
  return true;
}

// Returns the shape of an output of the graph, which is the tensor that the OutputLayer reads.
const Shape& GraphOutputShape(const Graph& graph, uint32_t i) {
  return InputShape(*graph.outputs[i]);
}

// Returns true if `result`, of an If or While layer, can hold the data of a tensor with this shape.
// If nothing reads the result, its scale and zero point don't matter.
bool CanHold(const OpResult& result, const Shape& data) {
  Shape shape = result.shape;
  if (result.uses.empty()) shape.quant = data.quant;
  return HoldSameData(data, shape);
}

// Checks that the results of an If or While layer fit the first outputs of a graph that the layer
// runs.
bool CheckResultsFit(const Layer& layer, const Graph& graph) {
  for (uint32_t i = 0; i < layer.GetNumOutputs(); ++i) {
    if (!CanHold(*layer.GetOutput(i), GraphOutputShape(graph, i))) {
      return Fail("Output {} doesn't fit its subgraph.", i);
    }
  }
  return true;
}

// Checks a graph that an IfLayer runs. Its inputs are the operands of the layer, except operand 0,
// which is the condition.
bool CheckBranch(const IfLayer& layer, const Graph* branch) {
  return Require(branch && branch->inputs.size() == layer.GetNumInputs() - 1,
                 "Incorrect number of subgraph inputs.") &&
         Require(branch->outputs.size() == layer.GetNumOutputs(),
                 "Incorrect number of subgraph outputs.") &&
         CheckOperandsFit(layer, /*first=*/1, *branch) && CheckResultsFit(layer, *branch);
}

// Checks that each result of a WhileLayer fits the operand with the same position. If the body
// never runs, the layer returns this operand.
bool CheckResultsFitOperands(const WhileLayer& layer) {
  for (uint32_t i = 0; i < layer.GetNumOutputs(); ++i) {
    if (!CanHold(*layer.GetOutput(i), InputShape(layer, i))) {
      return Fail("Output {} doesn't fit the input that it replaces.", i);
    }
  }
  return true;
}

// Returns true if a tensor with the shape `data` fits into the memory of one with the shape
// `place`, as far as their sizes are known.
bool FitsInto(const Shape& place, const Shape& data) {
  return place.IsDynamic() || data.IsDynamic() || data.GetByteSize64() <= place.GetByteSize64();
}

// Checks that the body of a WhileLayer can run again on its own outputs. In the next round, these
// replace the first operands, even if the layer doesn't return them. An operand that neither the
// condition nor the body reads only needs enough memory for the output.
bool CheckNextRound(const WhileLayer& layer, const Graph& condition, const Graph& body) {
  if (!Require(body.outputs.size() <= layer.GetNumInputs(),
               "The body graph should not have more outputs than inputs.")) {
    return false;
  }
  for (uint32_t i = 0; i < body.outputs.size(); ++i) {
    const Shape &operand = InputShape(layer, i), &output = GraphOutputShape(body, i);
    const bool isRead = !condition.inputs[i]->uses.empty() || !body.inputs[i]->uses.empty();
    const bool fits = isRead ? HoldSameData(operand, output) : FitsInto(operand, output);
    if (!fits) {
      return Fail("Output {} of the body graph doesn't fit the input that it replaces.", i);
    }
  }
  return true;
}

}  // namespace

// Checks a layer that runs one of two graphs, its branches. Operand 0 is the condition that decides
// which one. It is normally a Boolean, but can also be a number. The stored number 0 counts as
// false, so it must stand for 0.
bool Check(const IfLayer& layer) {
  const auto isZeroStoredAsZero = [](const Shape& condition) {
    return !IsAsymmetric(condition.type) || condition.GetZeroPoint() == 0;
  };
  return CheckHasInputs(layer) && CheckHasOutputs(layer) &&
         Require(isZeroStoredAsZero(InputShape(layer, 0)),
                 "The zero point of the condition should be 0.") &&
         CheckBranch(layer, layer.subgraphs.first.Get()) &&
         CheckBranch(layer, layer.subgraphs.second.Get());
}

// Checks a layer that runs the graph `body` as long as the graph `condition` returns true. Both
// read the layer's operands. After each round, the outputs of `body` replace the first operands. At
// the end, the first operands become the layer's results.
bool Check(const WhileLayer& layer) {
  const uint32_t inputs = layer.GetNumInputs(), outputs = layer.GetNumOutputs();
  const Graph *condition = layer.subgraphs.first.Get(), *body = layer.subgraphs.second.Get();
  if (!CheckHasInputs(layer) || !CheckHasOutputs(layer)) return false;
  if (!Require(outputs <= inputs,
               "The number of outputs should be less than or equal to the number of inputs.") ||
      !Require(condition && condition->inputs.size() == inputs,
               "Incorrect number of cond graph inputs.") ||
      !Require(condition->outputs.size() == 1, "Incorrect number of cond graph outputs.") ||
      !CheckResultsFitOperands(layer)) {
    return false;
  }

  // The condition must return a single Boolean.
  const Shape& answer = GraphOutputShape(*condition, 0);
  if (!Require(answer.GetNumElements64() == 1, "The size of the cond graph result should be 1.") ||
      !Require(answer.type == DataType::Boolean,
               "The data type of the cond graph result should be boolean.")) {
    return false;
  }

  // Both graphs must fit the operands, and the body must also fit the results.
  return Require(body && body->inputs.size() == inputs, "Incorrect number of body graph inputs.") &&
         Require(body->outputs.size() >= outputs, "Incorrect number of body graph outputs.") &&
         CheckOperandsFit(layer, /*first=*/0, *condition) &&
         CheckOperandsFit(layer, /*first=*/0, *body) && CheckResultsFit(layer, *body) &&
         CheckNextRound(layer, *condition, *body);
}

}  // namespace quiren::qir::validation
