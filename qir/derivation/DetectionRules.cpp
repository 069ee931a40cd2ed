#include <cmath>

#include "common/Arithmetic.h"
#include "qir/derivation/Rules.h"

// Layers that detect objects in pictures, or cut out and resize regions of them.

namespace quiren::qir::derivation {
namespace {

constexpr uint32_t H = 1, W = 2;  // axes of a picture
constexpr int64_t kBoxCoordinates = 4;

// How many objects are detected is known only when the network runs.
constexpr int64_t kNumDetected = kDynamic;

void WarnOfUnknownResults(const Layer& layer) {
  LogWarning(
      "{}: output shapes can't be derived from input shapes, dynamic shape is used currently.",
      layer.GetKindName());
}

// Returns the extent of the resized image, rounded up. `scaling` is a quotient of two extents
// and has a rounding error, so a product that is almost an integer is taken for it: 7 * (29 / 7.0)
// is a little more than 29.
int64_t Scale(int64_t extent, double scaling) {
  const double scaled = extent * scaling, nearest = std::round(scaled);
  const bool isNearest = std::abs(scaled - nearest) <= 1e-9 * scaled;
  return SaturatingCast<int64_t>(isNearest ? nearest : std::ceil(scaled));
}

// `input` are the extents of the picture. The first extent of `batch` is the number of results.
template <typename T>
Results DeriveResized(const T& layer, const Dimensions& input, const Dimensions& batch) {
  const bool fits = CheckNotDynamicAt(layer, "input height", input, H) &&
                    CheckNotDynamicAt(layer, "input width", input, W) &&
                    Require(layer.heightScaling != kDynamic,
                            "Height Scaling should not be dynamic for shape derivation.") &&
                    Require(layer.widthScaling != kDynamic,
                            "Width Scaling should not be dynamic for shape derivation.");
  if (!fits) return std::nullopt;
  return MakeResults({{batch[0], Scale(input[1], layer.heightScaling),
                       Scale(input[2], layer.widthScaling), input[3]}});
}

}  // namespace

Results Derive(const BoxNmsLimitLayer& layer, Inputs) {
  WarnOfUnknownResults(layer);
  return MakeResults(
      {{kNumDetected}, {kNumDetected, kBoxCoordinates}, {kNumDetected}, {kNumDetected}});
}

Results Derive(const GenerateProposalsLayer& layer, Inputs) {
  WarnOfUnknownResults(layer);
  return MakeResults({{kNumDetected}, {kNumDetected, kBoxCoordinates}, {kNumDetected}});
}

Results Derive(const BboxTransformLayer& layer, Inputs inputs) {
  const Dimensions &rois = inputs[0], &deltas = inputs[1];
  if (!CheckRank(layer, rois, 2) || !CheckRank(layer, deltas, 2)) return std::nullopt;
  return MakeResults({{rois[0], deltas[1]}});
}

// Each channel of the heat map gives a score and a point with two coordinates.
Results Derive(const HeatmapMaxKeyLayer& layer, Inputs inputs) {
  const Dimensions& input = inputs[0];
  if (!CheckRank(layer, input, 4) || !CheckNotDynamic(layer, "input shape", input)) {
    return std::nullopt;
  }
  return MakeResults({{input[0], input[3]}, {input[0], input[3], 2}});
}

// Height and width of the result don't depend on the input: they are those of the stored result.
Results Derive(const RoiAlignLayer& layer, Inputs inputs) {
  const Dimensions &input = inputs[0], &rois = inputs[1];
  const Dimensions& stored = layer.GetOutput()->shape;
  const bool fits = CheckRank(layer, input, 4) && CheckRank(layer, stored, 4, "output rank") &&
                    CheckGreater(layer, "ROI rank", rois.GetRank(), 0) &&
                    CheckNotDynamicAt(layer, "output dimensions[i]", stored, H, W);
  if (!fits) return std::nullopt;
  return MakeResults({{rois[0], stored[H], stored[W], input[3]}});
}

Results Derive(const ResizeLayer& layer, Inputs inputs) {
  const Dimensions& input = inputs[0];
  if (!CheckRank(layer, input, 4)) return std::nullopt;
  return DeriveResized(layer, input, /*batch=*/input);
}

Results Derive(const CropAndResizeLayer& layer, Inputs inputs) {
  const Dimensions &input = inputs[0], &boxes = inputs[1];
  if (!CheckRank(layer, input, 4) || !CheckRank(layer, boxes, 2, "box rank")) {
    return std::nullopt;
  }
  return DeriveResized(layer, input, /*batch=*/boxes);
}

}  // namespace quiren::qir::derivation
