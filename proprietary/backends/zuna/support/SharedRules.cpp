#include "proprietary/backends/zuna/support/SharedRules.h"

#include <algorithm>

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/WindowFit.h"
#include "qir/LayerQueries.h"
#include "qir/ShapeDerivation.h"

namespace quiren::zuna {

using namespace qir;

namespace {

constexpr const char kInvalidWindow[] = "filter size or stride is not valid";
constexpr const char kPaddedGlobalPool[] = "global pooling should't have paddding";

// Returns whether every window contains pixels, and not only padding, of which there is no maximum
// or average. `before` and `after` are the padding on both sides, along one axis.
bool HasPixelsInWindows(uint32_t window, uint32_t before, uint32_t after) {
  return std::max(before, after) < window;
}

void CheckWindowFits(const Pool2DBase& layer, LayerReport& report) {
  const NNPadding& padding = layer.padding;
  const auto& [width, height] = layer.filterShape;
  report.Need(PoolWindowFits(Dimensions::H, layer) &&
                  HasPixelsInWindows(height, padding.top, padding.bottom),
              "invalid padding height: {}", padding);
  report.Need(PoolWindowFits(Dimensions::W, layer) &&
                  HasPixelsInWindows(width, padding.left, padding.right),
              "invalid padding width: {}", padding);
}

// Checks a pool with a window of one pixel, which only copies pixels. Returns false for other
// windows.
bool CheckSinglePixel(const Pool2DBase& layer, LayerReport& report) {
  if (layer.filterShape != NNSize{1, 1}) return false;
  const auto& [width, height] = layer.stride;
  if (report.Need(!layer.padding.IsNonZero(), "1x1 pooling should not have padding")) {
    CheckWindowFits(layer, report);
  }
  report.Need(height >= 1, "stride height cannot be smaller than 1 ({})", height);
  report.Need(width >= 1, "stride width cannot be smaller than 1 ({})", width);
  return true;
}

// L2 pools square their operand, which the engine can only do with integers.
void CheckSquaredTypes(LayerReport& report) {
  report.Need(IsInteger(report.in.type), "L2 pooling cannot support floating point input");
  report.Need(IsInteger(report.out.type), "L2 pooling cannot support floating point output");
}

}  // namespace

void CheckWindow(const Pool2DBase& layer, LayerReport& report, const PoolingLimits& limits) {
  if (CheckSinglePixel(layer, report)) return;
  CheckWindowFits(layer, report);
  if (IsSupportedPool2DWindow(layer, limits)) return report.NeedSmallPadding(layer.padding);
  if (IsSupportedGlobalPool2D(layer, limits)) return;
  if (layer.Is<AvgPool2DLayer>()) return report.Reject(kInvalidWindow);

  // Max and min pools with larger windows are replaced by several pools with smaller ones.
  const auto& [width, height] = layer.stride;
  report.Need(height == 1, "stride height should be 1 due to large filter ({})", height);
  report.Need(width == 1, "stride width should be 1 due to large filter ({})", width);
  const auto getCascadeLimits = [](bool, const Layer&) { return std::pair(1u, 65535u); };
  report.Need(IsSupportedPool2DWindow(layer, getCascadeLimits),
              "unsupported min/max pooling strides or shapes");
}

void CheckWindow(const L2Pool2DLayer& layer, LayerReport& report, const PoolingLimits& limits) {
  if (CheckSinglePixel(layer, report)) return;
  CheckWindowFits(layer, report);
  CheckSquaredTypes(report);
  if (IsSupportedPool2DWindow(layer, limits)) return report.NeedSmallPadding(layer.padding);
  report.Need(!layer.padding.IsNonZero(), kPaddedGlobalPool);
  report.Need(IsSupportedGlobalPool2D(layer, limits), kInvalidWindow);
}

void CheckWindow(const Pool3DBase& layer, LayerReport& report, const PoolingLimits& limits,
                 bool canCascade) {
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
    report.Need(Pool3DWindowFits(a.axis, layer) && HasPixelsInWindows(a.window, a.before, a.after),
                "invalid padding {}: {}", a.name, padding);
  }
  if (layer.filterShape == NNSize3D{1, 1, 1}) {
    report.Need(!isPadded, "1x1x1 pooling should not have padding");
    for (const auto& a : axes) {
      report.Need(a.stride >= 1, "stride {} cannot be smaller than 1 ({})", a.name, a.stride);
    }
    return;
  }
  if (layer.Is<L2Pool3DLayer>()) CheckSquaredTypes(report);
  if (!canCascade && !IsSupportedPool3DWindow(layer, limits)) {
    report.Need(!isPadded, kPaddedGlobalPool);
    report.Need(IsSupportedGlobalPool3D(layer, limits), kInvalidWindow);
    return;
  }
  const std::pair<const char*, uint32_t> sides[] = {
      {"front", padding.front},   {"back", padding.back}, {"top", padding.top},
      {"bottom", padding.bottom}, {"left", padding.left}, {"right", padding.right}};
  constexpr uint32_t kPaddingEnd = 16;  // a command has four bits for each side
  for (const auto& [side, amount] : sides) {
    report.Need(amount < kPaddingEnd, "invalid padding.{}: {}", side, amount);
  }
}

void CheckWindow(const TransposeConv2DLayer& layer, LayerReport& report) {
  const NNPadding& padding = layer.padding;
  const Shape& filter = layer.GetInput(1)->shape;
  const auto needLessThanFilter = [&](const char* side, uint32_t amount, const char* extentName,
                                      uint32_t extent) {
    report.Need(amount < extent, "The number of {} padding should be smaller than filter {}.", side,
                extentName);
  };
  needLessThanFilter("top", padding.top, "height", filter[Dimensions::H]);
  needLessThanFilter("bottom", padding.bottom, "height", filter[Dimensions::H]);
  needLessThanFilter("left", padding.left, "width", filter[Dimensions::W]);
  needLessThanFilter("right", padding.right, "width", filter[Dimensions::W]);
  if (!report.IsSupported()) return;

  // The model may state a result with some more rows and columns than the windows produce, but with
  // fewer than another window would add.
  const NNSize& stride = layer.stride;
  const auto derived = DeriveOutputShapes(layer);
  if (!report.Need(derived.has_value(), "invalid padding height: {}", padding)) return;
  const uint32_t extraRows = report.out[Dimensions::H] - derived->front()[Dimensions::H];
  const uint32_t extraColumns = report.out[Dimensions::W] - derived->front()[Dimensions::W];
  report.Need(extraRows < stride.height, "invalid padding height: {}", padding);
  report.Need(extraColumns < stride.width, "invalid padding width: {}", padding);

  // The accelerator runs a plain convolution over the spread input, whose padding must fit a
  // command. The extra rows and columns need more of it.
  NNPadding plainPadding = GetComplementPadding(layer);
  plainPadding.bottom += extraRows;
  plainPadding.right += extraColumns;
  report.NeedSmallPadding(plainPadding);
}

void CheckRows(const SoftMaxLayer& layer, LayerReport& report) {
  report.Need(layer.axis + 1 == report.in.GetRank(), "softmax axis  ({})", layer.axis);
  report.NeedSameElementType();
  report.NeedCountableRows();
  constexpr float kMaxPreciseScale = 0.3f;
  report.Need(!report.in.IsQuantized() || report.in.GetScale() <= kMaxPreciseScale ||
                  report.options.aggressive,
              "Large scale quant Softmax may have accuracy issue. Try --opt-aggressive?");
}

void CheckRows(const LayerNormLayer& layer, LayerReport& report) {
  const auto needLast = [&](const char* name, int32_t axis) {
    report.Need(axis == -1, "begin {} axis  ({})", name, static_cast<uint32_t>(axis));
  };
  needLast("norm", layer.beginNormAxis);
  needLast("params", layer.beginParamsAxis);
  report.NeedSameElementType();
  report.NeedCountableRows();
}

void CheckStates(const QLSTMLayer& layer, LayerReport& report) {
  constexpr uint32_t kInput = 0, kInputGateBias = 9, kCellState = 13, kPreviousOutput = 14;
  const uint32_t batch = report.in[0], cells = layer.GetInput(kInputGateBias)->shape.Back();
  // Returns whether a tensor has `batch` rows, however many axes it has.
  const auto hasRows = [batch](const Tensor* tensor, uint32_t columns) {
    const Dimensions& dims = tensor->shape;
    return dims[0] == batch && dims.Back() == columns &&
           dims.GetNumElements64() == uint64_t{batch} * columns;
  };
  report.Need(
      hasRows(layer.GetInput(kInput), report.in.Back()) &&
          llvm::all_of(std::initializer_list<const Tensor*>{layer.GetInput(kCellState),
                                                            layer.GetInput(kPreviousOutput),
                                                            layer.GetOutput(0), layer.GetOutput(1)},
                       [&](const Tensor* state) { return hasRows(state, cells); }),
      "the shapes of states and outputs should be {}", Dimensions{batch, cells});
}

void CheckMovement(const MirrorPadLayer& layer, LayerReport& report) {
  if (!report.Need(report.out.GetRank() == 4, "must be 4D tensor")) return;
  const auto paddings = GetConstantValues<int32_t>(layer.GetInput(1));  // two for each axis
  for (size_t axis : {Dimensions::N, Dimensions::C}) {
    report.Need(paddings[2 * axis] == 0 && paddings[2 * axis + 1] == 0,
                "Only support MirrorPad on height and width direction");
  }
}

void CheckMovement(const StridedSliceLayer& layer, LayerReport& report) {
  const auto strides = GetConstantValues<int32_t>(layer.GetInput(2));
  report.Need(strides.back() == 1, "Last stride size should be equal to 1");
  for (int32_t stride : strides) {
    report.Need(stride >= 1, "stride data should be greater than or equal to 1 ({})",
                static_cast<uint32_t>(stride));
  }
}

void CheckMovement(const ReverseLayer& layer, LayerReport& report) {
  const int32_t rank = report.out.GetRank();
  uint32_t seenAxes = 0;  // a bit for each axis, counted from the end
  for (int32_t axis : GetConstantValues<int32_t>(layer.GetInput(1))) {
    const int32_t fromEnd = axis < 0 ? -axis : rank - axis;
    report.Need(fromEnd == 2 || fromEnd == 3, "Only supports reverse in height or width direction");
    report.Need(!(seenAxes & 1 << fromEnd), "Only supports reverse in each direction once");
    seenAxes |= 1 << fromEnd;
  }
}

void CheckBoxes(const CropAndResizeLayer& layer, LayerReport& report) {
  const auto boxes = GetConstantValues<float>(layer.GetInput(1));
  const auto images = GetConstantValues<int32_t>(layer.GetInput(2));  // the batch index of each box
  for (size_t i = 0; i < boxes.size() / 4; ++i) {
    const float y1 = boxes[4 * i], x1 = boxes[4 * i + 1], y2 = boxes[4 * i + 2],
                x2 = boxes[4 * i + 3];
    const std::pair<bool, const char*> rules[] = {
        {x2 > x1, "X2 must be larger than X1"},
        {y2 > y1, "Y2 must be larger than Y1"},
        {x1 >= 0, "X1 and X2 must be greater than or equal to 0"},
        {y1 >= 0, "Y1 and Y2 must be greater than or equal to 0"},
        {x2 <= 1, "X1 and X2 must be smaller than or equal to 1"},
        {y2 <= 1, "Y1 and Y2 must be smaller than or equal to 1"}};
    for (const auto& [holds, reason] : rules) report.Need(holds, "{} (boxId={})", reason, i);
  }
  const int64_t batch = report.in[Dimensions::N];
  for (size_t i = 0; i < images.size(); ++i) {
    report.Need(images[i] >= 0 && images[i] < batch,
                "Box index must be in the range [0, {}) (boxId={})", batch, i);
  }
}

}  // namespace quiren::zuna
