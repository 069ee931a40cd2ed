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

// What the activation stage computes for a layer.
struct Curve {
  Activation activation = Activation::kNone;
  float low = 0, high = 0;  // only for activations that limit their input to these bounds
};
Curve GetCurve(const qir::Layer& layer) {
  using Kind = qir::LayerKind;
  switch (layer.GetKind()) {
    case Kind::ReLULayer:
      return {Activation::kReLU, 0, kNoUpperBound};
    case Kind::ReLU1Layer:
      return {Activation::kClamp, -1, 1};
    case Kind::ReLU6Layer:
      return {Activation::kClampToo, 0, 6};
    case Kind::ClipLayer: {
      const auto* clip = layer.As<qir::ClipLayer>();
      return {Activation::kClampToo, clip->floor, clip->ceiling};
    }
    case Kind::SigmoidLayer:
    case Kind::HardSwishLayer:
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

void EncodeHalfPrecision(CommandWriter& writer, const qir::Layer& layer, const Curve& curve) {
  if (curve.activation == Activation::kElu) {
    // The factor for negative values. Only layers whose alpha is 1 are supported.
    writer.Set(Field::negativeMultiplier, Float16::FromFloat(1));
  } else if (const auto* prelu = layer.As<qir::PReluLayer>()) {
    const std::vector<float> slopes = GetSlopes(*prelu);
    const bool isPerChannel = slopes.size() != 1;
    writer.Set(Field::perChannelSlopes, isPerChannel);
    writer.Set(Field::hasSlopes, isPerChannel);
    if (!isPerChannel) writer.Set(Field::negativeMultiplier, Float16::FromFloat(slopes[0]));
  } else if (curve.high != kNoUpperBound) {  // ReLU needs no bounds: it always cuts off at 0
    writer.Set(Field::low, Float16::FromFloat(curve.low));
    writer.Set(Field::high, Float16::FromFloat(curve.high));
  }
}

void EncodeIntegers(CommandWriter& writer, const qir::Layer& layer, const Curve& curve) {
  const qir::Shape &input = layer.GetInput(0)->shape, &output = layer.GetOutput()->shape;
  if (writer.Has(Field::activatesFirst)) {
    writer.SetZeroPoint(Field::firstZeroPoint, input.GetZeroPoint());
  }
  writer.SetZeroPoint(Field::activationZeroPoint, output.GetZeroPoint());

  // Writes the factor that multiplies by `slope`, and goes from the input's scale to that of the
  // output.
  const auto setFactor = [&](Field multiplier, Field shift, double slope) {
    const double ratio = input.GetScale() / output.GetScale();
    const auto factor = QuantizeMultiplier(slope * ratio).FitShift(GetHiddenShift(input.type));
    writer.Set(multiplier, factor.multiplier);
    writer.Set(shift, factor.shift);
  };
  setFactor(Field::activationMultiplier, Field::activationShift, 1);
  if (const auto* prelu = layer.As<qir::PReluLayer>()) {
    const std::vector<float> slopes = GetSlopes(*prelu);
    const bool isPerChannel = slopes.size() != 1;
    writer.Set(Field::perChannelSlopes, isPerChannel);
    writer.Set(Field::hasSlopes, isPerChannel);
    writer.Set(Field::hasSlopeShifts, isPerChannel);
    if (!isPerChannel) setFactor(Field::negativeMultiplier, Field::negativeShift, slopes[0]);
    return;
  }

  // The bounds are integers of the input's type.
  writer.Set(Field::rescalesClamped, 1);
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

}  // namespace

void EncodeActivation(CommandWriter& writer, const qir::Layer& layer) {
  const Curve curve = GetCurve(layer);
  if (curve.activation == Activation::kNone) return writer.Fail("there is no such activation");
  writer.Set(Field::activation, curve.activation);
  if (IsLookedUp(layer)) {
    constexpr uint32_t kHasTable = 64;
    writer.Set(Field::lookupMark, kHasTable);
    writer.Set(Field::hasLookup, 1);
    writer.Set(Field::keepsLookup, writer.command.isFusedWithNext);
  } else if (qir::IsFloat(layer.GetInput(0)->shape.type)) {
    EncodeHalfPrecision(writer, layer, curve);
  } else {
    EncodeIntegers(writer, layer, curve);
  }
}

}  // namespace quiren::zuna::V1_X
