#include "proprietary/backends/zuna/QuantizedMultiplier.h"
#include "proprietary/backends/zuna/v1/encoding/Encoders.h"

// The element-wise stage computes with integers less their zero points. It multiplies by
// fixed-point factors, and shifts by `hidden` more bits than the command says: the field has only
// five.

namespace quiren::zuna::V1_X {
namespace {

using Field = zuna1::Field;
using zuna1::Function;

struct Operation {
  Function withTensor = Function::kNone;
  Function withTable = Function::kNone;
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

class FunctionEncoder {
 public:
  FunctionEncoder(CommandWriter& writer, const qir::Shape& first, const qir::Shape* second,
                  const qir::Shape& output)
      : writer_(writer), a_(first), b_(second), output_(output) {
    const bool isNarrow = qir::GetDataTypeSize(first.type) == 1;
    hidden_ = isNarrow ? 11 : 19;
    hiddenInProducts_ = isNarrow ? 19 : 31;
  }

  // Halves are computed as they stand.
  void EncodeIntegers(Function function) {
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
        return EncodeOneScale(double{a_.GetScale()} * a_.GetScale() / output_.GetScale());
      default:
        return EncodeOneScale(double{a_.GetScale()} / output_.GetScale());
    }
  }

 private:
  double GetRatio(const qir::Shape& operand) const {
    return operand.GetScale() / output_.GetScale();
  }

  void SetFirst(QuantizedMultiplier factor, int32_t zeroPoint) {
    writer_.Set(Field::firstMultiplier, factor.multiplier);
    writer_.Set(Field::firstShift, factor.shift);
    const bool isBehindActivation = writer_.Has(Field::activatesFirst);
    writer_.SetZeroPoint(isBehindActivation ? Field::activationZeroPoint : Field::firstZeroPoint,
                         zeroPoint);
  }

  void EncodeOneScale(double factor) {
    writer_.Set(Field::hasOneScale, 1);
    SetFirst(QuantizeMultiplier(factor, hidden_).FitShift(hidden_), a_.GetZeroPoint());
  }

  // The addends have been made for the larger of both factors.
  void EncodeAddTable() {
    const QuantizedMultiplier a = QuantizeMultiplier(GetRatio(a_), hidden_);
    const QuantizedMultiplier b = QuantizeMultiplier(GetRatio(*b_), hidden_);
    const int32_t further = std::clamp(a.shift - b.shift, 0, 31);
    const QuantizedMultiplier common{a.multiplier >> further, std::min(a.shift, b.shift)};
    SetFirst(common.FitShift(hidden_), a_.GetZeroPoint());
  }

  void EncodeProduct(Function function) {
    // The addends have been made for this shift, which they know from a factor in double precision.
    const double factor = function == Function::kMultiplyAddTable
                              ? double{a_.GetScale()} * b_->GetScale() / output_.GetScale()
                              : a_.GetScale() * b_->GetScale() / output_.GetScale();
    QuantizedMultiplier quantized = QuantizeMultiplier(factor, hiddenInProducts_);
    if (function != Function::kMultiplyAddTable && hiddenInProducts_ == 19) {
      quantized = AdjustMultiplierForQuarterRange(factor, quantized);
    }
    SetFirst(quantized.FitShift(hiddenInProducts_), a_.GetZeroPoint());
    writer_.SetZeroPoint(Field::secondZeroPoint, b_->GetZeroPoint());
  }

  // The operand with the larger factor comes first; the other one is shifted by the rest.
  void EncodeSum(Function function) {
    const qir::Shape *first = &a_, *second = b_;
    QuantizedMultiplier a = QuantizeMultiplier(GetRatio(a_), hidden_);
    QuantizedMultiplier b = QuantizeMultiplier(GetRatio(*b_), hidden_);
    if (a.shift > b.shift) {
      std::swap(first, second);
      std::swap(a, b);
      writer_.Set(Field::exchanged, 1);
      if (function == Function::kSubtract) {
        writer_.Set(Field::function, Function::kSubtractFrom);
      } else if (function == Function::kSubtractFrom) {
        writer_.Set(Field::function, Function::kSubtract);
      }
    }
    const QuantizedMultiplier fitted = a.FitShift(hidden_);
    SetFirst(fitted, first->GetZeroPoint());
    const QuantizedMultiplier rest =
        QuantizedMultiplier{b.multiplier, b.shift - fitted.shift - hidden_}.FitShift(0);
    writer_.Set(Field::secondMultiplier, rest.multiplier);
    writer_.Set(Field::secondShift, rest.shift);
    writer_.SetZeroPoint(Field::secondZeroPoint, second->GetZeroPoint());
  }

  CommandWriter& writer_;
  const qir::Shape& a_;
  const qir::Shape* b_;
  const qir::Shape& output_;
  int32_t hidden_, hiddenInProducts_;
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

  // Earlier passes may have given the command another second operand than the layer's.
  const qir::Shape& first = (binary ? binary->GetFirstInput() : layer.GetInput(0))->shape;
  const qir::Shape* second = nullptr;
  if (binary) second = &writer.command.second().tensor->shape;
  if (isChannelWise) second = &layer.GetInput(1)->shape;
  if (hasTable) {
    writer.Set(Field::hasFactors, function != Function::kAddTable);
    writer.Set(Field::hasAddends, function != Function::kMultiplyTable);
  } else if (isChannelWise) {
    writer.Set(Field::broadcast, 2);
    writer.Set(Field::hasFactors, 1);
    writer.Set(Field::hasOneValue, second->Back() == 1);
  }
  if (qir::IsFloat(first.type)) return;
  FunctionEncoder(writer, first, second, layer.GetOutput()->shape).EncodeIntegers(function);
}

}  // namespace quiren::zuna::V1_X
