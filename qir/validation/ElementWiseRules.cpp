#include <sstream>

#include "qir/Dump.h"
#include "qir/LayerQueries.h"
#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

// The rules for layers that compute each element of the result from the elements at the same
// position, and for a few other layers with short rules.

namespace quiren::qir::validation {
namespace {

constexpr char kAxisOutOfRange[] = "Axis must be in the range [-n, n).";

std::string ToText(const Tensor& tensor) {
  std::ostringstream os;
  PrintTensor(os, tensor);
  return os.str();
}

// Returns `holds`. If it is false, logs the warning and describes the layer's first two operands.
bool CheckOperandsChannelwise(const Layer& layer, bool holds, const char* warning) {
  return holds || Fail("{} Input1: {} and Input2: {}", warning, ToText(*layer.GetInput(0)),
                       ToText(*layer.GetInput(1)));
}

bool CheckOperandTypes(const Shape& a, const Shape& b) {
  return Require(IsTypeCompatible(a, b), kInputTypesDiffer);
}

// If one operand has the extents of the result, checks that the other operand can be repeated to
// these extents, such as <1 x 3> to <2 x 3>. Checks nothing if neither operand has the extents of
// the result, or if the result has a dynamic extent.
bool CheckBroadcast(const TwoOperandLayer& layer) {
  const Dimensions& result = OutputShape(layer);
  const Dimensions& first = layer.GetFirstInput()->shape;
  const Dimensions& second = layer.GetSecondInput()->shape;
  const bool firstFits = result == first, secondFits = result == second;
  return Require(result.IsDynamic() || firstFits == secondFits ||
                     GetBroadcastMultiples(result, firstFits ? second : first),
                 kInputShapesDiffer);
}

}  // namespace

bool Check(const ActivationBase& layer) { return CheckOutputShapeMatchesInput(layer); }

// Checks a softmax along `axis`. If the input has no such axis, some accelerators would use another
// one. An input without extents passes, since its rank isn't known.
static bool CheckSoftMax(const ActivationBase& layer, uint32_t axis) {
  const Shape& input = InputShape(layer);
  return Require(input.empty() || axis < input.GetRank(), kAxisOutOfRange) &&
         CheckOutputShapeMatchesInput(layer);
}
bool Check(const SoftMaxLayer& layer) { return CheckSoftMax(layer, layer.axis); }
bool Check(const LogSoftMaxLayer& layer) { return CheckSoftMax(layer, layer.axis); }

bool Check(const PReluLayer& layer) {
  return Require(GetBroadcastMultiples(InputShape(layer), InputShape(layer, kSlope)).has_value(),
                 kInputShapesDiffer) &&
         CheckOutputTypeMatchesInput(layer, kSlope) && CheckOutputShapeMatchesInput(layer);
}

bool Check(const ArgMinMaxBase& layer) {
  return Require(InputShape(layer).GetNumElements64() != 0, "Input must be non-empty.") &&
         Require(layer.axis < InputShape(layer).GetRank(), kAxisOutOfRange);
}

bool Check(const ChannelWiseBase& layer) {
  return CheckOperandTypes(InputShape(layer), InputShape(layer, 1)) &&
         CheckOperandsChannelwise(layer, IsChannelwise(InputShape(layer), InputShape(layer, 1)),
                                  "Two inputs should be channelwise.");
}

bool Check(const ChannelWiseMulAddLayer& layer) {
  return Check(static_cast<const ChannelWiseBase&>(layer)) &&
         CheckOutputTypeMatchesInput(layer, kSummand) &&
         CheckOperandsChannelwise(layer,
                                  IsChannelwise(InputShape(layer), InputShape(layer, kSummand)),
                                  "Inputs should be channelwise.");
}

bool Check(const ElementWiseBase& layer) {
  return CheckOperandTypes(InputShape(layer), InputShape(layer, 1)) && CheckBroadcast(layer);
}

bool Check(const ComparisonBase& layer) {
  return Require(OutputShape(layer).type == DataType::Boolean,
                 "The output data type should be boolean.") &&
         CheckOperandTypes(InputShape(layer), InputShape(layer, 1)) && CheckBroadcast(layer);
}

bool Check(const LogicalNotLayer& layer) {
  return Require(OutputShape(layer).type == DataType::Boolean,
                 "The data type of output should be boolean.") &&
         Require(InputShape(layer).type == DataType::Boolean,
                 "The data type of input should be boolean.") &&
         CheckOutputShapeMatchesInput(layer);
}

// Checks a layer that combines two tensors of booleans, such as a logical AND.
bool Check(const LogicalBinaryBase& layer) {
  return Require(OutputShape(layer).type == DataType::Boolean,
                 "The data type of output should be boolean.") &&
         Require(layer.GetFirstInput()->shape.type == DataType::Boolean,
                 "The data type of input1 should be boolean.") &&
         Require(layer.GetSecondInput()->shape.type == DataType::Boolean,
                 "The data type of input2 should be boolean.") &&
         CheckBroadcast(layer);
}

bool Check(const UnaryMathBase& layer) {
  return CheckOutputTypeMatchesInput(layer) && CheckOutputShapeMatchesInput(layer);
}

bool Check(const PowLayer& layer) {
  return CheckOutputTypeMatchesInput(layer) &&
         CheckOperandTypes(InputShape(layer), InputShape(layer, 1));
}

bool Check(const SelectLayer& layer) {
  const Shape &first = InputShape(layer, 0), &second = InputShape(layer, 1);
  const Shape& condition = InputShape(layer, kCondition);
  return CheckOperandTypes(first, second) &&
         Require(condition.type == DataType::Boolean, "Condition should be boolean.") &&
         Require(first.dims() == second.dims() && first.dims() == condition.dims(),
                 kInputShapesDiffer);
}

bool Check(const CastLayer& layer) { return CheckOutputShapeMatchesInput(layer); }

bool Check(const QuantizeLayer& layer) {
  return Require(!InputShape(layer).IsQuantized(), kInputType) &&
         Require(OutputShape(layer).IsQuantized(), kOutputType) &&
         CheckOutputShapeMatchesInput(layer);
}

bool Check(const DequantizeLayer& layer) {
  return Require(InputShape(layer).IsQuantized(), kInputType) &&
         Require(!OutputShape(layer).IsQuantized(), kOutputType) &&
         CheckOutputShapeMatchesInput(layer);
}

bool Check(const RequantizeLayer& layer) {
  const bool isInteger = IsInteger(InputShape(layer).type),
             isFloat = IsFloat(InputShape(layer).type);
  return Require(!isInteger || InputShape(layer).IsQuantized(), kInputType) &&
         Require(!isInteger || OutputShape(layer).IsQuantized(), kOutputType) &&
         Require(!isFloat || IsFloat(OutputShape(layer).type), kOutputType) &&
         CheckOutputShapeMatchesInput(layer);
}

bool Check(const IdentityLayer& layer) {
  return Require(InputShape(layer) == OutputShape(layer),
                 "The input and output tensors should have the same shape.");
}

bool Check(const InitOnceLayer& layer) {
  return Require(InputShape(layer) == InputShape(layer, 1), kInputShapesDiffer) &&
         Require(InputShape(layer) == OutputShape(layer), kOutputShapeDiffers);
}

bool Check(const UpdateInputLayer& layer) {
  return Require(layer.link.IsFrontend(), "Link should be frontend link.");
}

}  // namespace quiren::qir::validation
