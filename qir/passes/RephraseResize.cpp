#include "qir/Rewrite.h"
#include "qir/passes/Rephraser.h"

namespace quiren::qir {
namespace {

// Several layers replace a bilinear resize with half-pixel centres. A SidePlan tells what these
// layers do to one side of an image, that is, to its height or its width. Lengths are in pixels.
struct SidePlan {
  uint32_t extendedLength;  // after the first pixel was repeated, if that is necessary
  uint32_t resizedLength;   // after a resize without half-pixel centres

  // The part of the resized height or width that a slice takes: `sliceLength` pixels from
  // `sliceBegin` on.
  uint32_t sliceBegin = 0, sliceLength;

  // The average pool behind the slice. With a window of one pixel, the pool changes nothing.
  uint32_t poolWindow = 1, poolStep = 1, poolPadding = 0;
};

// A bilinear resize with half-pixel centres is replaced by up to four layers. They repeat the first
// pixel, resize the image without half-pixel centres, take a slice of it, and average neighbouring
// pixels in a pool. Each function below plans what these layers do to the height or the width. In
// the examples, "0 4" is a row or column of two pixels with the values 0 and 4.

// Plans a height or width that is a single pixel, or that stays the same. The resize turns a single
// pixel into `result` equal pixels. The slice and the pool change nothing.
SidePlan PlanResizeAlone(uint32_t length, uint32_t result) {
  return {.extendedLength = length, .resizedLength = result, .sliceLength = result};
}

// Plans to halve a height or width. The resize and the slice don't change it. The average pool then
// makes one pixel of every two: 0 2 6 8 become 1 7.
SidePlan PlanHalving(uint32_t length) {
  return {.extendedLength = length,
          .resizedLength = length,
          .sliceLength = length,
          .poolWindow = 2,
          .poolStep = 2};
}

// Plans to double a height or width. For example, the pixels 0 4 change in two steps:
//   0 2 4 4   after the resize
//   0 1 3 4   after the pool, which averages each pixel with the one before it
// The first pixel has only padding before it, and padding doesn't count in the average.
SidePlan PlanDoubling(uint32_t length) {
  return {.extendedLength = length,
          .resizedLength = 2 * length,
          .sliceLength = 2 * length,
          .poolWindow = 2,
          .poolPadding = 1};
}

// Plans to make a height or width 3, 5, 7, ... times as long. For example, if `times` is 3, the
// pixels 0 6 change in three steps:
//   0 0 6               after the first pixel was repeated
//   0 0 0 0 2 4 6 6 6   after the resize
//       0 0 2 4 6 6     after the slice
SidePlan PlanOddMultiple(uint32_t length, uint32_t times) {
  return {.extendedLength = length + 1,
          .resizedLength = (length + 1) * times,
          .sliceBegin = (times + 1) / 2,
          .sliceLength = length * times};
}

// Plans to make a height or width 4, 6, 8, ... times as long. For example, if `times` is 4, the
// pixels 0 8 change in four steps:
//   0 0 8                     after the first pixel was repeated
//   0 0 0 0 0 2 4 6 8 8 8 8   after the resize
//       0 0 0 2 4 6 8 8 8     after the slice, which cuts off two pixels in front and one behind
//       0 0 1 3 5 7 8 8       after the pool, which averages each pixel with the next one
// Without the repeated pixel, the resize would make 0 2 4 6 8 8 8 8, which begins with too few
// zeros.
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

// Replaces a resize with half-pixel centres, where that is possible, since many targets don't
// support them. With half-pixel centres, the resize counts pixel `i` as lying at `i + 0.5`, and not
// at `i`, when it scales positions.
void Rephraser::VisitResizeLayer(const ResizeLayer& layer) {
  if (!layer.halfPixelCenters || layer.alignCorners) return;
  layer.mode == ResizeMode::kNearest ? RepeatPixels(layer) : AverageNeighbours(layer);
}

// Replaces a resize that takes the nearest pixel and has half-pixel centres with one that has none.
// Does so only if height and width are multiplied by whole numbers up to kMaxRepetitions, since
// both resizes then repeat each pixel equally often.
void Rephraser::RepeatPixels(const ResizeLayer& layer) {
  // How often the new resize may repeat each pixel along a side. With a larger number, it may take
  // a wrong pixel, because the scale is rounded.
  constexpr uint32_t kMaxRepetitions = 40;
  const Shape &image = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  const auto repeats = [&](uint32_t axis) {
    return result[axis] % image[axis] == 0 && result[axis] / image[axis] <= kMaxRepetitions;
  };
  if (!repeats(Dimensions::H) || !repeats(Dimensions::W)) return;
  Finish(builder_.Create<ResizeLayer>(result, layer.GetInput(0), layer.mode, /*alignCorners=*/false,
                                      /*halfPixelCenters=*/false));
}

// Replaces a bilinear resize that has half-pixel centres. The new layers include a resize without
// half-pixel centres, where it is needed, and an average pool.
//
// For example, doubling a row of the pixels 0 4 with half-pixel centres gives 0 1 3 4. The new
// resize gives 0 2 4 4 instead. The pool then averages each pixel with the one before it, which
// gives 0 1 3 4, too.
void Rephraser::AverageNeighbours(const ResizeLayer& layer) {
  Tensor* image = layer.GetInput(0);
  const Shape& result = layer.GetOutput()->shape;

  // The new layers round to the quantisation of the image, so the result must have the same one.
  if (image->shape.quant != result.quant) return;

  // Plan how the new layers change the height, and how the width.
  const auto height = PlanSide(image->shape[Dimensions::H], result[Dimensions::H]);
  const auto width = PlanSide(image->shape[Dimensions::W], result[Dimensions::W]);
  if (!height || !width) return;  // this scale isn't supported

  // Add the new layers. RepeatFirstPixels and SliceImage add one only if a side becomes more than
  // twice as long. Otherwise, these two functions return the image as it is.
  image = RepeatFirstPixels(builder_, image, *height, *width);
  image = ResizeWithoutCentres(builder_, image, height->resizedLength, width->resizedLength,
                               layer.mode);
  image = SliceImage(builder_, image, *height, *width);
  results.push_back(PoolImage(builder_, image, *height, *width, result));
}

}  // namespace quiren::qir
