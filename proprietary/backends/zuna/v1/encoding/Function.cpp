#include "proprietary/backends/zuna/QuantizedMultiplier.h"
#include "proprietary/backends/zuna/v1/HiddenShift.h"
#include "proprietary/backends/zuna/v1/encoding/Encoders.h"

// The element-wise stage subtracts the zero points from integers before it computes with them. It
// brings operands and results to the same scale by fixed-point factors; see HiddenShift.h.

namespace quiren::zuna::V1_X {
namespace {

using Field = zuna1::Field;
using zuna1::Function;

// The functions that compute a layer, by where its second operand comes from.
struct Operation {
  Function withTensor = Function::kNone;  // also for layers of a single operand
  Function withTable = Function::kNone;   // of constants, one for each channel
};
Operation GetOperation(const qir::Layer& layer) {
  using Kind = qir::LayerKind;
  switch (layer.GetKind()) {
    case Kind::AbsLayer:
      return {Function::kAbs};
    case Kind::NegLayer:
      return {Function::kNegate};
    case Kind::SquareLayer:
      return {Function::kSquare};
    case Kind::ElementWiseAddLayer:
    case Kind::ChannelWiseAddLayer:
      return {Function::kAdd, Function::kAddTable};
    case Kind::ElementWiseMulLayer:
    case Kind::ChannelWiseMulLayer:
      return {Function::kMultiply, Function::kMultiplyTable};
    case Kind::ChannelWiseMulAddLayer:
      return {Function::kMultiplyAddTable, Function::kMultiplyAddTable};
    case Kind::ElementWiseSubLayer:
    case Kind::ChannelWiseSubLayer:
      return {Function::kSubtract};
    case Kind::ElementWiseRSubLayer:
    case Kind::ChannelWiseRSubLayer:
      return {Function::kSubtractFrom};
    case Kind::ElementWiseMaxLayer:
    case Kind::ChannelWiseMaxLayer:
      return {Function::kLarger};
    case Kind::ElementWiseMinLayer:
    case Kind::ChannelWiseMinLayer:
      return {Function::kSmaller};
    default:
      return {};
  }
}

// Writes the zero points and factors for integers. Half precision needs none.
class FactorEncoder {
 public:
  // `second` is nullptr for a function of one operand.
  FactorEncoder(CommandWriter& writer, const qir::Shape& first, const qir::Shape* second,
                const qir::Shape& output)
      : writer_(writer),
        first_(first),
        second_(second),
        output_(output),
        hiddenShift_(GetHiddenShift(first.type)) {}

  void Encode(Function function) {
    writer_.SetZeroPoint(Field::functionZeroPoint, output_.GetZeroPoint());
    switch (function) {
      case Function::kAddTable:
        return EncodeAddTable();
      case Function::kMultiplyTable:
      case Function::kMultiply:
      case Function::kMultiplyAddTable:
        return EncodeProduct(function);
      case Function::kAdd:
      case Function::kSubtract:
      case Function::kSubtractFrom:
        return EncodeSum(function);
      case Function::kSquare:
        return EncodeOneFactor(double{first_.GetScale()} * first_.GetScale() / output_.GetScale());
      default:
        return EncodeOneFactor(double{first_.GetScale()} / output_.GetScale());
    }
  }

 private:
  // Returns the factor from the operand's scale to that of the output.
  QuantizedMultiplier GetFactor(const qir::Shape& operand) const {
    return QuantizeMultiplier(operand.GetScale() / output_.GetScale(), hiddenShift_);
  }

  void SetFirstOperand(QuantizedMultiplier factor, int32_t zeroPoint) {
    writer_.Set(Field::firstMultiplier, factor.multiplier);
    writer_.Set(Field::firstShift, factor.shift);
    const bool isBehindActivation = writer_.Has(Field::activatesFirst);
    writer_.SetZeroPoint(isBehindActivation ? Field::activationZeroPoint : Field::firstZeroPoint,
                         zeroPoint);
  }

  void EncodeOneFactor(double factor) {
    writer_.Set(Field::hasOneScale, 1);
    SetFirstOperand(QuantizeMultiplier(factor, hiddenShift_).FitShift(hiddenShift_),
                    first_.GetZeroPoint());
  }

  // After the addition, the stage shifts the sum by the smaller of both operands' shifts.
  // MakeAddends has prepared the table for that. If the first operand needs a larger shift, its
  // multiplier makes up for the difference, and loses bits.
  void EncodeAddTable() {
    const QuantizedMultiplier factor = GetFactor(first_);
    const int32_t addendShift = GetFactor(*second_).shift;
    const int32_t lostBits = std::clamp(factor.shift - addendShift, 0, 31);
    const QuantizedMultiplier common{factor.multiplier >> lostBits,
                                     std::min(factor.shift, addendShift)};
    SetFirstOperand(common.FitShift(hiddenShift_), first_.GetZeroPoint());
  }

  void EncodeProduct(Function function) {
    // MakeAddends computes the shift of its table in double precision. Here it must be the same.
    const double factor = function == Function::kMultiplyAddTable
                              ? double{first_.GetScale()} * second_->GetScale() / output_.GetScale()
                              : first_.GetScale() * second_->GetScale() / output_.GetScale();
    const int32_t hiddenShift = GetHiddenShiftOfProduct(first_.type);
    QuantizedMultiplier quantized = QuantizeMultiplier(factor, hiddenShift);
    const bool is8Bit = qir::GetDataTypeSize(first_.type) == 1;
    if (function != Function::kMultiplyAddTable && is8Bit) {
      quantized = AdjustMultiplierForQuarterRange(factor, quantized);
    }
    SetFirstOperand(quantized.FitShift(hiddenShift), first_.GetZeroPoint());
    writer_.SetZeroPoint(Field::secondZeroPoint, second_->GetZeroPoint());
  }

  // The stage shifts both operands by the first one's shift, and the second one by the rest of its
  // own. So the operand with the smaller shift, which has the larger factor, must come first.
  void EncodeSum(Function function) {
    const qir::Shape *first = &first_, *second = second_;
    QuantizedMultiplier firstFactor = GetFactor(first_);
    QuantizedMultiplier secondFactor = GetFactor(*second_);
    if (firstFactor.shift > secondFactor.shift) {
      std::swap(first, second);
      std::swap(firstFactor, secondFactor);
      writer_.Set(Field::exchanged, 1);
      if (function == Function::kSubtract) {
        writer_.Set(Field::function, Function::kSubtractFrom);
      } else if (function == Function::kSubtractFrom) {
        writer_.Set(Field::function, Function::kSubtract);
      }
    }
    const QuantizedMultiplier fitted = firstFactor.FitShift(hiddenShift_);
    SetFirstOperand(fitted, first->GetZeroPoint());
    const int32_t remainingShift = secondFactor.shift - fitted.shift - hiddenShift_;
    const QuantizedMultiplier rest =
        QuantizedMultiplier{secondFactor.multiplier, remainingShift}.FitShift(0);
    writer_.Set(Field::secondMultiplier, rest.multiplier);
    writer_.Set(Field::secondShift, rest.shift);
    writer_.SetZeroPoint(Field::secondZeroPoint, second->GetZeroPoint());
  }

  CommandWriter& writer_;
  const qir::Shape& first_;
  const qir::Shape* second_;
  const qir::Shape& output_;
  const int32_t hiddenShift_;
};

}  // namespace

void EncodeFunction(CommandWriter& writer, const qir::Layer& layer) {
  const Operation operation = GetOperation(layer);
  const auto* binary = layer.As<qir::ElementWiseBase>();
  const bool isChannelWise = layer.Is<qir::ChannelWiseBase>();
  const bool hasTable =
      isChannelWise && operation.withTable != Function::kNone && AsConstant(layer.GetInput(1));
  const Function function = hasTable ? operation.withTable : operation.withTensor;
  if (function == Function::kNone) return writer.Fail("there is no such function");
  writer.Set(Field::function, function);

  // The command's second tensor may be another one than the layer's: passes can replace it.
  const qir::Shape& first = (binary ? binary->GetFirstInput() : layer.GetInput(0))->shape;
  const qir::Shape* second = nullptr;
  if (binary) second = &writer.command.second().tensor->shape;
  if (isChannelWise) second = &layer.GetInput(1)->shape;
  if (hasTable) {
    writer.Set(Field::hasFactors, function != Function::kAddTable);
    writer.Set(Field::hasAddends, function != Function::kMultiplyTable);
  } else if (isChannelWise) {
    constexpr uint32_t kOneValuePerChannel = 2;
    writer.Set(Field::broadcast, kOneValuePerChannel);
    writer.Set(Field::hasFactors, 1);
    writer.Set(Field::hasOneValue, second->Back() == 1);
  }
  if (qir::IsFloat(first.type)) return;
  FactorEncoder(writer, first, second, layer.GetOutput()->shape).Encode(function);
}

}  // namespace quiren::zuna::V1_X
