#include "qir/Rewrite.h"
#include "qir/passes/Rephraser.h"

namespace quiren::qir {
namespace {

// Describes how the height or the width of an image is resized with half-pixel centres, by layers
// that don't have them: a plain resize, a slice of what it returns, and a pool that averages
// neighbours.
//
// When a side becomes `times` as long, pixel i of the result is pixel i - (times - 1) / 2 of a
// plain resize. So the first pixels lie before those of the plain resize, and the image gets an
// edge in front: its first pixel once more. If `times` is even, each pixel of the result lies in
// the middle between two of the plain resize, and is their average.
struct Side {
  uint32_t edged;                  // length of the image, with the edge if it needs one
  uint32_t larger;                 // length after the plain resize
  uint32_t begin, part;            // beginning and length of the slice
  uint32_t window, step, padding;  // of the pool
};

// Returns std::nullopt unless the side is halved or becomes a whole number of times as long.
std::optional<Side> FindSide(uint32_t length, uint32_t result) {
  if (length == 1) return Side{1, result, 0, result, 1, 1, 0};  // all pixels are equal
  if (length == 2 * result) return Side{length, length, 0, length, 2, 2, 0};
  const uint32_t times = result / length, window = times % 2 == 0 ? 2 : 1;
  if (times * length != result) return {};
  // A doubled side begins half a pixel earlier. Padding suffices as its edge, because average pools
  // leave padding out.
  if (times <= 2) return Side{length, result, 0, result, window, 1, window - 1};
  return Side{length + 1, result + times, (times + 1) / 2, result + window - 1, window, 1, 0};
}

}  // namespace

void Rephraser::VisitResizeLayer(const ResizeLayer& layer) {
  if (!layer.halfPixelCenters || layer.alignCorners) return;
  layer.mode == ResizeMode::kNearest ? RepeatPixels(layer) : AverageNeighbours(layer);
}

// If an image is enlarged by whole numbers, a resize to the nearest pixel repeats each pixel.
// Half-pixel centres then make no difference. With more than 40 repetitions, the scale may be
// rounded so that a plain resize takes a wrong pixel.
void Rephraser::RepeatPixels(const ResizeLayer& layer) {
  const Shape &image = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  const auto repeats = [&](uint32_t axis) {
    return result[axis] % image[axis] == 0 && result[axis] / image[axis] <= 40;
  };
  if (!repeats(Dimensions::H) || !repeats(Dimensions::W)) return;
  Finish(builder_.Create<ResizeLayer>(result, layer.GetInput(0), layer.mode, /*alignCorners=*/false,
                                      /*halfPixelCenters=*/false));
}

// Replaces a bilinear resize as Side describes it.
void Rephraser::AverageNeighbours(const ResizeLayer& layer) {
  const Shape &image = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  // The new layers round to the quantisation of the image, which must not be coarser than the
  // result's.
  if (image.quant != result.quant) return;
  const auto rows = FindSide(image[Dimensions::H], result[Dimensions::H]);
  const auto columns = FindSide(image[Dimensions::W], result[Dimensions::W]);
  if (!rows || !columns) return;
  const auto sized = [&](uint32_t height, uint32_t width) {
    return WithDims(image, {image[Dimensions::N], height, width, image[Dimensions::C]});
  };
  Tensor* picture = layer.GetInput(0);
  const auto resize = [&](const Shape& size, ResizeMode mode) {
    if (size == picture->shape) return;
    picture = builder_
                  .Create<ResizeLayer>(size, picture, mode, /*alignCorners=*/false,
                                       /*halfPixelCenters=*/false)
                  ->GetOutput();
  };
  // A resize to the nearest pixel adds the edge: in a side that becomes longer by one, the first
  // pixel is the nearest twice.
  resize(sized(rows->edged, columns->edged), ResizeMode::kNearest);
  resize(sized(rows->larger, columns->larger), layer.mode);
  if (const Shape part = sized(rows->part, columns->part); part != picture->shape) {
    const Ints begin{0, static_cast<int32_t>(rows->begin), static_cast<int32_t>(columns->begin), 0};
    picture =
        builder_
            .Create<StridedSliceLayer>(part, {picture, MakeVector(begin), MakeVector({1, 1, 1, 1})})
            ->GetOutput();
  }
  Finish(builder_.Create<AvgPool2DLayer>(
      result, picture, NNSize{.width = columns->window, .height = rows->window},
      NNSize{.width = columns->step, .height = rows->step},
      NNPadding{.top = rows->padding, .left = columns->padding}));
}

}  // namespace quiren::qir
