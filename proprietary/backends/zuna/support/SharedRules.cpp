#include "proprietary/backends/zuna/support/SharedRules.h"

#include <algorithm>
#include <array>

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

// Rejects the pool if its padding and window don't fit the extents of its result, or if a window
// would only see padding.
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

// One axis of a 3-D pool: its window, and the padding on both sides.
struct VolumePoolAxis {
  const char* name;
  VolumeAxis axis;
  uint32_t window, stride, before, after;
};
std::array<VolumePoolAxis, 3> GetAxes(const Pool3DBase& layer) {
  const auto& [depth, height, width] = layer.filterShape;
  const NNSize3D& stride = layer.stride;
  const NNPadding3D& padding = layer.padding;
  return {{{"depth", VolumeAxis::kDepth, depth, stride.depth, padding.front, padding.back},
           {"height", VolumeAxis::kHeight, height, stride.height, padding.top, padding.bottom},
           {"width", VolumeAxis::kWidth, width, stride.width, padding.left, padding.right}}};
}

// Rejects the 3-D pool if its padding and window don't fit the extents of its result, or if a
// window would only see padding.
void CheckWindowFits(const Pool3DBase& layer, LayerReport& report) {
  for (const VolumePoolAxis& a : GetAxes(layer)) {
    report.Need(Pool3DWindowFits(a.axis, layer) && HasPixelsInWindows(a.window, a.before, a.after),
                "invalid padding {}: {}", a.name, layer.padding);
  }
}

// Checks a 3-D pool with a window of one pixel, which only copies pixels. Returns false for other
// windows.
bool CheckSinglePixel(const Pool3DBase& layer, LayerReport& report) {
  if (layer.filterShape != NNSize3D{1, 1, 1}) return false;
  report.Need(layer.padding == NNPadding3D{}, "1x1x1 pooling should not have padding");
  for (const VolumePoolAxis& a : GetAxes(layer)) {
    report.Need(a.stride >= 1, "stride {} cannot be smaller than 1 ({})", a.name, a.stride);
  }
  return true;
}

// The padding on each side must fit into the four bits that a command has for it.
void NeedSmallPadding(const NNPadding3D& padding, LayerReport& report) {
  const std::pair<const char*, uint32_t> sides[] = {
      {"front", padding.front},   {"back", padding.back}, {"top", padding.top},
      {"bottom", padding.bottom}, {"left", padding.left}, {"right", padding.right}};
  constexpr uint32_t kPaddingEnd = 16;
  for (const auto& [side, amount] : sides) {
    report.Need(amount < kPaddingEnd, "invalid padding.{}: {}", side, amount);
  }
}

// L2 pools square their operand, which the engine can only do with integers.
void CheckSquaredTypes(LayerReport& report) {
  report.Need(IsInteger(report.input.type), "L2 pooling cannot support floating point input");
  report.Need(IsInteger(report.output.type), "L2 pooling cannot support floating point output");
}

}  // namespace

// Records in `report` why the accelerator can't run this average, maximum or minimum, if it can't.
// `limits` says which windows its pooling engine takes. The engine can move a small window over the
// image, or cover the whole image with one.
void CheckWindow(const Pool2DBase& layer, LayerReport& report, const PoolingLimits& limits) {
  if (CheckSinglePixel(layer, report)) return;
  CheckWindowFits(layer, report);

  // Either mode of the engine may do.
  if (IsSupportedPool2DWindow(layer, limits)) return report.NeedSmallPadding(layer.padding);
  if (IsSupportedGlobalPool2D(layer, limits)) return;

  if (layer.Is<AvgPool2DLayer>()) return report.Reject(kInvalidWindow);

  // A maximum or minimum over a larger window is computed by several pools with smaller windows,
  // but only if its stride is 1.
  const auto& [width, height] = layer.stride;
  report.Need(height == 1, "stride height should be 1 due to large filter ({})", height);
  report.Need(width == 1, "stride width should be 1 due to large filter ({})", width);
  const auto allowLargeWindows = [](bool, const Layer&) { return std::pair(1u, 65535u); };
  report.Need(IsSupportedPool2DWindow(layer, allowLargeWindows),
              "unsupported min/max pooling strides or shapes");
}

// Records in `report` why the accelerator can't run an L2 pool, the root of a mean of squares, if
// it can't. `limits` says which windows its pooling engine takes.
void CheckWindow(const L2Pool2DLayer& layer, LayerReport& report, const PoolingLimits& limits) {
  if (CheckSinglePixel(layer, report)) return;
  CheckWindowFits(layer, report);
  CheckSquaredTypes(report);
  if (IsSupportedPool2DWindow(layer, limits)) return report.NeedSmallPadding(layer.padding);

  // A window that is too large to be moved must cover the whole image.
  report.Need(!layer.padding.IsNonZero(), kPaddedGlobalPool);
  report.Need(IsSupportedGlobalPool2D(layer, limits), kInvalidWindow);
}

// Records in `report` why the accelerator can't pool a volume with this window, stride and padding,
// if it can't. `limits` says which windows its pooling engine takes. If `canCascade`, several pools
// with smaller windows can replace one with a larger window.
void CheckWindow(const Pool3DBase& layer, LayerReport& report, const PoolingLimits& limits,
                 bool canCascade) {
  CheckWindowFits(layer, report);

  // For a window of one pixel, CheckSinglePixel has checked all other rules.
  if (CheckSinglePixel(layer, report)) return;
  if (layer.Is<L2Pool3DLayer>()) CheckSquaredTypes(report);

  // Several pools in turn can move a window of any size.
  const bool canMoveWindow = canCascade || IsSupportedPool3DWindow(layer, limits);
  if (canMoveWindow) return NeedSmallPadding(layer.padding, report);

  // A window that is too large to be moved must cover the whole volume.
  report.Need(layer.padding == NNPadding3D{}, kPaddedGlobalPool);
  report.Need(IsSupportedGlobalPool3D(layer, limits), kInvalidWindow);
}

// The padding on each side must be smaller than the filter.
static void NeedPaddingBelowFilter(const NNPadding& padding, const Shape& filter,
                                   LayerReport& report) {
  const auto needLessThanFilter = [&](const char* side, uint32_t amount, const char* extentName,
                                      uint32_t extent) {
    report.Need(amount < extent, "The number of {} padding should be smaller than filter {}.", side,
                extentName);
  };
  needLessThanFilter("top", padding.top, "height", filter[Dimensions::H]);
  needLessThanFilter("bottom", padding.bottom, "height", filter[Dimensions::H]);
  needLessThanFilter("left", padding.left, "width", filter[Dimensions::W]);
  needLessThanFilter("right", padding.right, "width", filter[Dimensions::W]);
}

// Records in `report` why the accelerator can't run a transposed convolution with this padding or
// with results of these extents, if it can't. Such a convolution enlarges an image: it spreads the
// pixels of the input, and inserts stride - 1 zeros between two of them.
void CheckWindow(const TransposeConv2DLayer& layer, LayerReport& report) {
  constexpr uint32_t kFilter = 1;  // operand
  const NNPadding& padding = layer.padding;
  NeedPaddingBelowFilter(padding, layer.GetInput(kFilter)->shape, report);
  if (!report.IsSupported()) return;

  // The model may state a result with more rows and columns than the windows produce, but at most
  // stride - 1 more.
  const NNSize& stride = layer.stride;
  const auto derived = DeriveOutputShapes(layer);
  if (!report.Need(derived.has_value(), "invalid padding height: {}", padding)) return;
  const uint32_t extraRows = report.output[Dimensions::H] - derived->front()[Dimensions::H];
  const uint32_t extraColumns = report.output[Dimensions::W] - derived->front()[Dimensions::W];
  report.Need(extraRows < stride.height, "invalid padding height: {}", padding);
  report.Need(extraColumns < stride.width, "invalid padding width: {}", padding);

  // The accelerator runs a plain convolution over the spread input, whose padding must fit a
  // command. The extra rows and columns need more of it.
  NNPadding plainPadding = GetComplementPadding(layer);
  plainPadding.bottom += extraRows;
  plainPadding.right += extraColumns;
  report.NeedSmallPadding(plainPadding);
}

// Rejects a softmax that doesn't work on the last axis, has too many rows, changes the element type
// or reads numbers with too large a scale.
void CheckRows(const SoftMaxLayer& layer, LayerReport& report) {
  report.Need(layer.axis + 1 == report.input.GetRank(), "softmax axis  ({})", layer.axis);
  report.NeedSameElementType();
  report.NeedCountableRows();

  // With a larger scale, the result may not be precise enough. The caller can accept that.
  constexpr float kMaxPreciseScale = 0.3f;
  report.Need(!report.input.IsQuantized() || report.input.GetScale() <= kMaxPreciseScale ||
                  report.options.aggressive,
              "Large scale quant Softmax may have accuracy issue. Try --opt-aggressive?");
}

// Rejects a layer normalisation that doesn't work on the last axis, has too many rows or changes
// the element type.
void CheckRows(const LayerNormLayer& layer, LayerReport& report) {
  const auto needLast = [&](const char* name, int32_t axis) {
    report.Need(axis == -1, "begin {} axis  ({})", name, static_cast<uint32_t>(axis));
  };
  needLast("norm", layer.beginNormAxis);
  needLast("params", layer.beginParamsAxis);
  report.NeedSameElementType();
  report.NeedCountableRows();
}

// Rejects a recurrent layer if a state or an output has other extents than a row for each element
// of the batch, and a column for each cell. The input must also have one row for each element.
void CheckStates(const QLSTMLayer& layer, LayerReport& report) {
  constexpr uint32_t kInput = 0, kInputGateBias = 9, kCellState = 13, kPreviousOutput = 14;
  const uint32_t batch = report.input[0], cells = layer.GetInput(kInputGateBias)->shape.Back();

  // Returns whether a tensor has `batch` rows, however many axes it has.
  const auto hasRows = [batch](const Tensor* tensor, uint32_t columns) {
    const Dimensions& dims = tensor->shape;
    return dims[0] == batch && dims.Back() == columns &&
           dims.GetNumElements64() == uint64_t{batch} * columns;
  };

  const Tensor* const states[] = {layer.GetInput(kCellState), layer.GetInput(kPreviousOutput),
                                  layer.GetOutput(0), layer.GetOutput(1)};
  report.Need(hasRows(layer.GetInput(kInput), report.input.Back()) &&
                  llvm::all_of(states, [&](const Tensor* state) { return hasRows(state, cells); }),
              "the shapes of states and outputs should be {}", Dimensions{batch, cells});
}

// Rejects the layer if it pads other axes than height and width, or if its result doesn't have four
// axes.
void CheckMovement(const MirrorPadLayer& layer, LayerReport& report) {
  if (!report.Need(report.output.GetRank() == 4, "must be 4D tensor")) return;
  const auto paddings = GetConstantValues<int32_t>(layer.GetInput(1));  // two for each axis
  for (size_t axis : {Dimensions::N, Dimensions::C}) {
    report.Need(paddings[2 * axis] == 0 && paddings[2 * axis + 1] == 0,
                "Only support MirrorPad on height and width direction");
  }
}

// Rejects the layer if it goes through an axis backwards, or leaves out channels between those that
// it takes.
void CheckMovement(const StridedSliceLayer& layer, LayerReport& report) {
  const auto strides = GetConstantValues<int32_t>(layer.GetInput(2));
  report.Need(strides.back() == 1, "Last stride size should be equal to 1");
  for (int32_t stride : strides) {
    report.Need(stride >= 1, "stride data should be greater than or equal to 1 ({})",
                static_cast<uint32_t>(stride));
  }
}

// Rejects the layer if it reverses other axes than height and width, or one of these twice.
void CheckMovement(const ReverseLayer& layer, LayerReport& report) {
  const int32_t rank = report.output.GetRank();
  uint32_t seenAxes = 0;  // a bit for each axis, counted from the end
  for (int32_t axis : GetConstantValues<int32_t>(layer.GetInput(1))) {
    const int32_t fromEnd = axis < 0 ? -axis : rank - axis;
    report.Need(fromEnd == 2 || fromEnd == 3, "Only supports reverse in height or width direction");
    report.Need(!(seenAxes & 1 << fromEnd), "Only supports reverse in each direction once");
    seenAxes |= 1 << fromEnd;
  }
}

// Rejects the layer, which crops images to boxes, if a box is empty, reaches beyond its image, or
// lies in an image that the batch doesn't have. The corners of a box are fractions of the image's
// extents.
void CheckBoxes(const CropAndResizeLayer& layer, LayerReport& report) {
  enum Operand : uint32_t { kBoxes = 1, kImageOfBox = 2 };
  const auto boxes = GetConstantValues<float>(layer.GetInput(kBoxes));
  const auto images = GetConstantValues<int32_t>(layer.GetInput(kImageOfBox));

  // Each box has four numbers: its upper left corner, and its lower right one.
  for (size_t i = 0; i < boxes.size() / 4; ++i) {
    const float* box = &boxes[4 * i];
    const float y1 = box[0], x1 = box[1], y2 = box[2], x2 = box[3];
    const std::pair<bool, const char*> rules[] = {
        {x2 > x1, "X2 must be larger than X1"},
        {y2 > y1, "Y2 must be larger than Y1"},
        {x1 >= 0, "X1 and X2 must be greater than or equal to 0"},
        {y1 >= 0, "Y1 and Y2 must be greater than or equal to 0"},
        {x2 <= 1, "X1 and X2 must be smaller than or equal to 1"},
        {y2 <= 1, "Y1 and Y2 must be smaller than or equal to 1"}};
    for (const auto& [holds, reason] : rules) report.Need(holds, "{} (boxId={})", reason, i);
  }

  // For each box, `images` has the number of the image that it crops.
  const int64_t batch = report.input[Dimensions::N];
  for (size_t i = 0; i < images.size(); ++i) {
    report.Need(images[i] >= 0 && images[i] < batch,
                "Box index must be in the range [0, {}) (boxId={})", batch, i);
  }
}

}  // namespace quiren::zuna
