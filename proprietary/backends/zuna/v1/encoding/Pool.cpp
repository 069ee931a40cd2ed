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

// The functions that the accelerator has for custom layers, by name. The compiler only accepts
// Recip2DSum and RecipSqrtOf2DMean so far, see IsCustomPoolingLayer.
constexpr std::pair<std::string_view, PoolFunction> kCustomFunctions[] = {
    {"Recip2DSum", PoolFunction::kReciprocalSum},
    {"Recip2DMean", PoolFunction::kReciprocalMean},
    {"Sqrt2DSum", PoolFunction::kRootSum},
    {"Sqrt2DMean", PoolFunction::kRootMean},
    {"RecipSqrtOf2DSum", PoolFunction::kReciprocalRootSum},
    {"RecipSqrtOf2DMean", PoolFunction::kReciprocalRootMean}};

// Returns kNone if the accelerator has no function of this name.
PoolFunction FindCustomFunction(std::string_view wanted) {
  for (const auto& [name, function] : kCustomFunctions) {
    if (name == wanted) return function;
  }
  return PoolFunction::kNone;
}

// Returns what the accelerator's pool stage computes for the layer, or kNone if the stage has no
// function for it.
PoolFunction GetPoolFunction(const qir::Layer& layer) {
  if (const auto* custom = layer.As<qir::BackendCustomLayer>()) {
    return FindCustomFunction(custom->opName);
  }
  if (layer.Is<qir::AvgPool2DLayer>()) return PoolFunction::kAverage;
  if (layer.Is<qir::L2Pool2DLayer>()) return PoolFunction::kRootMeanSquare;
  if (layer.Is<qir::MaxPool2DLayer>()) return PoolFunction::kLargest;
  if (layer.Is<qir::MinPool2DLayer>()) return PoolFunction::kSmallest;
  if (layer.Is<qir::Recip2DSumLayer>()) return PoolFunction::kReciprocalSum;
  if (layer.Is<qir::RecipSqrtOf2DMeanLayer>()) return PoolFunction::kReciprocalRootMean;
  return PoolFunction::kNone;
}

constexpr int32_t kReciprocalFractionBits = 34;

// Writes the exponent of `reciprocal`: the position of its highest bit, counted from the binary
// point. The accelerator needs it in two forms.
void EncodeExponent(CommandWriter& writer, uint64_t reciprocal) {
  const int32_t highestBit = 63 - std::countl_zero(reciprocal);
  const int32_t exponent = highestBit - kReciprocalFractionBits;
  writer.record.SetLowBits(Field::normalisationLow, 80 - exponent);
  writer.record.SetLowBits(Field::normalisationHigh, -exponent);

  // The field normalisationHigh has no room for a minus sign. If `-exponent` is negative, the
  // lowest bit of startXHigh says so, a field that normally belongs to resizes.
  if (-exponent < 0) writer.record.SetLowBits(Field::startXHigh, 1);
}

// Returns 1 / `pixels` as a fixed-point number with 34 bits behind the point. For 8-bit data, the
// last 8 of them are 0.
uint64_t GetReciprocal(uint64_t pixels, bool is8Bit) {
  const double one = is8Bit ? 0x1p26 : 0x1p34;  // in fixed point
  const uint64_t reciprocal = std::llround(one / static_cast<double>(pixels));
  return is8Bit ? reciprocal << 8 : reciprocal;
}

// Writes the number by which the accelerator multiplies the sum of all pixels to get their mean.
void EncodeReciprocal(CommandWriter& writer, uint64_t pixels, qir::DataType type) {
  const uint64_t reciprocal = GetReciprocal(pixels, /*is8Bit=*/GetElementByteSize(type) == 1);
  writer.Set(Field::reciprocal, reciprocal & 0xFFFFFFFF);
  writer.record.SetLowBits(Field::reciprocalHigh, reciprocal >> 32);
  if (qir::IsFloat(type)) EncodeExponent(writer, reciprocal);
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

// A box can begin within a row or column. Returns which fraction of this row or column lies before
// the box. `begin` is 0 for the first row or column of the image, and 1 for the last.
float GetFractionOfStart(float begin, uint32_t extent) {
  // The box begins at `position`, for example at row 3.5. GetFirstPixelOfBox returns the whole
  // part, 3, and this function returns the fraction, 0.5. Both must calculate `position` in the
  // same way, including `kSmallestStep`.
  const auto position = static_cast<float>(begin * static_cast<float>(extent - 1) + kSmallestStep);
  return position - std::trunc(position);
}

// Returns where the command's box begins within a pixel: at 0.25 and 0.5 if it begins at column
// 5.25 and row 3.5.
Position GetStartOfBox(const ci::CommandInfo& command, const qir::CropAndResizeLayer& crop) {
  constexpr uint32_t kBoxes = 1;  // operand: top, left, bottom and right of each
  const auto boxes = qir::GetConstantValues<float>(crop.GetInput(kBoxes));
  const float* box = &boxes[4 * command.boxIndex];
  const float top = box[0], left = box[1];
  return {GetFractionOfStart(left, command.inputShape.w),
          GetFractionOfStart(top, command.inputShape.h)};
}

// Returns the position in the input from which a resize computes the first pixel of its result. For
// a crop, the position is counted from the pixel in which the box begins: it is 0.25 for a box that
// begins at column 5.25.
Position GetStart(const CommandWriter& writer, const qir::ResizeBase& layer) {
  if (const auto* crop = layer.As<qir::CropAndResizeLayer>()) {
    return GetStartOfBox(writer.command, *crop);
  }
  // A resize of a whole image starts at the position scale * 2^(-23), which is close to 0.
  // SetFixedPoint later rounds this position down to a multiple of 2^(-23). For example, a scale of
  // 2.5 gives 2 * 2^(-23), and a scale of 0.5 gives 0.
  const tile::TileEncodeConfig& tiles = writer.tiles();
  return {static_cast<float>(kSmallestStep * tiles.scaleX),
          static_cast<float>(kSmallestStep * tiles.scaleY)};
}

// Returns whether the accelerator must pool the whole image to one pixel, since it can't move a
// window of this size and stride over the image.
bool PoolsWholeImage(const qir::Layer& layer) {
  if (const auto* pool = layer.As<qir::Pool2DBase>()) {
    return IsGlobalOnlyPooling(*pool, PoolWindowLimits);
  }
  // The window of a custom layer is always as large as the image. Returns `true` if the accelerator
  // can't move such a large window.
  return IsCustomPoolingWindowUnsupported(*layer.As<qir::BackendCustomLayer>());
}

// Returns how the accelerator computes the pixels of a resize: it interpolates between neighbouring
// pixels of the input, or takes the nearest one.
PoolFunction GetResizeFunction(const qir::ResizeBase& layer) {
  const auto* resize = layer.As<qir::ResizeLayer>();
  const auto* crop = layer.As<qir::CropAndResizeLayer>();
  const qir::ResizeMode mode = resize ? resize->mode : crop->mode;
  if (mode == qir::ResizeMode::kBilinear) return PoolFunction::kBilinear;

  // With aligned corners, the outermost pixels of the result are those of the input. The nearest
  // pixel is then found in another way. A crop always aligns the corners of its boxes.
  const bool alignsCorners = crop || resize->alignCorners;
  return alignsCorners ? PoolFunction::kNearestAligned : PoolFunction::kNearest;
}

// Returns whether the accelerator has this function for resizes. ZUNA 1.5 doesn't have kNearest,
// which takes the nearest pixels without aligning the corners.
bool IsResizeSupported(compiler::TargetId::Kind target, PoolFunction function) {
  const bool isNearestUnaligned = function == PoolFunction::kNearest;  // not kNearestAligned
  return !isNearestUnaligned || target != compiler::TargetId::ZUNA_1_5;
}

struct PoolWindow {
  NNSize size, stride;
};
PoolWindow GetWindow(const qir::Layer& layer) {
  if (const auto* pool = layer.As<qir::Pool2DBase>()) return {pool->filterShape, pool->stride};
  const auto& custom = *layer.As<qir::BackendCustomLayer>();
  return {CustomPooling::GetFilterShape(custom), CustomPooling::GetStride(custom)};
}

// Makes the command compute a single pixel from the whole image.
void EncodeGlobalPool(CommandWriter& writer, const NNSize& window, qir::DataType type) {
  writer.Set(Field::poolsWholeImage1, 1);  // the command says so in three places
  writer.Set(Field::poolsWholeImage2, 1);
  writer.Set(Field::poolsWholeImage3, 1);
  EncodeReciprocal(writer, uint64_t{window.width} * window.height, type);
}

// Makes the command move a window over the image. Padding has the value `zeroPoint`, which stands
// for 0.
void EncodeMovingWindow(CommandWriter& writer, const PoolWindow& window, int32_t zeroPoint) {
  writer.Set(Field::windowWidth, window.size.width);
  writer.Set(Field::windowHeight, window.size.height);
  writer.Set(Field::windowStepX, window.stride.width);
  writer.Set(Field::windowStepY, window.stride.height);

  const NNPadding& padding = writer.tiles().poolPadding;
  if (!padding.IsNonZero()) return;
  writer.Set(Field::windowPadLeft, padding.left);
  writer.Set(Field::windowPadRight, padding.right);
  writer.Set(Field::windowPadTop, padding.top);
  writer.Set(Field::windowPadBottom, padding.bottom);
  writer.SetZeroPoint(Field::windowPadValue, zeroPoint);
}

}  // namespace

// Writes the fields of the stage that computes pools, such as an average.
void EncodePool(CommandWriter& writer, const qir::Layer& layer) {
  const PoolFunction function = GetPoolFunction(layer);
  if (function == PoolFunction::kNone) return writer.Fail("Unsupported pooling mode");
  writer.Set(Field::poolFunction, function);

  const qir::Shape& input = layer.GetInput(0)->shape;
  const int32_t zeroPoint = qir::IsAsymmetric(input.type) ? input.GetZeroPoint() : 0;
  writer.SetZeroPoint(Field::poolZeroPoint, zeroPoint);

  const PoolWindow window = GetWindow(layer);
  if (PoolsWholeImage(layer)) {
    EncodeGlobalPool(writer, window.size, layer.GetOutput()->shape.type);
  } else {
    EncodeMovingWindow(writer, window, zeroPoint);
  }
}

// Writes the fields of the stage that resizes images: how it interpolates, where it starts in the
// input, and how far it moves on in the input for each pixel of the result. For example, it moves
// on by about 0.5 pixels if the image becomes twice as large.
void EncodeResize(CommandWriter& writer, const qir::ResizeBase& layer) {
  const PoolFunction function = GetResizeFunction(layer);
  if (!IsResizeSupported(writer.target, function)) {
    return writer.Fail("ZUNA1.5 doesn't support ResizeNearest with align_corners=false");
  }
  writer.Set(Field::poolFunction, function);

  const tile::TileEncodeConfig& tiles = writer.tiles();
  SetFixedPoint(writer, Field::scaleX, Field::scaleXHigh, tiles.scaleX);
  SetFixedPoint(writer, Field::scaleY, Field::scaleYHigh, tiles.scaleY);

  const Position start = GetStart(writer, layer);
  SetFixedPoint(writer, Field::startX, Field::startXHigh, start.x);
  SetFixedPoint(writer, Field::startY, Field::startYHigh, start.y);
}

}  // namespace quiren::zuna::V1_X
