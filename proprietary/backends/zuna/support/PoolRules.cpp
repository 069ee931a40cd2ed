/*
 * Tests whether the hardware can run pools, reductions, means, softmax and normalisations, and
 * records reasons in the report where a layer breaks a rule. Need returns whether its condition
 * held, so some checks end early on a failure, while others go on to collect further reasons. For
 * 2-D pools the order matters: windows of one pixel are settled first, then sliding windows, then
 * a window over the whole picture, and larger ones last.
 */
#include <algorithm>

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/Pooling.h"
#include "proprietary/backends/zuna/WindowFit.h"
#include "proprietary/backends/zuna/support/Rules.h"

// Windows that are moved over a picture, and what is worked out over whole axes.

namespace quiren::zuna::V1_X {

using namespace qir;
using compiler::TargetId;

namespace {

constexpr const char kInvalidWindow[] = "filter size or stride is not valid";
constexpr const char kPaddedGlobalPool[] = "global pooling should't have paddding";

// No window may lie beside the picture: there would be nothing to take the largest of.
bool TouchesPicture(uint32_t window, uint32_t before, uint32_t after) {
  // With a window of 3, a padding of 2 passes, since one pixel is still covered, but a padding of
  // 3 fails.
  return std::max(before, after) < window;
}

void CheckWindowFits(const Pool2DBase& layer, LayerReport& report) {
  const NNPadding& padding = layer.padding;
  const auto& [width, height] = layer.filterShape;
  report.Need(
      PoolWindowFits(Dimensions::H, layer) && TouchesPicture(height, padding.top, padding.bottom),
      "invalid padding height: {}", padding);
  report.Need(
      PoolWindowFits(Dimensions::W, layer) && TouchesPicture(width, padding.left, padding.right),
      "invalid padding width: {}", padding);
}

// A window of one pixel takes it as it is. False for other windows.
bool CheckSinglePixel(const Pool2DBase& layer, LayerReport& report) {
  if (layer.filterShape != NNSize{1, 1}) return false;
  const auto& [width, height] = layer.stride;
  // Any padding would fail TouchesPicture too, as 1 < 1 is false. Testing the fit only without
  // padding keeps it from being reported twice.
  if (report.Need(!layer.padding.IsNonZero(), "1x1 pooling should not have padding")) {
    CheckWindowFits(layer, report);
  }
  report.Need(height >= 1, "stride height cannot be smaller than 1 ({})", height);
  report.Need(width >= 1, "stride width cannot be smaller than 1 ({})", width);
  // This means that the case is settled, not that the layer passed, so callers must stop here.
  return true;
}

// The engine squares integers only.
void CheckSquaredTypes(LayerReport& report) {
  report.Need(IsInteger(report.in.type), "L2 pooling cannot support floating point input");
  report.Need(IsInteger(report.out.type), "L2 pooling cannot support floating point output");
}

// Nothing is against the reductions of most axes, but what lies before them is counted in a batch.
void CheckReducedAxes(const ReduceBase& layer, LayerReport& report) {
  const Shape& in = report.in;
  const auto axes = GetConstantValues<int32_t>(layer.GetInput(1));
  const int32_t rank = in.GetRank();
  uint64_t before = 1;
  for (int32_t i = 0; i < rank; ++i) {
    if (llvm::is_contained(axes, i) || llvm::is_contained(axes, i - rank)) {
      report.Need(before < 256, "The size before reduced axis {} cannot exceed 255", i);
    } else {
      // Only extents that stay are multiplied. For the shape {4, 100, 8, 16}, reducing axes 1 and
      // 2 gives 4 for both and passes, but reducing axis 2 alone gives 400 and is rejected.
      before *= in[size_t(i)];
    }
  }
}

void CheckPlaneSize(LayerReport& report) {
  const auto picture = TryNormalizeTo4D(report.in);
  const auto count =
      picture ? Dimensions{(*picture)[0], (*picture)[1], (*picture)[2]}.GetNumElements64()
              : std::nullopt;
  // A picture of 1 x 255 x 257 has 65535 pixels and just passes; 1 x 256 x 256 is one too many. An
  // input without a 4-D form or a known count is rejected as well.
  report.Need(count && *count <= 65535,
              "Cannot support the input of which N * H * W is greater than 65535. Got {}.",
              report.in.dims());
}

// But for symmetric against asymmetric quantisation.
void CheckSameElementType(LayerReport& report) {
  const DataType in = report.in.type, out = report.out.type;
  report.Need(BaseType(in) == BaseType(out) && IsQuantized(in) == IsQuantized(out),
              "The input and output types are not compatible.");
}

}  // namespace

void Check(const Pool2DBase& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(0));
  if (CheckSinglePixel(layer, report)) return;
  CheckWindowFits(layer, report);
  // The limit on padding is for windows that slide, so it isn't tested for global pools.
  if (IsSupportedPool2DWindow(layer, PoolWindowLimits))
    return report.NeedSmallPadding(layer.padding);
  if (IsSupportedGlobalPool2D(layer, PoolWindowLimits)) return;
  if (layer.Is<AvgPool2DLayer>()) return report.Reject(kInvalidWindow);
  // Larger windows are made of smaller ones.
  const auto& [width, height] = layer.stride;
  report.Need(height == 1, "stride height should be 1 due to large filter ({})", height);
  report.Need(width == 1, "stride width should be 1 due to large filter ({})", width);
  // These limits replace those of the engine, since only the smaller windows have to fit it. A
  // window may have an extent from 1 to 65535.
  const auto getLimits = [](bool, const Layer&) { return std::pair(1u, 65535u); };
  report.Need(IsSupportedPool2DWindow(layer, getLimits),
              "unsupported min/max pooling strides or shapes");
}

// An L2 pool must be passed by its own type: as a Pool2DBase, it would skip the test of its types
// and could pass as a large maximum. No smaller windows stand in for a large one here, so it must
// slide or cover the whole picture.
void Check(const L2Pool2DLayer& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(0));
  if (CheckSinglePixel(layer, report)) return;
  CheckWindowFits(layer, report);
  CheckSquaredTypes(report);
  if (IsSupportedPool2DWindow(layer, PoolWindowLimits))
    return report.NeedSmallPadding(layer.padding);
  report.Need(!layer.padding.IsNonZero(), kPaddedGlobalPool);
  report.Need(IsSupportedGlobalPool2D(layer, PoolWindowLimits), kInvalidWindow);
}

void Check(const Pool3DBase& layer, LayerReport& report) {
  const NNPadding3D& padding = layer.padding;
  const NNSize3D& stride = layer.stride;
  const bool isPadded = padding != NNPadding3D{};
  const auto& [depth, height, width] = layer.filterShape;
  const struct {
    const char* name;
    VolumeAxis axis;
    uint32_t window, stride, before, after;
  } axes[] = {{"depth", VolumeAxis::kDepth, depth, stride.depth, padding.front, padding.back},
              {"height", VolumeAxis::kHeight, height, stride.height, padding.top, padding.bottom},
              {"width", VolumeAxis::kWidth, width, stride.width, padding.left, padding.right}};
  for (const auto& a : axes) {
    report.Need(Pool3DWindowFits(a.axis, layer) && TouchesPicture(a.window, a.before, a.after),
                "invalid padding {}: {}", a.name, padding);
  }
  // Unlike in 2-D, the fit was tested before this case, so padding gives a reason for each padded
  // axis and one more here.
  if (layer.filterShape == NNSize3D{1, 1, 1}) {
    report.Need(!isPadded, "1x1x1 pooling should not have padding");
    for (const auto& a : axes) {
      report.Need(a.stride >= 1, "stride {} cannot be smaller than 1 ({})", a.name, a.stride);
    }
    return;
  }
  if (layer.Is<L2Pool3DLayer>()) CheckSquaredTypes(report);
  // Only averages are held to the engine's window limits. Other kinds go on to the padding test
  // below, whatever size their window has.
  if (layer.Is<AvgPool3DLayer>() && !IsSupportedPool3DWindow(layer, PoolWindowLimits)) {
    report.Need(!isPadded, kPaddedGlobalPool);
    report.Need(IsSupportedGlobalPool3D(layer, PoolWindowLimits), kInvalidWindow);
    return;
  }
  const std::pair<const char*, uint32_t> sides[] = {
      {"front", padding.front},   {"back", padding.back}, {"top", padding.top},
      {"bottom", padding.bottom}, {"left", padding.left}, {"right", padding.right}};
  for (const auto& [side, amount] : sides) {
    report.Need(amount < 16, "invalid padding.{}: {}", side, amount);
  }
}

void Check(const ReduceBase& layer, LayerReport& report) {
  // Too few channels end the check before the axes are looked at: 4 are rejected, 5 pass.
  if (report.generation.isZuna15Or17 &&
      !report.Need(report.out.Back() > 4, "The output channel cannot less equal than 4")) {
    return;
  }
  CheckReducedAxes(layer, report);
}

void Check(const MeanLayer& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(0));
  const auto& expansion = report.GetExpansion();
  if (!expansion) {
    const auto picture = TryNormalizeTo4D(report.in);
    constexpr uint32_t kMostPixels = 262144;
    // The product needs 64 bits: 65536 x 65536 would wrap to 0 in 32 bits and miss this reason. A
    // picture of 512 x 512 is exactly at the limit and gets the general reasons below instead.
    if (picture && uint64_t{(*picture)[1]} * (*picture)[2] > kMostPixels) {
      return report.Reject("The H * W should be less than {}.", kMostPixels);
    }
    report.Reject("This Mean cannot be mapped to AvgPooling.");
    report.Reject("Support axis on height and width, [1, 2] with 4D input.");
    if (report.target >= TargetId::ZUNA_2_0) {
      report.Reject("Support axis on channel, [3] with 4D input.");
    }
    return;
  }
  report.NeedReshapes("Mean", 65535);
}

void Check(const SoftMaxLayer& layer, LayerReport& report) {
  if (!report.Need(report.target >= TargetId::ZUNA_2_0,
                   "SoftMax is supported for ZUNA 2.0 and later.")) {
    return;
  }
  report.NeedBatchBelow256(layer.GetInput(0));
  report.Need(layer.axis + 1 == report.in.GetRank(), "softmax axis  ({})", layer.axis);
  CheckSameElementType(report);
  CheckPlaneSize(report);
  report.Need(!report.in.IsQuantized() || report.in.GetScale() <= 0.3f || report.options.aggressive,
              "Large scale quant Softmax may have accuracy issue. Try --opt-aggressive?");
}

void Check(const LayerNormLayer& layer, LayerReport& report) {
  if (!report.Need(report.target >= TargetId::ZUNA_2_0,
                   "LayerNorm is supported for ZUNA 2.0 and later.")) {
    return;
  }
  report.NeedBatchBelow256(layer.GetInput(0));
  const auto needLast = [&](const char* name, int32_t axis) {
    // Only -1 is taken for the last axis, so even 3 is rejected for rank 4. The cast makes the
    // message show -2 as 4294967294.
    report.Need(axis == -1, "begin {} axis  ({})", name, static_cast<uint32_t>(axis));
  };
  needLast("norm", layer.beginNormAxis);
  needLast("params", layer.beginParamsAxis);
  CheckSameElementType(report);
  CheckPlaneSize(report);
}

void Check(const InstanceNormLayer& layer, LayerReport& report) {
  if (!report.Need(report.target >= TargetId::ZUNA_2_0,
                   "InstanceNorm is supported for ZUNA 2.0 and later.")) {
    return;
  }
  report.NeedBatchBelow256(layer.GetInput(0));
  // This is stricter than CheckSameElementType, which lets symmetric and asymmetric quantisation
  // mix.
  report.Need(report.in.type == report.out.type, "");
}

}  // namespace quiren::zuna::V1_X
