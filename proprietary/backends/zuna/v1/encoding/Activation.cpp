#include <cmath>
#include <limits>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/HiddenShift.h"
#include "proprietary/backends/zuna/QuantizedMultiplier.h"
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

using Kind = qir::LayerKind;
// What the accelerator's activation stage computes for each kind of layer. ClipLayer isn't in the
// table, since each clip has bounds of its own.
constexpr std::pair<Kind, Curve> kCurves[] = {
    {Kind::ReLULayer, {Activation::kReLU, 0, kNoUpperBound}},
    {Kind::ReLU1Layer, {Activation::kClampReLU1, -1, 1}},
    {Kind::ReLU6Layer, {Activation::kClampReLU6, 0, 6}},
    {Kind::SigmoidLayer, {Activation::kSigmoid}},
    {Kind::HardSwishLayer, {Activation::kSigmoid}},  // with another lookup table
    {Kind::TanhLayer, {Activation::kTanh}},
    {Kind::ExpLayer, {Activation::kExp}},
    {Kind::PReluLayer, {Activation::kPReLU}},
    {Kind::EluLayer, {Activation::kElu}},
    {Kind::RecipLayer, {Activation::kReciprocal}},
    {Kind::SqrtLayer, {Activation::kSquareRoot}},
};
// Returns what the accelerator's activation stage computes for the layer. The activation is kNone
// if it can't compute the layer.
Curve GetCurve(const qir::Layer& layer) {
  if (const auto* clip = layer.As<qir::ClipLayer>()) {
    // The command holds the bounds, so the code for a ReLU6 also works with bounds other than 0 and
    // 6.
    return {Activation::kClampReLU6, clip->floor, clip->ceiling};
  }
  for (const auto& [kind, curve] : kCurves) {
    if (kind == layer.GetKind()) return curve;
  }
  return {};
}

// Writes how a PReLU of floats multiplies negative numbers: by a single slope, or by a table with a
// slope for each channel.
void EncodeHalfPrecisionSlopes(CommandWriter& writer, const qir::PReluLayer& layer) {
  const std::vector<float> slopes = GetSlopes(layer);
  const bool hasTable = slopes.size() != 1;
  writer.Set(Field::perChannelSlopes, hasTable);
  writer.Set(Field::hasSlopes, hasTable);
  if (!hasTable) writer.Set(Field::negativeMultiplier, Float16::FromFloat(slopes[0]));
}

// Writes the parameters of an activation of floats: the slope for negative numbers, or the bounds
// that limit the input.
void EncodeHalfPrecision(CommandWriter& writer, const qir::Layer& layer, const Curve& curve) {
  if (const auto* prelu = layer.As<qir::PReluLayer>()) {
    return EncodeHalfPrecisionSlopes(writer, *prelu);
  }
  if (curve.activation == Activation::kElu) {
    constexpr float kAlpha = 1;  // layers with another one aren't supported
    return writer.Set(Field::negativeMultiplier, Float16::FromFloat(kAlpha));
  }

  // A ReLU of floats needs no bounds: it always cuts off at 0.
  if (curve.activation == Activation::kReLU) return;
  writer.Set(Field::low, Float16::FromFloat(curve.low));
  writer.Set(Field::high, Float16::FromFloat(curve.high));
}

// The smallest and the largest number that UInt8, Int8 or Int16 can hold.
struct Limits {
  int32_t lowest, highest;
};
Limits GetLimits(qir::DataType type) {
  if (qir::BaseType(type) == qir::DataType::UInt8) return {0, UINT8_MAX};
  if (qir::GetDataTypeSize(type) == 1) return {INT8_MIN, INT8_MAX};
  return {INT16_MIN, INT16_MAX};
}

// Returns the integer that stands for `value` in a tensor of this shape, or the nearest one that
// its type can hold.
int64_t QuantizeBound(float value, const qir::Shape& shape) {
  const int64_t steps = SaturatingCast<int32_t>(std::round(value / shape.GetScale()));
  const Limits limits = GetLimits(shape.type);
  return std::clamp<int64_t>(steps + shape.GetZeroPoint(), limits.lowest, limits.highest);
}

// Writes the bounds to which the activation limits its input.
void EncodeIntegerBounds(CommandWriter& writer, const qir::Shape& input, const Curve& curve) {
  writer.record.SetLowBits(Field::low, QuantizeBound(curve.low, input));
  writer.record.SetLowBits(Field::high, QuantizeBound(curve.high, input));
  // After limiting the numbers, the accelerator brings them to the scale of the result.
  writer.Set(Field::rescalesClamped, 1);
}

// Returns the factor that multiplies by `slope`, and brings the input to the scale of the output.
QuantizedMultiplier GetFactor(const qir::Shape& input, const qir::Shape& output, double slope) {
  const double ratio = input.GetScale() / output.GetScale();
  return QuantizeMultiplier(slope * ratio).FitShift(GetHiddenShift(input.type));
}

// Writes how a PReLU of integers multiplies negative numbers: by a single factor, or by tables with
// a factor for each channel.
void EncodeIntegerSlopes(CommandWriter& writer, const qir::PReluLayer& layer) {
  const std::vector<float> slopes = GetSlopes(layer);
  // These fields say whether there are tables. The tables themselves come from AuxData.cpp.
  const bool hasTables = slopes.size() != 1;
  writer.Set(Field::perChannelSlopes, hasTables);
  writer.Set(Field::hasSlopes, hasTables);
  writer.Set(Field::hasSlopeShifts, hasTables);
  if (hasTables) return;

  const QuantizedMultiplier factor =
      GetFactor(layer.GetInput(0)->shape, layer.GetOutput()->shape, slopes[0]);
  writer.Set(Field::negativeMultiplier, factor.multiplier);
  writer.Set(Field::negativeShift, factor.shift);
}

void EncodeZeroPoints(CommandWriter& writer, const qir::Shape& input, const qir::Shape& output) {
  // If an element-wise function runs before the activation, EncodeFunction writes the field
  // firstZeroPoint. Otherwise, this field holds the zero point of the activation's input.
  if (writer.Has(Field::activatesFirst)) {
    writer.SetZeroPoint(Field::firstZeroPoint, input.GetZeroPoint());
  }
  writer.SetZeroPoint(Field::activationZeroPoint, output.GetZeroPoint());
}

// Writes the parameters of an activation of integers: zero points, the factor between the scales of
// input and output, and the slopes or the bounds.
void EncodeIntegers(CommandWriter& writer, const qir::Layer& layer, const Curve& curve) {
  const qir::Shape &input = layer.GetInput(0)->shape, &output = layer.GetOutput()->shape;
  EncodeZeroPoints(writer, input, output);

  const QuantizedMultiplier factor = GetFactor(input, output, /*slope=*/1);
  writer.Set(Field::activationMultiplier, factor.multiplier);
  writer.Set(Field::activationShift, factor.shift);

  if (const auto* prelu = layer.As<qir::PReluLayer>()) {
    EncodeIntegerSlopes(writer, *prelu);
  } else {
    EncodeIntegerBounds(writer, input, curve);
  }
}

// Writes that the activation looks up its results in a table. The accelerator computes many
// functions of integers in this way, such as a sigmoid.
void EncodeLookup(CommandWriter& writer) {
  writer.Set(Field::hasLookup, 1);
  // Two further fields go with a table. The first is always 64. The second is 1 if this is the
  // first of two fused commands.
  writer.Set(Field::always64WithLookup, 64);
  writer.Set(Field::keepsLookup, writer.command.isFusedWithNext);
}

}  // namespace

// Writes the fields of the stage that computes activations, such as a ReLU or a sigmoid.
void EncodeActivation(CommandWriter& writer, const qir::Layer& layer) {
  const Curve curve = GetCurve(layer);
  if (curve.activation == Activation::kNone) return writer.Fail("there is no such activation");
  writer.Set(Field::activation, curve.activation);

  if (IsLookedUp(layer)) {
    EncodeLookup(writer);
  } else if (qir::IsFloat(layer.GetInput(0)->shape.type)) {
    EncodeHalfPrecision(writer, layer, curve);
  } else {
    EncodeIntegers(writer, layer, curve);
  }
}

}  // namespace quiren::zuna::V1_X
