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

// Returns what the accelerator's pool stage computes for the layer, or kNone if it can't compute
// it.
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
  // Custom layers name their function.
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

// Writes the factor 1 / pixels into the command. To average a whole image, the accelerator adds up
// its pixels and multiplies the sum by this factor. It is a fixed-point number with 34 bits behind
// the point. For 8-bit data it is only rounded to 26 bits, and 8 zeros follow.
void EncodeReciprocal(CommandWriter& writer, uint64_t pixels, qir::DataType type) {
  constexpr int32_t kFractionBits = 34;
  const bool is8Bit = GetElementByteSize(type) == 1;
  const double one = is8Bit ? 0x1p26 : 0x1p34;  // in fixed point
  uint64_t reciprocal = std::llround(one / static_cast<double>(pixels));
  if (is8Bit) reciprocal <<= 8;

  // The number takes two fields.
  writer.Set(Field::reciprocal, reciprocal & 0xFFFFFFFF);
  writer.record.SetLowBits(Field::reciprocalHigh, reciprocal >> 32);

  if (qir::IsFloat(type)) {
    // For half precision, the accelerator also needs the exponent of the factor: the position of
    // its highest bit, counted from the point.
    const int32_t highestBit = 63 - std::countl_zero(reciprocal);
    const int32_t exponent = highestBit - kFractionBits;
    constexpr int32_t kBias = 80;  // of normalisationLow
    writer.record.SetLowBits(Field::normalisationLow, kBias - exponent);
    writer.record.SetLowBits(Field::normalisationHigh, -exponent);
    // normalisationHigh has no room for the sign of -exponent. The accelerator reads the sign from
    // the lowest bit of startXHigh, a field that otherwise belongs to resizes.
    if (-exponent < 0) writer.record.SetLowBits(Field::startXHigh, 1);
  }
}

// Writes a fixed-point number of 36 bits, 23 of them behind the point. `low` takes 32 bits of it.
void SetFixedPoint(CommandWriter& writer, Field low, Field high, double value) {
  const int64_t fixed = SaturatingCast<int64_t>(value * 0x1p23);
  writer.record.SetLowBits(low, fixed);
  writer.record.SetLowBits(high, fixed >> 32);
}

constexpr double kSmallestStep = 0x1p-23;  // between two positions in an image

struct Position {
  float x, y;
};

// Returns where the command's box starts, counted from the pixel in which it starts: the command
// reads the image from this pixel on, so that only the fraction is left.
Position GetStartOfBox(const ci::CommandInfo& command, const qir::CropAndResizeLayer& crop) {
  constexpr uint32_t kBoxes = 1;  // operand: top, left, bottom and right of each, between 0 and 1
  const auto boxes = qir::GetConstantValues<float>(crop.GetInput(kBoxes));
  const float* box = &boxes[4 * command.boxIndex];
  const float top = box[0], left = box[1];
  const auto getFraction = [](float begin, uint32_t extent) {
    const auto position =
        static_cast<float>(begin * static_cast<float>(extent - 1) + kSmallestStep);
    return position - std::trunc(position);
  };
  return {getFraction(left, command.inputShape.w), getFraction(top, command.inputShape.h)};
}

}  // namespace

// Writes the fields of the stage that computes pools, such as an average. It can move a window over
// the image, or pool the whole image to one pixel.
void EncodePool(CommandWriter& writer, const qir::Layer& layer) {
  const PoolFunction function = GetPoolFunction(layer);
  if (function == PoolFunction::kNone) return writer.Fail("Unsupported pooling mode");
  const auto* pool = layer.As<qir::Pool2DBase>();
  const auto* custom = layer.As<qir::BackendCustomLayer>();

  // Custom layers store neither window nor stride: they pool the whole image.
  const NNSize window = pool ? pool->filterShape : CustomPooling::GetFilterShape(*custom);
  const NNSize stride = pool ? pool->stride : CustomPooling::GetStride(*custom);

  // A window that is too large to be moved covers the whole image.
  const bool coversImage = pool ? IsGlobalOnlyPooling(*pool, PoolWindowLimits)
                                : IsCustomPoolingWindowUnsupported(*custom);

  const qir::Shape& input = layer.GetInput(0)->shape;
  const int32_t zeroPoint = qir::IsAsymmetric(input.type) ? input.GetZeroPoint() : 0;

  writer.Set(Field::poolFunction, function);
  writer.SetZeroPoint(Field::poolZeroPoint, zeroPoint);
  if (coversImage) {
    // The command says in three places that the pool covers the image.
    writer.Set(Field::poolsWholeImage1, 1);
    writer.Set(Field::poolsWholeImage2, 1);
    writer.Set(Field::poolsWholeImage3, 1);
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

// Writes the fields of the stage that resizes images: how it interpolates, how many columns and
// rows of the input it moves on for each one of the result, and where it starts.
void EncodeResize(CommandWriter& writer, const qir::ResizeBase& layer) {
  const tile::TileEncodeConfig& tiles = writer.tiles();
  const auto* resize = layer.As<qir::ResizeLayer>();
  const auto* crop = layer.As<qir::CropAndResizeLayer>();
  const bool isBilinear = (resize ? resize->mode : crop->mode) == qir::ResizeMode::kBilinear;

  // Choose how to interpolate: between neighbouring pixels, or by taking the nearest one.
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

  // The position in the source image from which the first column and row of the result come. That
  // is a tiny step behind 0 or, in a crop, behind the start of its box.
  Position start = {static_cast<float>(kSmallestStep * tiles.scaleX),
                    static_cast<float>(kSmallestStep * tiles.scaleY)};
  if (crop) start = GetStartOfBox(writer.command, *crop);
  SetFixedPoint(writer, Field::startX, Field::startXHigh, start.x);
  SetFixedPoint(writer, Field::startY, Field::startYHigh, start.y);
}

}  // namespace quiren::zuna::V1_X
