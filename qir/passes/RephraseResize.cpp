#include "qir/Rewrite.h"
#include "qir/passes/Rephraser.h"

namespace quiren::qir {
namespace {

// How long one side of an image, its height or its width, is after each of the layers that replace
// a bilinear resize with half-pixel centres.
struct SidePlan {
  uint32_t extendedLength;  // after the first pixel was repeated, if that is necessary
  uint32_t resizedLength;   // after a resize without half-pixel centres

  // The part that a slice takes of the resized side.
  uint32_t sliceBegin = 0, sliceLength;

  // The average pool at the end. With a window of one pixel, it changes nothing.
  uint32_t poolWindow = 1, poolStep = 1, poolPadding = 0;
};

// The functions below plan how a side changes. In their examples, each number is a pixel.

// Repeats the pixel of a side that has only one, or keeps the length of a side. The resize does
// that alone: the slice and the pool don't change this side.
SidePlan PlanResizeAlone(uint32_t length, uint32_t result) {
  return {.extendedLength = length, .resizedLength = result, .sliceLength = result};
}

// Halves the side. For example, the pool makes 1 7 of 0 2 6 8: the average of each two pixels.
SidePlan PlanHalving(uint32_t length) {
  return {.extendedLength = length,
          .resizedLength = length,
          .sliceLength = length,
          .poolWindow = 2,
          .poolStep = 2};
}

// Makes the side twice as long. For example, 0 4 becomes
//   0 2 4 4   by the resize
//   0 1 3 4   by the pool: the average of each pixel and the one before it
// Before the first pixel, there is only padding. Average pools leave it out.
SidePlan PlanDoubling(uint32_t length) {
  return {.extendedLength = length,
          .resizedLength = 2 * length,
          .sliceLength = 2 * length,
          .poolWindow = 2,
          .poolPadding = 1};
}

// Makes the side 3, 5, 7, ... times as long. For example, 0 6 times 3 becomes
//   0 0 6               by repeating the first pixel
//   0 0 0 0 2 4 6 6 6   by the resize
//       0 0 2 4 6 6     by the slice
SidePlan PlanOddMultiple(uint32_t length, uint32_t times) {
  return {.extendedLength = length + 1,
          .resizedLength = (length + 1) * times,
          .sliceBegin = (times + 1) / 2,
          .sliceLength = length * times};
}

// Makes the side 4, 6, 8, ... times as long. For example, 0 8 times 4 becomes
//   0 0 8                     by repeating the first pixel
//   0 0 0 0 0 2 4 6 8 8 8 8   by the resize
//       0 0 0 2 4 6 8 8 8     by the slice
//       0 0 1 3 5 7 8 8       by the pool: the average of each pixel and the next one
SidePlan PlanEvenMultiple(uint32_t length, uint32_t times) {
  return {.extendedLength = length + 1,
          .resizedLength = (length + 1) * times,
          .sliceBegin = times / 2,
          .sliceLength = length * times + 1,
          .poolWindow = 2};
}

// Returns by which steps the height or the width of an image changes from `length` to `result`
// pixels. Returns std::nullopt unless it is halved or becomes a whole number of times as long.
std::optional<SidePlan> PlanSide(uint32_t length, uint32_t result) {
  if (length == 1 || length == result) return PlanResizeAlone(length, result);
  if (length == 2 * result) return PlanHalving(length);

  const uint32_t times = result / length;
  const bool isWholeMultiple = times * length == result;
  if (!isWholeMultiple) return std::nullopt;
  if (times == 2) return PlanDoubling(length);
  const bool isEven = times % 2 == 0;
  return isEven ? PlanEvenMultiple(length, times) : PlanOddMultiple(length, times);
}

// Returns the image with another height and width, by a resize without half-pixel centres. Returns
// `image` itself if it has this size already.
Tensor* ResizeWithoutCentres(GraphBuilder& builder, Tensor* image, uint32_t height, uint32_t width,
                             ResizeMode mode) {
  const Shape resized = WithPlane(image->shape, {.width = width, .height = height});
  if (resized == image->shape) return image;
  return builder
      .Create<ResizeLayer>(resized, image, mode, /*alignCorners=*/false, /*halfPixelCenters=*/false)
      ->GetOutput();
}

// Returns the image with its first row or column repeated, as far as the plans for its height and
// width need that.
Tensor* RepeatFirstPixels(GraphBuilder& builder, Tensor* image, const SidePlan& height,
                          const SidePlan& width) {
  // With ResizeMode::kNearest, a resize to one row more repeats the first row: the rows 0 1 2
  // become 0 0 1 2. The same goes for columns.
  return ResizeWithoutCentres(builder, image, height.extendedLength, width.extendedLength,
                              ResizeMode::kNearest);
}

// Returns the part of the image that a slice takes according to the plans for its height and width.
// Returns `image` itself if that is all of it.
Tensor* SliceImage(GraphBuilder& builder, Tensor* image, const SidePlan& height,
                   const SidePlan& width) {
  const Shape part =
      WithPlane(image->shape, {.width = width.sliceLength, .height = height.sliceLength});
  if (part == image->shape) return image;
  const Shape vector(DataType::Int32, {4});  // a number for each axis
  const int32_t firstRow = height.sliceBegin, firstColumn = width.sliceBegin;
  Tensor* begin = builder.context.CreateConstant<int32_t>(vector, {0, firstRow, firstColumn, 0});
  Tensor* steps = builder.context.CreateConstant<int32_t>(vector, {1, 1, 1, 1});
  return builder.Create<StridedSliceLayer>(part, {image, begin, steps})->GetOutput();
}

// Returns the image after an average pool with the windows that the plans for its height and width
// contain. `result` is the type of the new image.
Tensor* PoolImage(GraphBuilder& builder, Tensor* image, const SidePlan& height,
                  const SidePlan& width, const Shape& result) {
  const NNSize window{.width = width.poolWindow, .height = height.poolWindow};
  const NNSize stride{.width = width.poolStep, .height = height.poolStep};
  const NNPadding padding{.top = height.poolPadding, .left = width.poolPadding};
  return builder.Create<AvgPool2DLayer>(result, image, window, stride, padding)->GetOutput();
}

}  // namespace

// Replaces a resize that has half-pixel centres: it compares the centres of pixels, and not their
// corners. Many targets don't support that.
void Rephraser::VisitResizeLayer(const ResizeLayer& layer) {
  if (!layer.halfPixelCenters || layer.alignCorners) return;
  layer.mode == ResizeMode::kNearest ? RepeatPixels(layer) : AverageNeighbours(layer);
}

// Replaces a resize that takes the nearest pixel with one that has no half-pixel centres, if the
// image is enlarged by whole numbers. Both then repeat each pixel equally often.
void Rephraser::RepeatPixels(const ResizeLayer& layer) {
  // With more repetitions, the scale may be rounded so that a plain resize takes a wrong pixel.
  constexpr uint32_t kMaxRepetitions = 40;
  const Shape &image = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  const auto repeats = [&](uint32_t axis) {
    return result[axis] % image[axis] == 0 && result[axis] / image[axis] <= kMaxRepetitions;
  };
  if (!repeats(Dimensions::H) || !repeats(Dimensions::W)) return;
  Finish(builder_.Create<ResizeLayer>(result, layer.GetInput(0), layer.mode, /*alignCorners=*/false,
                                      /*halfPixelCenters=*/false));
}

// Replaces a bilinear resize that has half-pixel centres with one that has none, and an average
// pool behind it. For example, to double a row of the pixels 0 4, the new resize makes 0 2 4 4 of
// them. The averages of neighbours are then 0 1 3 4, as with half-pixel centres.
void Rephraser::AverageNeighbours(const ResizeLayer& layer) {
  Tensor* image = layer.GetInput(0);
  const Shape& result = layer.GetOutput()->shape;

  // The new layers round to the quantisation of the image, so the result must have the same one.
  if (image->shape.quant != result.quant) return;

  // Plan how the new layers change the height, and how the width.
  const auto height = PlanSide(image->shape[Dimensions::H], result[Dimensions::H]);
  const auto width = PlanSide(image->shape[Dimensions::W], result[Dimensions::W]);
  if (!height || !width) return;  // this scale isn't supported

  // Add the new layers. The first and the third one are only needed if a side becomes more than
  // twice as long. Otherwise, these functions return the image as it is.
  image = RepeatFirstPixels(builder_, image, *height, *width);
  image = ResizeWithoutCentres(builder_, image, height->resizedLength, width->resizedLength,
                               layer.mode);
  image = SliceImage(builder_, image, *height, *width);
  results.push_back(PoolImage(builder_, image, *height, *width, result));
}

}  // namespace quiren::qir
