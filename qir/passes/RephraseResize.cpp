#include "qir/Rewrite.h"
#include "qir/passes/Rephraser.h"

namespace quiren::qir {
namespace {

// How a side is halved, or becomes a whole number of times as long, with half-pixel centres. A
// longer one has the pixels of a plain resize, but begins (times - 1) / 2 of them earlier. Where
// that is no whole number, each lies in the middle of two.
struct Side {
  uint32_t edged;                  // the image, with its first pixel twice if it needs an edge
  uint32_t larger;                 // what a plain resize makes of that
  uint32_t begin, part;            // what is needed of it
  uint32_t window, step, padding;  // of the pool that averages neighbours
};
std::optional<Side> FindSide(uint32_t length, uint32_t result) {
  if (length == 1) return Side{1, result, 0, result, 1, 1, 0};  // all pixels are that one
  if (length == 2 * result) return Side{length, length, 0, length, 2, 2, 0};
  const uint32_t times = result / length, window = times % 2 == 0 ? 2 : 1;
  if (times * length != result) return {};
  // A doubled one begins half a pixel earlier: in the padding, which pools leave out.
  if (times <= 2) return Side{length, result, 0, result, window, 1, window - 1};
  return Side{length + 1, result + times, (times + 1) / 2, result + window - 1, window, 1, 0};
}

}  // namespace

void Rephraser::VisitResizeLayer(const ResizeLayer& layer) {
  if (!layer.halfPixelCenters || layer.alignCorners) return;
  layer.mode == ResizeMode::kNearest ? RepeatPixels(layer) : AverageNeighbours(layer);
}

// Where each pixel is repeated, it is the nearest by its middle and by its corner. Beyond 40 times,
// a scale in floats may miss the corner.
void Rephraser::RepeatPixels(const ResizeLayer& layer) {
  const Shape &image = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  const auto repeats = [&](uint32_t axis) {
    return result[axis] % image[axis] == 0 && result[axis] / image[axis] <= 40;
  };
  if (!repeats(Dimensions::H) || !repeats(Dimensions::W)) return;
  Finish(builder_.Create<ResizeLayer>(result, layer.GetInput(0), layer.mode, false, false));
}

void Rephraser::AverageNeighbours(const ResizeLayer& layer) {
  const Shape &image = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  if (image.quant != result.quant) return;  // layers in between round to the image's steps
  const auto rows = FindSide(image[Dimensions::H], result[Dimensions::H]);
  const auto columns = FindSide(image[Dimensions::W], result[Dimensions::W]);
  if (!rows || !columns) return;
  const auto sized = [&](uint32_t height, uint32_t width) {
    return WithDims(image, {image[Dimensions::N], height, width, image[Dimensions::C]});
  };
  Tensor* picture = layer.GetInput(0);
  const auto resize = [&](const Shape& size, ResizeMode mode) {
    if (size == picture->shape) return;
    picture = builder_.Create<ResizeLayer>(size, picture, mode, false, false)->GetOutput();
  };
  // In a side that grows by one, the first pixel is the nearest twice.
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
