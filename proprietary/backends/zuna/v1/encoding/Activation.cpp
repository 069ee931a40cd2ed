#include <cmath>
#include <limits>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/QuantizedMultiplier.h"
#include "proprietary/backends/zuna/v1/HiddenShift.h"
#include "proprietary/backends/zuna/v1/encoding/Encoders.h"
#include "proprietary/backends/zuna/weights/ChannelTables.h"
#include "proprietary/backends/zuna/weights/LookupTable.h"
#include "qir/Float16.h"

namespace quiren::zuna::V1_X {
namespace {

using Field = zuna1::Field;
using zuna1::Activation;

constexpr float kNoUpperBound = std::numeric_limits<float>::max();

// What the accelerator's activation stage computes for a layer.
struct Curve {
  Activation activation = Activation::kNone;
  float low = 0, high = 0;  // only for activations that limit their input to these bounds
};
// Returns what the accelerator's activation stage computes for the layer, and the bounds of layers
// that limit their input. Returns kNone as the activation for layers that it can't compute.
Curve GetCurve(const qir::Layer& layer) {
  using Kind = qir::LayerKind;
  switch (layer.GetKind()) {
    case Kind::ReLULayer:
      return {Activation::kReLU, 0, kNoUpperBound};
    case Kind::ReLU1Layer:
      return {Activation::kClampReLU1, -1, 1};
    case Kind::ReLU6Layer:
      return {Activation::kClampReLU6, 0, 6};
    case Kind::ClipLayer: {
      // The command holds the bounds, so the code for a ReLU6 also serves for any others.
      const auto* clip = layer.As<qir::ClipLayer>();
      return {Activation::kClampReLU6, clip->floor, clip->ceiling};
    }
    case Kind::SigmoidLayer:
    case Kind::HardSwishLayer:  // like a sigmoid, but with another lookup table
      return {Activation::kSigmoid};
    case Kind::TanhLayer:
      return {Activation::kTanh};
    case Kind::ExpLayer:
      return {Activation::kExp};
    case Kind::PReluLayer:
      return {Activation::kPReLU};
    case Kind::EluLayer:
      return {Activation::kElu};
    case Kind::RecipLayer:
      return {Activation::kReciprocal};
    case Kind::SqrtLayer:
      return {Activation::kSquareRoot};
    default:
      return {};
  }
}

// Writes the parameters of an activation of floats into the command: the slopes for negative
// numbers, or the bounds that limit the input. The accelerator computes floats in half precision.
void EncodeHalfPrecision(CommandWriter& writer, const qir::Layer& layer, const Curve& curve) {
  if (curve.activation == Activation::kElu) {
    // The alpha of the EluLayer, a factor for negative numbers. Only an alpha of 1 is supported.
    writer.Set(Field::negativeMultiplier, Float16::FromFloat(1));
  } else if (const auto* prelu = layer.As<qir::PReluLayer>()) {
    // A single slope is a part of the command. Slopes for each channel are in a table.
    const std::vector<float> slopes = GetSlopes(*prelu);
    const bool isPerChannel = slopes.size() != 1;
    writer.Set(Field::perChannelSlopes, isPerChannel);
    writer.Set(Field::hasSlopes, isPerChannel);
    if (!isPerChannel) writer.Set(Field::negativeMultiplier, Float16::FromFloat(slopes[0]));
  } else if (curve.activation != Activation::kReLU) {  // a ReLU always cuts off at 0
    writer.Set(Field::low, Float16::FromFloat(curve.low));
    writer.Set(Field::high, Float16::FromFloat(curve.high));
  }
}

// Writes the lower and the upper bound to which the activation limits its input. For that, it
// converts the real numbers in `curve` to integers as the input stores them.
void EncodeIntegerBounds(CommandWriter& writer, const qir::Shape& input, const Curve& curve) {
  writer.Set(Field::rescalesClamped, 1);

  // The smallest and the largest number of the input's type.
  const bool isSigned = qir::BaseType(input.type) != qir::DataType::UInt8;
  const bool is8Bit = qir::GetDataTypeSize(input.type) == 1;
  const int32_t lowest = !isSigned ? 0 : is8Bit ? INT8_MIN : INT16_MIN;
  const int32_t highest = !isSigned ? UINT8_MAX : -1 - lowest;

  const auto quantize = [&](float value) {
    const int64_t steps = SaturatingCast<int32_t>(std::round(value / input.GetScale()));
    return std::clamp<int64_t>(steps + input.GetZeroPoint(), lowest, highest);
  };

  writer.record.SetLowBits(Field::low, quantize(curve.low));
  writer.record.SetLowBits(Field::high, quantize(curve.high));
}

// Writes the parameters of an activation of integers into the command: zero points, the factor that
// brings the input to the scale of the output, and the slopes or the bounds.
void EncodeIntegers(CommandWriter& writer, const qir::Layer& layer, const Curve& curve) {
  const qir::Shape &input = layer.GetInput(0)->shape, &output = layer.GetOutput()->shape;

  // If another function comes before the activation, EncodeFunction writes the zero point between
  // the two.
  if (writer.Has(Field::activatesFirst)) {
    writer.SetZeroPoint(Field::firstZeroPoint, input.GetZeroPoint());
  }
  writer.SetZeroPoint(Field::activationZeroPoint, output.GetZeroPoint());

  // Writes a fixed-point factor that multiplies by `slope`, and that converts from the scale of the
  // input to that of the output. The accelerator shifts by some more bits than the command says,
  // the hidden shift.
  const auto setFactor = [&](Field multiplier, Field shift, double slope) {
    const double ratio = input.GetScale() / output.GetScale();
    const auto factor = QuantizeMultiplier(slope * ratio).FitShift(GetHiddenShift(input.type));
    writer.Set(multiplier, factor.multiplier);
    writer.Set(shift, factor.shift);
  };
  setFactor(Field::activationMultiplier, Field::activationShift, /*slope=*/1);

  // A PReLU multiplies negative numbers by a slope. A single slope is a part of the command. Slopes
  // for each channel are in a table. All other activations that get here limit their input.
  if (const auto* prelu = layer.As<qir::PReluLayer>()) {
    const std::vector<float> slopes = GetSlopes(*prelu);
    const bool isPerChannel = slopes.size() != 1;
    writer.Set(Field::perChannelSlopes, isPerChannel);
    writer.Set(Field::hasSlopes, isPerChannel);
    writer.Set(Field::hasSlopeShifts, isPerChannel);
    if (!isPerChannel) setFactor(Field::negativeMultiplier, Field::negativeShift, slopes[0]);
  } else {
    EncodeIntegerBounds(writer, input, curve);
  }
}

}  // namespace

// Writes the fields of the stage that computes activations, such as a ReLU or a sigmoid, into the
// command. Which fields these are depends on whether the results come from a table, and otherwise
// on the type of the input.
void EncodeActivation(CommandWriter& writer, const qir::Layer& layer) {
  const Curve curve = GetCurve(layer);
  if (curve.activation == Activation::kNone) return writer.Fail("there is no such activation");
  writer.Set(Field::activation, curve.activation);

  if (IsLookedUp(layer)) {
    // The accelerator looks up integer results of functions such as a sigmoid in a table.
    constexpr uint32_t kHasTable = 64;  // the field is 0 without a table
    writer.Set(Field::always64WithLookup, kHasTable);
    writer.Set(Field::hasLookup, 1);
    writer.Set(Field::keepsLookup, writer.command.isFusedWithNext);
  } else if (qir::IsFloat(layer.GetInput(0)->shape.type)) {
    EncodeHalfPrecision(writer, layer, curve);
  } else {
    EncodeIntegers(writer, layer, curve);
  }
}

}  // namespace quiren::zuna::V1_X
