#include "qir/Rewrite.h"
#include "qir/passes/Rephraser.h"

namespace quiren::qir {
namespace {

// Describes how one side of an image, its height or its width, is resized with half-pixel centres
// by layers that don't have them: a plain resize, a slice of its result, and an average pool.
//
// The resize with half-pixel centres gives the same pixels as the plain one, but further behind. If
// the side becomes three times as long, they are shifted by one pixel: pixel 1 of the result is
// pixel 0 of the plain resize. Pixel 0 of the result would be pixel -1. To have that one as well,
// the image first gets an edge: its first pixel is repeated in front of it.
//
// If the side becomes `times` as long, the shift is (times - 1) / 2 pixels. For an even number it
// isn't whole, so that each pixel of the result lies in the middle between two pixels of the plain
// resize. The pool computes their average.
struct Side {
  uint32_t lengthWithEdge;  // of the image, or its own length if it needs no edge
  uint32_t resizedLength;   // after the plain resize
  uint32_t sliceBegin = 0, sliceLength;
  uint32_t poolWindow = 1, poolStep = 1, poolPadding = 0;
};

// Returns the steps in which other layers change the height or the width of an image from `length`
// to `result` pixels, as a resize with half-pixel centres does. Returns std::nullopt unless this
// side is halved or becomes a whole number of times as long.
//
// For example, 2 pixels become 6 like this: the first pixel is repeated in front of the image, as
// an "edge". A plain resize makes 9 pixels of these 3, and a slice takes 6 of them. If 2 pixels
// become 8, the slice takes 9 of 12, and a pool averages each pair of neighbours.
std::optional<Side> FindSide(uint32_t length, uint32_t result) {
  // A single pixel is repeated.
  if (length == 1) {
    return Side{.lengthWithEdge = 1, .resizedLength = result, .sliceLength = result};
  }

  // Each pixel of the result is the average of two pixels of the image, so the pool is enough.
  if (length == 2 * result) {
    return Side{.lengthWithEdge = length,
                .resizedLength = length,
                .sliceLength = length,
                .poolWindow = 2,
                .poolStep = 2};
  }

  const uint32_t times = result / length;
  if (times * length != result) return std::nullopt;

  // For an even number, each pixel of the result lies in the middle between two pixels of the plain
  // resize, so the pool averages these two. Otherwise, its window of one pixel changes nothing.
  const uint32_t window = times % 2 == 0 ? 2 : 1;

  // In a doubled side, each pixel is the average of a pixel of the plain resize and the one before
  // it. Before the first one, padding takes the place of an edge: average pools leave padding out,
  // so the first pixel stays as it is.
  if (times <= 2) {
    return Side{.lengthWithEdge = length,
                .resizedLength = result,
                .sliceLength = result,
                .poolWindow = window,
                .poolPadding = window - 1};
  }

  // The plain resize makes `times` pixels of the edge. The slice begins with the last half of them.
  // If the pool averages two neighbours, the slice has one pixel more than the result.
  return Side{.lengthWithEdge = length + 1,
              .resizedLength = result + times,
              .sliceBegin = times - times / 2,
              .sliceLength = result + window - 1,
              .poolWindow = window};
}

}  // namespace

// Replaces a resize that has half-pixel centres: it compares the centres of pixels, and not their
// corners. Few targets support that.
void Rephraser::VisitResizeLayer(const ResizeLayer& layer) {
  if (!layer.halfPixelCenters || layer.alignCorners) return;
  layer.mode == ResizeMode::kNearest ? RepeatPixels(layer) : AverageNeighbours(layer);
}

// Replaces a resize that takes the nearest pixel. The new one has no half-pixel centres. If an
// image is enlarged by whole numbers, both repeat each pixel equally often.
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

// Replaces a bilinear resize that has half-pixel centres. If a side becomes `times` as long, a
// plain resize gives the same pixels, but shifted by (times - 1) / 2 pixels. A slice undoes the
// whole pixels of that shift. For the half that may remain, a pool averages neighbours. A side that
// is halved needs only the pool.
void Rephraser::AverageNeighbours(const ResizeLayer& layer) {
  const Shape &image = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;

  // The new layers round to the quantisation of the image, so the result must have the same one.
  if (image.quant != result.quant) return;

  // Get the height and the width after each of the new layers, and the parameters of the pool.
  const auto rows = FindSide(image[Dimensions::H], result[Dimensions::H]);
  const auto columns = FindSide(image[Dimensions::W], result[Dimensions::W]);
  if (!rows || !columns) return;
  const auto sized = [&](uint32_t height, uint32_t width) {
    return WithDims(image, {image[Dimensions::N], height, width, image[Dimensions::C]});
  };

  Tensor* current = layer.GetInput(0);
  const auto resize = [&](const Shape& size, ResizeMode mode) {
    if (size == current->shape) return;
    current = builder_
                  .Create<ResizeLayer>(size, current, mode, /*alignCorners=*/false,
                                       /*halfPixelCenters=*/false)
                  ->GetOutput();
  };

  // If the slice needs pixels from before the first one of the image, repeat that one in front of
  // it. A resize that takes the nearest pixel does so where a side becomes longer by one.
  resize(sized(rows->lengthWithEdge, columns->lengthWithEdge), ResizeMode::kNearest);

  // The plain resize, whose result is cut and averaged.
  resize(sized(rows->resizedLength, columns->resizedLength), layer.mode);
  if (const Shape part = sized(rows->sliceLength, columns->sliceLength); part != current->shape) {
    const Ints begin{0, static_cast<int32_t>(rows->sliceBegin),
                     static_cast<int32_t>(columns->sliceBegin), 0};
    current =
        builder_
            .Create<StridedSliceLayer>(part, {current, MakeVector(begin), MakeVector({1, 1, 1, 1})})
            ->GetOutput();
  }
  Finish(builder_.Create<AvgPool2DLayer>(
      result, current, NNSize{.width = columns->poolWindow, .height = rows->poolWindow},
      NNSize{.width = columns->poolStep, .height = rows->poolStep},
      NNPadding{.top = rows->poolPadding, .left = columns->poolPadding}));
}

}  // namespace quiren::qir
