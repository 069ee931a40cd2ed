#include "proprietary/backends/zuna/QuantizedMultiplier.h"
#include "proprietary/backends/zuna/v1/HiddenShift.h"
#include "proprietary/backends/zuna/v1/encoding/Encoders.h"

// The element-wise stage subtracts the zero points from integers before it computes with them. It
// brings operands and results to the same scale by fixed-point factors; see HiddenShift.h.

namespace quiren::zuna::V1_X {
namespace {

using Field = zuna1::Field;
using zuna1::Function;

// The functions of the accelerator's element-wise stage that compute a layer: one that reads the
// second operand as a tensor, and one that reads it from a table with a constant for each channel.
struct Operation {
  Function withTensor = Function::kNone;  // also for layers with a single operand
  Function withTable = Function::kNone;   // kNone if the stage can't read the operand from a table
};
// The accelerator's element-wise stage can read the second operand of a layer from a tensor or, for
// some layers, from a table of constants. Returns the function that computes the layer in either
// case. It is kNone if the stage can't do that.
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
    case Kind::ChannelWiseMulAddLayer:  // always reads its two constants from tables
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

// Writes the zero points and the factors that the element-wise stage needs for integers. The
// factors bring the operands, or their product, to the scale of the result. Half precision needs
// none.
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

  // Writes the zero points and the factors that `function` needs. A sum or a difference of two
  // tensors needs a factor for each of them, since their scales can differ. All other functions
  // need a single one.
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

  // Writes the factor of the first operand, to which the stage adds a constant for each channel.
  // After the addition, the stage shifts the sum by the smaller of both operands' shifts.
  // MakeAddends has prepared the table of constants for that. If the first operand needs a larger
  // shift, its multiplier makes up for the difference, and loses bits.
  void EncodeAddTable() {
    const QuantizedMultiplier factor = GetFactor(first_);
    const int32_t addendShift = GetFactor(*second_).shift;
    const int32_t lostBits = std::clamp(factor.shift - addendShift, 0, 31);
    const QuantizedMultiplier common{factor.multiplier >> lostBits,
                                     std::min(factor.shift, addendShift)};
    SetFirstOperand(common.FitShift(hiddenShift_), first_.GetZeroPoint());
  }

  // Writes the factor that brings the product of both operands to the scale of the result. The
  // product's own scale is that of the first operand times that of the second one.
  void EncodeProduct(Function function) {
    // For kMultiplyAddTable, MakeAddends has computed the same factor in double precision, and has
    // shifted the addends accordingly.
    const double factor = function == Function::kMultiplyAddTable
                              ? double{first_.GetScale()} * second_->GetScale() / output_.GetScale()
                              : first_.GetScale() * second_->GetScale() / output_.GetScale();

    const int32_t hiddenShift = GetHiddenShiftOfProduct(first_.type);
    QuantizedMultiplier quantized = QuantizeMultiplier(factor, hiddenShift);

    // For 8-bit products without an addend, commands hold a factor of 0.5 in another form.
    const bool is8Bit = qir::GetDataTypeSize(first_.type) == 1;
    if (function != Function::kMultiplyAddTable && is8Bit) {
      quantized = AdjustMultiplierForQuarterRange(factor, quantized);
    }

    SetFirstOperand(quantized.FitShift(hiddenShift), first_.GetZeroPoint());
    writer_.SetZeroPoint(Field::secondZeroPoint, second_->GetZeroPoint());
  }

  // Writes a factor for each operand of a sum or a difference, which brings the operand to the
  // scale of the result. The stage shifts both operands by the shift of the first one, and the
  // second operand by some further bits. So the operand with the smaller shift must come first:
  // this exchanges the operands if necessary.
  void EncodeSum(Function function) {
    const qir::Shape *first = &first_, *second = second_;
    QuantizedMultiplier firstFactor = GetFactor(first_);
    QuantizedMultiplier secondFactor = GetFactor(*second_);

    if (firstFactor.shift > secondFactor.shift) {
      std::swap(first, second);
      std::swap(firstFactor, secondFactor);
      writer_.Set(Field::exchanged, 1);
      // A difference must be computed the other way round then.
      if (function == Function::kSubtract) {
        writer_.Set(Field::function, Function::kSubtractFrom);
      } else if (function == Function::kSubtractFrom) {
        writer_.Set(Field::function, Function::kSubtract);
      }
    }

    const QuantizedMultiplier fitted = firstFactor.FitShift(hiddenShift_);
    SetFirstOperand(fitted, first->GetZeroPoint());

    // The second operand only has to be shifted by what the shift of the first one lacks.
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

// Writes where the second operand of a channel-wise layer comes from: from tables of constants, or
// from a tensor with one value for each channel.
void EncodeChannelWiseOperand(CommandWriter& writer, Function function, bool hasTable,
                              const qir::Shape& operand) {
  if (hasTable) {
    writer.Set(Field::hasFactors, function != Function::kAddTable);
    writer.Set(Field::hasAddends, function != Function::kMultiplyTable);
    return;
  }
  constexpr uint32_t kOneValuePerChannel = 2;
  writer.Set(Field::broadcast, kOneValuePerChannel);
  writer.Set(Field::hasFactors, 1);  // the tensor takes the place of a table of factors
  writer.Set(Field::hasOneValue, operand.Back() == 1);
}

}  // namespace

// Writes the fields of the element-wise stage, which computes functions of one or two operands,
// such as an addition. The second operand is a tensor or, for some channel-wise layers, a table of
// constants. A channel-wise layer has one value for each channel as its second operand, or a single
// one.
void EncodeFunction(CommandWriter& writer, const qir::Layer& layer) {
  // Choose the function. If the second operand is a constant, the stage may have a function that
  // reads it from a table.
  const Operation operation = GetOperation(layer);
  const auto* binary = layer.As<qir::ElementWiseBase>();
  const bool isChannelWise = layer.Is<qir::ChannelWiseBase>();
  const bool hasTable =
      isChannelWise && operation.withTable != Function::kNone && AsConstant(layer.GetInput(1));
  const Function function = hasTable ? operation.withTable : operation.withTensor;
  if (function == Function::kNone) return writer.Fail("there is no such function");
  writer.Set(Field::function, function);

  // Find the types of the operands. Passes can have replaced the second tensor of the command.
  const qir::Shape& first = (binary ? binary->GetFirstInput() : layer.GetInput(0))->shape;
  const qir::Shape* second = nullptr;
  if (binary) second = &writer.command.second().tensor->shape;
  if (isChannelWise) second = &layer.GetInput(1)->shape;

  if (isChannelWise) EncodeChannelWiseOperand(writer, function, hasTable, *second);

  // Integers also need factors, since operands and result can have different scales.
  if (qir::IsFloat(first.type)) return;
  FactorEncoder(writer, first, second, layer.GetOutput()->shape).Encode(function);
}

}  // namespace quiren::zuna::V1_X
