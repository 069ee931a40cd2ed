#include <bit>
#include <cmath>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/Pooling.h"
#include "proprietary/backends/zuna/v1/encoding/Encoders.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna::V1_X {
namespace {

using Field = zuna1::Field;
using zuna1::PoolFunction;

PoolFunction GetPoolFunction(const qir::Layer& layer) {
  switch (layer.GetKind()) {
    case qir::LayerKind::AvgPool2DLayer:
      return PoolFunction::kAverage;
    case qir::LayerKind::L2Pool2DLayer:
      return PoolFunction::kRootMeanSquare;
    case qir::LayerKind::MaxPool2DLayer:
      return PoolFunction::kLargest;
    case qir::LayerKind::MinPool2DLayer:
      return PoolFunction::kSmallest;
    case qir::LayerKind::Recip2DSumLayer:
      return PoolFunction::kReciprocalSum;
    case qir::LayerKind::RecipSqrtOf2DMeanLayer:
      return PoolFunction::kReciprocalRootMean;
    default:
      break;
  }
  constexpr std::pair<std::string_view, PoolFunction> kCustom[] = {
      {"Recip2DSum", PoolFunction::kReciprocalSum},
      {"Recip2DMean", PoolFunction::kReciprocalMean},
      {"Sqrt2DSum", PoolFunction::kRootSum},
      {"Sqrt2DMean", PoolFunction::kRootMean},
      {"RecipSqrtOf2DSum", PoolFunction::kReciprocalRootSum},
      {"RecipSqrtOf2DMean", PoolFunction::kReciprocalRootMean}};
  if (const auto* custom = layer.As<qir::BackendCustomLayer>()) {
    for (const auto& [name, function] : kCustom) {
      if (custom->opName == name) return function;
    }
  }
  return PoolFunction::kNone;
}

// Writes 1 / pixels, the factor for the mean of a whole image, as a fixed-point number with 34 bits
// behind the point. For 8-bit data the lowest 8 of them are 0.
void EncodeReciprocal(CommandWriter& writer, uint64_t pixels, qir::DataType type) {
  const bool is8Bit = GetElementByteSize(type) == 1;
  uint64_t reciprocal = std::llround((is8Bit ? 0x1p26 : 0x1p34) / static_cast<double>(pixels));
  if (is8Bit) reciprocal <<= 8;
  writer.Set(Field::reciprocal, reciprocal & 0xFFFFFFFF);
  writer.record.SetLowBits(Field::reciprocalHigh, reciprocal >> 32);
  if (qir::IsFloat(type)) {
    // Half precision also needs to know where the highest bit of the number is.
    const int32_t zeros = std::countl_zero(reciprocal);
    writer.record.SetLowBits(Field::normalisationLow, zeros + 51);
    writer.record.SetLowBits(Field::normalisationHigh, zeros - 29);
    if (zeros < 29) writer.record.SetLowBits(Field::startXHigh, 1);  // the sign of zeros - 29
  }
}

// Writes a fixed-point number of 36 bits, 23 of them behind the point. `low` takes 32 bits of it.
void SetFixedPoint(CommandWriter& writer, Field low, Field high, double value) {
  const int64_t fixed = SaturatingCast<int64_t>(value * 0x1p23);
  writer.record.SetLowBits(low, fixed);
  writer.record.SetLowBits(high, fixed >> 32);
}

}  // namespace

void EncodePool(CommandWriter& writer, const qir::Layer& layer) {
  const PoolFunction function = GetPoolFunction(layer);
  if (function == PoolFunction::kNone) return writer.Fail("Unsupported pooling mode");
  const auto* pool = layer.As<qir::Pool2DBase>();
  const auto* custom = layer.As<qir::BackendCustomLayer>();
  const NNSize window = pool ? pool->filterShape : CustomPooling::GetFilterShape(*custom);
  const NNSize stride = pool ? pool->stride : CustomPooling::GetStride(*custom);
  const bool coversImage = pool ? IsGlobalOnlyPooling(*pool, PoolWindowLimits)
                                : IsCustomPoolingWindowUnsupported(*custom);
  const qir::Shape& input = layer.GetInput(0)->shape;
  const int32_t zeroPoint = qir::IsAsymmetric(input.type) ? input.GetZeroPoint() : 0;

  writer.Set(Field::poolFunction, function);
  writer.SetZeroPoint(Field::poolZeroPoint, zeroPoint);
  if (coversImage) {
    writer.Set(Field::wholePicture, 1);
    writer.Set(Field::wholePictureAgain, 1);
    writer.Set(Field::wholePictureOnceMore, 1);
    EncodeReciprocal(writer, uint64_t{window.width} * window.height, layer.GetOutput()->shape.type);
    return;
  }
  writer.Set(Field::windowWidth, window.width);
  writer.Set(Field::windowHeight, window.height);
  writer.Set(Field::windowStepX, stride.width);
  writer.Set(Field::windowStepY, stride.height);
  const NNPadding& padding = writer.tiles().poolPadding;
  if (!padding.IsNonZero()) return;
  writer.Set(Field::windowPadLeft, padding.left);
  writer.Set(Field::windowPadRight, padding.right);
  writer.Set(Field::windowPadTop, padding.top);
  writer.Set(Field::windowPadBottom, padding.bottom);
  writer.SetZeroPoint(Field::windowPadValue, zeroPoint);
}

void EncodeResize(CommandWriter& writer, const qir::ResizeBase& layer) {
  const tile::TileEncodeConfig& tiles = writer.tiles();
  const auto* resize = layer.As<qir::ResizeLayer>();
  const auto* crop = layer.As<qir::CropAndResizeLayer>();
  const bool isBilinear = (resize ? resize->mode : crop->mode) == qir::ResizeMode::kBilinear;
  PoolFunction function = PoolFunction::kBilinear;
  if (!isBilinear) {
    const bool isAligned = crop || resize->alignCorners;
    function = isAligned ? PoolFunction::kNearestAligned : PoolFunction::kNearest;
    if (!isAligned && writer.target == compiler::TargetId::ZUNA_1_5) {
      return writer.Fail("ZUNA1.5 doesn't support ResizeNearest with align_corners=false");
    }
  }
  writer.Set(Field::poolFunction, function);
  SetFixedPoint(writer, Field::scaleX, Field::scaleXHigh, tiles.scaleX);
  SetFixedPoint(writer, Field::scaleY, Field::scaleYHigh, tiles.scaleY);

  // The position in the source image that the first column and row of the result come from: just
  // above 0, or in a crop just above the start of its box.
  constexpr double kSmallestStep = 0x1p-23;
  float x = static_cast<float>(kSmallestStep * tiles.scaleX);
  float y = static_cast<float>(kSmallestStep * tiles.scaleY);
  if (crop) {
    // The command reads the image from the pixel in which the box starts. So only the fraction of
    // the box's start is left. Boxes are (top, left, bottom, right), between 0 and 1.
    const auto boxes = qir::GetConstantValues<float>(crop->GetInput(1));
    const float* box = &boxes[4 * writer.command.boxIndex];
    const ci::CIShape& input = writer.command.inputShape;
    const auto getFraction = [](float begin, uint32_t extent) {
      const auto position =
          static_cast<float>(begin * static_cast<float>(extent - 1) + kSmallestStep);
      return position - std::trunc(position);
    };
    x = getFraction(box[1], input.w);
    y = getFraction(box[0], input.h);
  }
  SetFixedPoint(writer, Field::startX, Field::startXHigh, x);
  SetFixedPoint(writer, Field::startY, Field::startYHigh, y);
}

}  // namespace quiren::zuna::V1_X
