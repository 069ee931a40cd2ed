#include <cmath>
#include <limits>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/QuantizedMultiplier.h"
#include "proprietary/backends/zuna/v1/encoding/Encoders.h"
#include "proprietary/backends/zuna/weights/ChannelTables.h"
#include "proprietary/backends/zuna/weights/LookupTable.h"
#include "qir/Float16.h"

namespace quiren::zuna::V1_X {
namespace {

using Field = zuna1::Field;
using zuna1::Activation;

constexpr float kLargest = std::numeric_limits<float>::max();

struct Curve {
  Activation activation = Activation::kNone;
  float low = 0, high = 0;  // of clamps
};
Curve GetCurve(const qir::Layer& layer) {
  using Kind = qir::LayerKind;
  switch (layer.GetKind()) {
    case Kind::ReLULayer:
      return {Activation::kReLU, 0, kLargest};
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

void EncodeHalves(CommandWriter& writer, const qir::Layer& layer, const Curve& curve) {
  if (curve.activation == Activation::kElu) {
    writer.Set(Field::negativeMultiplier, Float16::FromFloat(1));
  } else if (const auto* prelu = layer.As<qir::PReluLayer>()) {
    const std::vector<float> slopes = GetSlopes(*prelu);
    writer.Set(Field::perChannelSlopes, slopes.size() != 1);
    writer.Set(Field::hasSlopes, slopes.size() != 1);
    if (slopes.size() == 1) writer.Set(Field::negativeMultiplier, Float16::FromFloat(slopes[0]));
  } else if (curve.high != kLargest) {  // ReLU has only a lower bound, by itself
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
  const int32_t hidden = qir::GetDataTypeSize(input.type) == 1 ? 11 : 19;
  const auto setFactor = [&](Field multiplier, Field shift, double slope) {
    const double ratio = input.GetScale() / output.GetScale();
    const auto factor = QuantizeMultiplier(slope * ratio).FitShift(hidden);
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
  writer.Set(Field::rescalesClamped, 1);
  const bool isSigned = qir::BaseType(input.type) != qir::DataType::UInt8;
  const int32_t least = !isSigned ? 0 : hidden == 11 ? -128 : -32768;
  const int32_t most = !isSigned ? 255 : -1 - least;
  const auto toCode = [&](float value) {
    const int64_t steps = SaturatingCast<int32_t>(std::round(value / input.GetScale()));
    return std::clamp<int64_t>(steps + input.GetZeroPoint(), least, most);
  };
  writer.record.SetLowBits(Field::low, toCode(curve.low));
  writer.record.SetLowBits(Field::high, toCode(curve.high));
}

}  // namespace

void EncodeActivation(CommandWriter& writer, const qir::Layer& layer) {
  const Curve curve = GetCurve(layer);
  if (curve.activation == Activation::kNone) return writer.Fail("there is no such activation");
  writer.Set(Field::activation, curve.activation);
  if (IsLookedUp(layer)) {
    writer.Set(Field::lookupMark, 64);
    writer.Set(Field::hasLookup, 1);
    writer.Set(Field::keepsLookup, writer.command.isFusedWithNext);
  } else if (qir::IsFloat(layer.GetInput(0)->shape.type)) {
    EncodeHalves(writer, layer, curve);
  } else {
    EncodeIntegers(writer, layer, curve);
  }
}

}  // namespace quiren::zuna::V1_X
