#include <sstream>

#include "qir/Dump.h"
#include "qir/LayerQueries.h"
#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

namespace quiren::qir::validation {
namespace {

std::string ToText(const Tensor& tensor) {
  std::ostringstream os;
  PrintTensor(os, tensor);
  return os.str();
}

bool CheckOperandsChannelwise(const Layer& layer, bool holds, const char* warning) {
  return holds || Fail("{} Input1: {} and Input2: {}", warning, ToText(*layer.GetInput(0)),
                       ToText(*layer.GetInput(1)));
}

bool CheckOperandTypes(const Shape& a, const Shape& b) {
  return Require(IsTypeCompatible(a, b), kInputTypesDiffer);
}

// An operand that doesn't have the result's extents must broadcast to them.
bool CheckBroadcast(const TwoOperandLayer& layer) {
  const Dimensions& result = Out(layer);
  const Dimensions& first = layer.GetFirstInput()->shape;
  const Dimensions& second = layer.GetSecondInput()->shape;
  const bool firstFits = result == first, secondFits = result == second;
  return Require(result.IsDynamic() || firstFits == secondFits ||
                     GetBroadcastMultiples(result, firstFits ? second : first),
                 kInputShapesDiffer);
}

}  // namespace

bool Check(const ActivationBase& layer) { return CheckOutputShapeMatchesInput(layer); }

bool Check(const PReluLayer& layer) {
  return Require(GetBroadcastMultiples(In(layer), In(layer, 1)).has_value(), kInputShapesDiffer) &&
         CheckOutputTypeMatchesInput(layer, 1) && CheckOutputShapeMatchesInput(layer);
}

bool Check(const ArgMinMaxBase& layer) {
  return Require(In(layer).GetNumElements64() != 0, "Input must be non-empty.") &&
         Require(layer.axis < In(layer).GetRank(), "Axis must be in the range [-n, n).");
}

bool Check(const ChannelWiseBase& layer) {
  return CheckOperandTypes(In(layer), In(layer, 1)) &&
         CheckOperandsChannelwise(layer, IsChannelwise(In(layer), In(layer, 1)),
                                  "Two inputs should be channelwise.");
}

bool Check(const ChannelWiseMulAddLayer& layer) {
  return Check(static_cast<const ChannelWiseBase&>(layer)) &&
         CheckOutputTypeMatchesInput(layer, 2) &&
         CheckOperandsChannelwise(layer, IsChannelwise(In(layer), In(layer, 2)),
                                  "Inputs should be channelwise.");
}

bool Check(const ElementWiseBase& layer) {
  return CheckOperandTypes(In(layer), In(layer, 1)) && CheckBroadcast(layer);
}

bool Check(const ComparisonBase& layer) {
  return Require(Out(layer).type == DataType::Boolean, "The output data type should be boolean.") &&
         CheckOperandTypes(In(layer), In(layer, 1)) && CheckBroadcast(layer);
}

bool Check(const LogicalNotLayer& layer) {
  return Require(Out(layer).type == DataType::Boolean,
                 "The data type of output should be boolean.") &&
         Require(In(layer).type == DataType::Boolean,
                 "The data type of input should be boolean.") &&
         CheckOutputShapeMatchesInput(layer);
}

bool Check(const LogicalBinaryBase& layer) {
  return Require(Out(layer).type == DataType::Boolean,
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
  return CheckOutputTypeMatchesInput(layer) && CheckOperandTypes(In(layer), In(layer, 1));
}

bool Check(const SelectLayer& layer) {
  const Dimensions& dims = In(layer);
  return CheckOperandTypes(In(layer), In(layer, 1)) &&
         Require(In(layer, 2).type == DataType::Boolean, "Condition should be boolean.") &&
         Require(dims == In(layer, 1).dims() && dims == In(layer, 2).dims(), kInputShapesDiffer);
}

bool Check(const CastLayer& layer) { return CheckOutputShapeMatchesInput(layer); }

bool Check(const QuantizeLayer& layer) {
  return Require(!In(layer).IsQuantized(), kInputType) &&
         Require(Out(layer).IsQuantized(), kOutputType) && CheckOutputShapeMatchesInput(layer);
}

bool Check(const DequantizeLayer& layer) {
  return Require(In(layer).IsQuantized(), kInputType) &&
         Require(!Out(layer).IsQuantized(), kOutputType) && CheckOutputShapeMatchesInput(layer);
}

bool Check(const RequantizeLayer& layer) {
  const bool isInteger = IsInteger(In(layer).type), isFloat = IsFloat(In(layer).type);
  return Require(!isInteger || In(layer).IsQuantized(), kInputType) &&
         Require(!isInteger || Out(layer).IsQuantized(), kOutputType) &&
         Require(!isFloat || IsFloat(Out(layer).type), kOutputType) &&
         CheckOutputShapeMatchesInput(layer);
}

bool Check(const IdentityLayer& layer) {
  return Require(In(layer) == Out(layer),
                 "The input and output tensors should have the same shape.");
}

bool Check(const InitOnceLayer& layer) {
  return Require(In(layer) == In(layer, 1), kInputShapesDiffer) &&
         Require(In(layer) == Out(layer), kOutputShapeDiffers);
}

bool Check(const UpdateInputLayer& layer) {
  return Require(layer.link.IsFrontend(), "Link should be frontend link.");
}

}  // namespace quiren::qir::validation
