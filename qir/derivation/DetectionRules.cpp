#include <cmath>

#include "common/Arithmetic.h"
#include "qir/derivation/Rules.h"

// The extents of the results of layers that detect objects in images, or that resize images or
// parts of them.

namespace quiren::qir::derivation {
namespace {

constexpr uint32_t N = 0, H = 1, W = 2, C = 3;  // axes of an image
constexpr int64_t kBoxCoordinates = 4;

// How many objects are detected is known only when the network runs.
constexpr int64_t kNumDetected = kDynamic;

// Logs that the results have dynamic extents, because their number of rows depends on the data.
void WarnOfUnknownResults(const Layer& layer) {
  LogWarning(
      "{}: output shapes can't be derived from input shapes, dynamic shape is used currently.",
      layer.GetKindName());
}

// Returns the extent of a resized image, rounded up. `scaling` is the quotient of two extents and
// has a rounding error: 7 * (29 / 7.0) is a little more than 29. So if the product is almost an
// integer, that integer is the extent.
int64_t Scale(int64_t extent, double scaling) {
  const double scaled = extent * scaling, nearest = std::round(scaled);
  const bool isNearest = std::abs(scaled - nearest) <= 1e-9 * scaled;
  return SaturatingCast<int64_t>(isNearest ? nearest : std::ceil(scaled));
}

// Returns the extents of the result of a ResizeLayer or CropAndResizeLayer whose input has the
// extents `input`. The first extent of `batch` is the number of images in the result.
template <typename T>
ResultExtents DeriveResized(const T& layer, const Dimensions& input, const Dimensions& batch) {
  const bool fits = CheckNotDynamicAt(layer, "input height", input, H) &&
                    CheckNotDynamicAt(layer, "input width", input, W) &&
                    Require(layer.heightScaling != kDynamic,
                            "Height Scaling should not be dynamic for shape derivation.") &&
                    Require(layer.widthScaling != kDynamic,
                            "Width Scaling should not be dynamic for shape derivation.");
  if (!fits) return std::nullopt;
  return MakeResults({{batch[N], Scale(input[H], layer.heightScaling),
                       Scale(input[W], layer.widthScaling), input[C]}});
}

}  // namespace

ResultExtents DeriveExtents(const BoxNmsLimitLayer& layer, InputExtents) {
  WarnOfUnknownResults(layer);
  return MakeResults(
      {{kNumDetected}, {kNumDetected, kBoxCoordinates}, {kNumDetected}, {kNumDetected}});
}

ResultExtents DeriveExtents(const GenerateProposalsLayer& layer, InputExtents) {
  WarnOfUnknownResults(layer);
  return MakeResults({{kNumDetected}, {kNumDetected, kBoxCoordinates}, {kNumDetected}});
}

ResultExtents DeriveExtents(const BboxTransformLayer& layer, InputExtents inputs) {
  const Dimensions &rois = inputs[0], &deltas = inputs[1];
  if (!CheckRank(layer, rois, 2) || !CheckRank(layer, deltas, 2)) return std::nullopt;
  return MakeResults({{rois[0], deltas[1]}});
}

// Returns the extents of the two results: for each channel of a heat map, the highest value, and
// the two coordinates of its place.
ResultExtents DeriveExtents(const HeatmapMaxKeyLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  if (!CheckRank(layer, input, 4) || !CheckNotDynamic(layer, "input shape", input)) {
    return std::nullopt;
  }
  return MakeResults({{input[N], input[C]}, {input[N], input[C], 2}});
}

// Returns the extents of the result, which has an image for each region of interest (ROI). All
// these images have the height and width that were fixed when the network was compiled.
ResultExtents DeriveExtents(const RoiAlignLayer& layer, InputExtents inputs) {
  const Dimensions &input = inputs[0], &rois = inputs[1];
  const Dimensions& stored = layer.GetOutput()->shape;
  const bool fits = CheckRank(layer, input, 4) && CheckRank(layer, stored, 4, "output rank") &&
                    CheckGreater(layer, "ROI rank", rois.GetRank(), 0) &&
                    CheckNotDynamicAt(layer, "output dimensions[i]", stored, H, W);
  if (!fits) return std::nullopt;
  return MakeResults({{rois[0], stored[H], stored[W], input[C]}});
}

ResultExtents DeriveExtents(const ResizeLayer& layer, InputExtents inputs) {
  const Dimensions& input = inputs[0];
  if (!CheckRank(layer, input, 4)) return std::nullopt;
  return DeriveResized(layer, input, /*batch=*/input);
}

ResultExtents DeriveExtents(const CropAndResizeLayer& layer, InputExtents inputs) {
  const Dimensions &input = inputs[0], &boxes = inputs[1];
  if (!CheckRank(layer, input, 4) || !CheckRank(layer, boxes, 2, "box rank")) {
    return std::nullopt;
  }
  return DeriveResized(layer, input, /*batch=*/boxes);
}

}  // namespace quiren::qir::derivation
