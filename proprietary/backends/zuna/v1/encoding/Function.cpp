#include "proprietary/backends/zuna/HiddenShift.h"
#include "proprietary/backends/zuna/QuantizedMultiplier.h"
#include "proprietary/backends/zuna/v1/encoding/Encoders.h"

// The element-wise stage subtracts the zero points from integers before it computes with them. It
// brings operands and results to the same scale by fixed-point factors; see HiddenShift.h.

namespace quiren::zuna::V1_X {
namespace {

using Field = zuna1::Field;
using zuna1::Function;

// The functions of the accelerator's element-wise stage that compute a kind of layer.
struct Operation {
  qir::LayerKind kind;
  Function withTensor;                   // if the second operand is a tensor, or if there is none
  Function withTable = Function::kNone;  // if the second operand is a table of constants
};
using Kind = qir::LayerKind;
constexpr Operation kOperations[] = {
    {Kind::AbsLayer, Function::kAbs},
    {Kind::NegLayer, Function::kNegate},
    {Kind::SquareLayer, Function::kSquare},
    {Kind::ElementWiseAddLayer, Function::kAdd, Function::kAddTable},
    {Kind::ChannelWiseAddLayer, Function::kAdd, Function::kAddTable},
    {Kind::ElementWiseMulLayer, Function::kMultiply, Function::kMultiplyTable},
    {Kind::ChannelWiseMulLayer, Function::kMultiply, Function::kMultiplyTable},
    // This layer always reads its two constants from tables.
    {Kind::ChannelWiseMulAddLayer, Function::kMultiplyAddTable, Function::kMultiplyAddTable},
    {Kind::ElementWiseSubLayer, Function::kSubtract},
    {Kind::ChannelWiseSubLayer, Function::kSubtract},
    {Kind::ElementWiseRSubLayer, Function::kSubtractFrom},
    {Kind::ChannelWiseRSubLayer, Function::kSubtractFrom},
    {Kind::ElementWiseMaxLayer, Function::kLarger},
    {Kind::ChannelWiseMaxLayer, Function::kLarger},
    {Kind::ElementWiseMinLayer, Function::kSmaller},
    {Kind::ChannelWiseMinLayer, Function::kSmaller},
};
// Returns nullptr if the accelerator's element-wise stage can't compute the layer.
const Operation* FindOperation(const qir::Layer& layer) {
  for (const Operation& operation : kOperations) {
    if (operation.kind == layer.GetKind()) return &operation;
  }
  return nullptr;
}

// Returns whether the command reads the second operand of the layer from a table. The operand must
// be a constant for that.
bool ReadsTable(const qir::Layer& layer, const Operation& operation) {
  return layer.Is<qir::ChannelWiseBase>() && operation.withTable != Function::kNone &&
         AsConstant(layer.GetInput(1));
}

// Writes the zero points and the factors that the element-wise stage needs for integers. The
// factors bring the operands, or their product, to the scale of the result. Half precision needs
// none.
class RescalingEncoder {
 public:
  // `second` is nullptr for a function of one operand.
  RescalingEncoder(CommandWriter& writer, const qir::Shape& first, const qir::Shape* second,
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
  // The stage shifts the sum to the right, so the factors of both operands need the same shift.
  // This function and MakeAddends, which makes the constants, use the smaller one of the two
  // shifts. For example, if the first factor is m * 2^(-34), and the second one has a shift of 31,
  // the first one becomes (m >> 3) * 2^(-31).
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
    // kMultiplyAddTable also adds constants. MakeAddends scales them to suit the shift of this
    // factor, which it calculates in double precision. In single precision, the factor could be
    // rounded differently, and get another shift.
    const double factor = function == Function::kMultiplyAddTable
                              ? double{first_.GetScale()} * second_->GetScale() / output_.GetScale()
                              : first_.GetScale() * second_->GetScale() / output_.GetScale();

    const int32_t hiddenShift = GetHiddenShiftOfProduct(first_.type);
    QuantizedMultiplier quantized = QuantizeMultiplier(factor, hiddenShift);

    // For 8-bit products without an addend, commands hold a factor of 0.5 as INT32_MAX * 2^(-32)
    // instead of 2^30 * 2^(-31). All other factors stay as they are.
    const bool is8Bit = qir::GetDataTypeSize(first_.type) == 1;
    if (function != Function::kMultiplyAddTable && is8Bit) {
      quantized = AdjustMultiplierForQuarterRange(factor, quantized);
    }

    SetFirstOperand(quantized.FitShift(hiddenShift), first_.GetZeroPoint());
    writer_.SetZeroPoint(Field::secondZeroPoint, second_->GetZeroPoint());
  }

  // Returns the function that computes the same as `function` if it gets the two operands in the
  // opposite order: kSubtractFrom for kSubtract, for example.
  static Function ExchangeOperands(Function function) {
    if (function == Function::kSubtract) return Function::kSubtractFrom;
    if (function == Function::kSubtractFrom) return Function::kSubtract;
    return function;
  }

  // Writes a factor for each operand of a sum or a difference, which brings the operand to the
  // scale of the result. The stage shifts both operands to the right by the same number of bits,
  // and the second operand by `secondShift` further bits. `secondShift` can't be negative. So if
  // the first operand needs the larger shift, this function exchanges the operands.
  void EncodeSum(Function function) {
    const qir::Shape *first = &first_, *second = second_;
    QuantizedMultiplier firstFactor = GetFactor(first_);
    QuantizedMultiplier secondFactor = GetFactor(*second_);

    if (firstFactor.shift > secondFactor.shift) {
      std::swap(first, second);
      std::swap(firstFactor, secondFactor);
      writer_.Set(Field::exchanged, 1);
      writer_.Set(Field::function, ExchangeOperands(function));
    }

    const QuantizedMultiplier fitted = firstFactor.FitShift(hiddenShift_);
    SetFirstOperand(fitted, first->GetZeroPoint());

    // The stage shifts both operands by `fitted.shift` + `hiddenShift_` bits. The field
    // `secondShift` is for the remaining bits, by which only the second operand must be shifted.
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

// Writes which tables of constants a channel-wise function reads: factors, addends, or both.
void EncodeConstantTables(CommandWriter& writer, Function function) {
  const bool doesBoth = function == Function::kMultiplyAddTable;
  writer.Set(Field::hasFactors, doesBoth || function == Function::kMultiplyTable);
  writer.Set(Field::hasAddends, doesBoth || function == Function::kAddTable);
}

// Writes that the second operand of a channel-wise layer is a tensor. It has a value for each
// channel, or one for all of them.
void EncodeChannelWiseTensor(CommandWriter& writer, const qir::Shape& operand) {
  constexpr uint32_t kChannelWise = 2;
  writer.Set(Field::broadcast, kChannelWise);
  const bool hasOneForAllChannels = operand.Back() == 1;
  writer.Set(Field::hasOneValue, hasOneForAllChannels);
  // The command gets the address of the second operand in the field `factorsAddress`, even if it
  // adds this operand instead of multiplying by it. So `hasFactors` is always 1 here.
  writer.Set(Field::hasFactors, 1);
}

// Writes where the second operand of a channel-wise layer comes from: from tables of constants, or
// from a tensor.
void EncodeChannelWiseOperand(CommandWriter& writer, const qir::Shape& operand, Function function,
                              bool isInTable) {
  if (isInTable) {
    EncodeConstantTables(writer, function);
  } else {
    EncodeChannelWiseTensor(writer, operand);
  }
}

// Returns nullptr for a layer with a single operand, such as an AbsLayer.
const qir::Shape* GetSecondOperand(const ci::CommandInfo& command, const qir::Layer& layer) {
  if (layer.Is<qir::ChannelWiseBase>()) return &layer.GetInput(1)->shape;
  // Earlier passes may have given the command another tensor than the layer names.
  if (layer.Is<qir::ElementWiseBase>()) return &command.second().tensor->shape;
  return nullptr;
}

// Writes how the stage brings integers from the scales of the operands to that of the result.
// Writes nothing for floats.
void EncodeRescaling(CommandWriter& writer, const qir::Layer& layer, Function function) {
  const auto* binary = layer.As<qir::ElementWiseBase>();
  const qir::Shape& first = (binary ? binary->GetFirstInput() : layer.GetInput(0))->shape;
  if (qir::IsFloat(first.type)) return;
  const qir::Shape* second = GetSecondOperand(writer.command, layer);
  RescalingEncoder(writer, first, second, layer.GetOutput()->shape).Encode(function);
}

}  // namespace

// Writes which function the element-wise stage computes, such as an addition, and what the stage
// has to know about its operands.
void EncodeFunction(CommandWriter& writer, const qir::Layer& layer) {
  const Operation* operation = FindOperation(layer);
  if (!operation) return writer.Fail("there is no such function");

  // Some functions exist twice: one reads the second operand from a tensor, the other one from a
  // table of constants.
  const bool readsTable = ReadsTable(layer, *operation);
  const Function function = readsTable ? operation->withTable : operation->withTensor;
  writer.Set(Field::function, function);

  // A second operand that has values for channels, not for pixels, needs further fields.
  if (layer.Is<qir::ChannelWiseBase>()) {
    EncodeChannelWiseOperand(writer, layer.GetInput(1)->shape, function, readsTable);
  }
  // Quantised operands and results can have different scales.
  EncodeRescaling(writer, layer, function);
}

}  // namespace quiren::zuna::V1_X
