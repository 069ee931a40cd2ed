#include <cmath>

#include "common/Arithmetic.h"
#include "qir/derivation/Rules.h"

namespace quiren::qir::derivation {
namespace {

constexpr int64_t kUnknown = kDynamic;

void WarnOfUnknownResults(const Layer& layer) {
  LogWarning(
      "{}: output shapes can't be derived from input shapes, dynamic shape is used currently.",
      layer.GetKindName());
}

// The scaling is a quotient of extents: 7 * (29 / 7.0) is a little more than 29.
int64_t Scale(int64_t extent, double scaling) {
  const double scaled = extent * scaling, nearest = std::round(scaled);
  const bool isNearest = std::abs(scaled - nearest) <= 1e-9 * scaled;
  return SaturatingCast<int64_t>(isNearest ? nearest : std::ceil(scaled));
}

template <typename T>
Results DeriveResized(const T& layer, const Dimensions& input, const Dimensions& batch) {
  const bool fits = FixedAt(layer, "input height", input, 1) &&
                    FixedAt(layer, "input width", input, 2) &&
                    Require(layer.heightScaling != kDynamic,
                            "Height Scaling should not be dynamic for shape derivation.") &&
                    Require(layer.widthScaling != kDynamic,
                            "Width Scaling should not be dynamic for shape derivation.");
  if (!fits) return std::nullopt;
  return Answer({{batch[0], Scale(input[1], layer.heightScaling),
                  Scale(input[2], layer.widthScaling), input[3]}});
}

}  // namespace

Results Derive(const BoxNmsLimitLayer& layer, Inputs) {
  WarnOfUnknownResults(layer);
  return Answer({{kUnknown}, {kUnknown, 4}, {kUnknown}, {kUnknown}});
}

Results Derive(const GenerateProposalsLayer& layer, Inputs) {
  WarnOfUnknownResults(layer);
  return Answer({{kUnknown}, {kUnknown, 4}, {kUnknown}});
}

Results Derive(const BboxTransformLayer& layer, Inputs in) {
  if (!HasRank(layer, in[0], 2) || !HasRank(layer, in[1], 2)) return std::nullopt;
  return Answer({{in[0][0], in[1][1]}});
}

Results Derive(const HeatmapMaxKeyLayer& layer, Inputs in) {
  if (!HasRank(layer, in[0], 4) || !Fixed(layer, "input shape", in[0])) return std::nullopt;
  return Answer({{in[0][0], in[0][3]}, {in[0][0], in[0][3], 2}});
}

Results Derive(const RoiAlignLayer& layer, Inputs in) {
  const Dimensions& stored = layer.GetOutput()->shape;
  const bool fits = HasRank(layer, in[0], 4) && HasRank(layer, stored, 4, "output rank") &&
                    Greater(layer, "ROI rank", in[1].GetRank(), 0) &&
                    FixedAt(layer, "output dimensions[i]", stored, 1, 2);
  if (!fits) return std::nullopt;
  return Answer({{in[1][0], stored[1], stored[2], in[0][3]}});
}

Results Derive(const ResizeLayer& layer, Inputs in) {
  if (!HasRank(layer, in[0], 4)) return std::nullopt;
  return DeriveResized(layer, in[0], in[0]);
}

Results Derive(const CropAndResizeLayer& layer, Inputs in) {
  if (!HasRank(layer, in[0], 4) || !HasRank(layer, in[1], 2, "box rank")) return std::nullopt;
  return DeriveResized(layer, in[0], in[1]);
}

}  // namespace quiren::qir::derivation
