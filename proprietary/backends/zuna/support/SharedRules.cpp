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

// Returns whether the window is larger than the padding on each side. Otherwise it could lie in the
// padding alone, where there is no maximum or average. `before` and `after` are the padding on both
// sides, along one axis.
bool HasPixelsInWindows(uint32_t window, uint32_t before, uint32_t after) {
  return std::max(before, after) < window;
}

// Rejects the pool if its windows reach beyond the padded image, or if one could lie in the padding
// alone.
void CheckPadding(const Pool2DBase& layer, LayerReport& report) {
  const NNPadding& padding = layer.padding;
  const auto& [width, height] = layer.filterShape;
  report.Need(PoolWindowFits(Dimensions::H, layer) &&
                  HasPixelsInWindows(height, padding.top, padding.bottom),
              "invalid padding height: {}", padding);
  report.Need(PoolWindowFits(Dimensions::W, layer) &&
                  HasPixelsInWindows(width, padding.left, padding.right),
              "invalid padding width: {}", padding);
}

bool HasSinglePixelWindow(const Pool2DBase& layer) { return layer.filterShape == NNSize{1, 1}; }

// Checks a pool with a window of one pixel, which only copies pixels or, in an L2 pool, their
// absolute values.
void CheckSinglePixelWindow(const Pool2DBase& layer, LayerReport& report) {
  const auto& [width, height] = layer.stride;
  if (report.Need(!layer.padding.IsNonZero(), "1x1 pooling should not have padding")) {
    CheckPadding(layer, report);
  }
  report.Need(height >= 1, "stride height cannot be smaller than 1 ({})", height);
  report.Need(width >= 1, "stride width cannot be smaller than 1 ({})", width);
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

// Rejects the 3-D pool if its windows reach beyond the padded volume, or if one could lie in the
// padding alone.
void CheckPadding(const Pool3DBase& layer, LayerReport& report) {
  for (const VolumePoolAxis& a : GetAxes(layer)) {
    report.Need(Pool3DWindowFits(a.axis, layer) && HasPixelsInWindows(a.window, a.before, a.after),
                "invalid padding {}: {}", a.name, layer.padding);
  }
}

bool HasSinglePixelWindow(const Pool3DBase& layer) {
  return layer.filterShape == NNSize3D{1, 1, 1};
}

// Checks a 3-D pool with a window of one pixel.
void CheckSinglePixelWindow(const Pool3DBase& layer, LayerReport& report) {
  report.Need(layer.padding == NNPadding3D{}, "1x1x1 pooling should not have padding");
  for (const VolumePoolAxis& a : GetAxes(layer)) {
    report.Need(a.stride >= 1, "stride {} cannot be smaller than 1 ({})", a.name, a.stride);
  }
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

// Returns whether the window has 1 to 65535 rows and columns, and the stride skips no pixels.
// Otherwise, several pools with smaller windows can't replace the pool.
bool CanBeSplit(const NNSize& window, const NNSize& stride) {
  constexpr uint32_t kMaxExtent = 65535;
  const auto isValid = [](uint32_t extent, uint32_t step) {
    return extent >= 1 && extent <= kMaxExtent && step >= 1 && step <= extent;
  };
  return isValid(window.height, stride.height) && isValid(window.width, stride.width);
}

// Rejects a maximum or minimum over a large window if several pools with smaller windows can't
// compute it, one after the other.
void CheckCascade(const Pool2DBase& layer, LayerReport& report) {
  const auto& [width, height] = layer.stride;
  report.Need(height == 1, "stride height should be 1 due to large filter ({})", height);
  report.Need(width == 1, "stride width should be 1 due to large filter ({})", width);
  report.Need(CanBeSplit(layer.filterShape, layer.stride),
              "unsupported min/max pooling strides or shapes");
}

}  // namespace

// Checks whether the accelerator can run an average, maximum or minimum with this window. If not,
// records the reasons in `report`. The pooling engine can slide a small window over the image, or
// cover the whole image with a single window.
void CheckWindow(const Pool2DBase& layer, LayerReport& report, const PoolingLimits& limits) {
  // A window of one pixel only copies pixels. The limits for windows don't apply to it.
  if (HasSinglePixelWindow(layer)) {
    CheckSinglePixelWindow(layer, report);
    return;
  }

  // All windows must lie inside the padded image, and each must contain a pixel of the image.
  CheckPadding(layer, report);
  const bool canSlideWindow = IsSupportedPool2DWindow(layer, limits);
  if (canSlideWindow) {
    // A command has four bits for the padding on each side.
    report.NeedSmallPadding(layer.padding);
    return;
  }
  const bool canCoverImage = IsSupportedGlobalPool2D(layer, limits);
  if (canCoverImage) return;

  // The engine can't run a pool with this window. A maximum or minimum is still supported if
  // several pools with smaller windows can replace it.
  if (layer.Is<AvgPool2DLayer>()) {
    report.Reject(kInvalidWindow);
  } else {
    CheckCascade(layer, report);
  }
}

// Checks whether the accelerator can run an L2 pool, the root of a mean of squares, with this
// window. If not, records the reasons in `report`. `limits` says which windows the pooling engine
// takes.
void CheckWindow(const L2Pool2DLayer& layer, LayerReport& report, const PoolingLimits& limits) {
  // A window of one pixel has simpler rules of its own.
  if (HasSinglePixelWindow(layer)) {
    CheckSinglePixelWindow(layer, report);
    return;
  }

  // All windows must lie inside the padded image, and each must contain a pixel of the image.
  CheckPadding(layer, report);
  CheckSquaredTypes(report);
  const bool canSlideWindow = IsSupportedPool2DWindow(layer, limits);
  if (canSlideWindow) {
    // A command has four bits for the padding on each side.
    report.NeedSmallPadding(layer.padding);
  } else {  // the window must cover the whole image
    report.Need(!layer.padding.IsNonZero(), kPaddedGlobalPool);
    report.Need(IsSupportedGlobalPool2D(layer, limits), kInvalidWindow);
  }
}

// Checks whether the accelerator can pool a volume with this window. If not, records the reasons in
// `report`. If `canCascade`, the window can be large, since several smaller ones may replace it.
void CheckWindow(const Pool3DBase& layer, LayerReport& report, const PoolingLimits& limits,
                 bool canCascade) {
  // All windows must lie inside the padded volume, and each must contain a pixel of the volume.
  CheckPadding(layer, report);
  // A window of one pixel has simpler rules of its own.
  if (HasSinglePixelWindow(layer)) {
    CheckSinglePixelWindow(layer, report);
    return;
  }

  if (layer.Is<L2Pool3DLayer>()) CheckSquaredTypes(report);
  const bool canUseSlidingWindows = canCascade || IsSupportedPool3DWindow(layer, limits);
  if (canUseSlidingWindows) {
    // A command has four bits for the padding on each side.
    NeedSmallPadding(layer.padding, report);
  } else {  // the window must cover the whole volume
    report.Need(layer.padding == NNPadding3D{}, kPaddedGlobalPool);
    report.Need(IsSupportedGlobalPool3D(layer, limits), kInvalidWindow);
  }
}

// The padding on each side must be smaller than the filter.
static void NeedPaddingSmallerThanFilter(const NNPadding& padding, const Shape& filter,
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

// A transposed convolution is the same as a plain one over an image with zeros between the pixels.
// Returns the padding of that plain convolution. The result can have `extraRows` more rows and
// `extraColumns` more columns than the smallest possible one. Each extra row needs another row of
// padding at the bottom, and each extra column another column of padding on the right.
static NNPadding GetPaddingOfPlainConvolution(const TransposeConv2DLayer& layer, uint32_t extraRows,
                                              uint32_t extraColumns) {
  NNPadding padding = GetComplementPadding(layer);  // filter extent - 1 - padding, on each side
  padding.bottom += extraRows;
  padding.right += extraColumns;
  return padding;
}

// Checks whether the accelerator can run a transposed convolution with this padding and a result of
// this size. If not, records the reasons in `report`.
void CheckWindow(const TransposeConv2DLayer& layer, LayerReport& report) {
  constexpr uint32_t kFilter = 1;  // operand
  NeedPaddingSmallerThanFilter(layer.padding, layer.GetInput(kFilter)->shape, report);
  if (!report.IsSupported()) return;
  const auto derivedShapes = DeriveOutputShapes(layer);
  if (!report.Need(derivedShapes.has_value(), "invalid padding height: {}", layer.padding)) return;

  // `smallest` has the height and width that follow from the operands. The result may be larger by
  // less than the stride: with a stride of 2, for example, by one row and one column. The messages
  // for any other size name the padding, not the size.
  const Dimensions &smallest = derivedShapes->front(), &output = report.output;
  const int64_t extraRows = int64_t{output[Dimensions::H]} - smallest[Dimensions::H];
  const int64_t extraColumns = int64_t{output[Dimensions::W]} - smallest[Dimensions::W];
  report.Need(extraRows >= 0 && extraRows < layer.stride.height, "invalid padding height: {}",
              layer.padding);
  report.Need(extraColumns >= 0 && extraColumns < layer.stride.width, "invalid padding width: {}",
              layer.padding);

  // A plain convolution, over an image with zeros between the pixels, computes the same as this
  // transposed one. The padding of the plain convolution must fit into the four bits that a command
  // has for each side.
  const NNPadding plainPadding = GetPaddingOfPlainConvolution(layer, extraRows, extraColumns);
  report.NeedSmallPadding(plainPadding);
}

// Rejects a softmax that doesn't work on the last axis, has too many rows, changes the base type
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
// the base type.
void CheckRows(const LayerNormLayer& layer, LayerReport& report) {
  const auto needLast = [&](const char* name, int32_t axis) {
    report.Need(axis == -1, "begin {} axis  ({})", name, static_cast<uint32_t>(axis));
  };
  needLast("norm", layer.beginNormAxis);
  needLast("params", layer.beginParamsAxis);
  report.NeedSameElementType();
  report.NeedCountableRows();
}

// Returns whether a tensor has these rows and columns. All its other axes must have the extent 1.
static bool IsMatrix(const Tensor* tensor, uint32_t rows, uint32_t columns) {
  const Dimensions& dims = tensor->shape;
  return dims[0] == rows && dims.Back() == columns &&
         dims.GetNumElements64() == uint64_t{rows} * columns;
}

// Rejects a recurrent layer if its input, a state or an output isn't a matrix with a row for each
// element of the batch. States and outputs must also have a column for each cell.
void CheckStates(const QLSTMLayer& layer, LayerReport& report) {
  constexpr uint32_t kInput = 0, kInputGateBias = 9, kCellState = 13, kPreviousOutput = 14;
  const uint32_t batch = report.input[0], cells = layer.GetInput(kInputGateBias)->shape.Back();
  const bool areValid = IsMatrix(layer.GetInput(kInput), batch, report.input.Back()) &&
                        IsMatrix(layer.GetInput(kCellState), batch, cells) &&
                        IsMatrix(layer.GetInput(kPreviousOutput), batch, cells) &&
                        IsMatrix(layer.GetOutput(0), batch, cells) &&
                        IsMatrix(layer.GetOutput(1), batch, cells);
  report.Need(areValid, "the shapes of states and outputs should be {}", Dimensions{batch, cells});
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

// Rejects a box that is empty or reaches beyond its image. `box` has the upper left corner and the
// lower right one, as fractions of the image's extents.
static void CheckBox(const float* box, size_t number, LayerReport& report) {
  const float y1 = box[0], x1 = box[1], y2 = box[2], x2 = box[3];
  const std::pair<bool, const char*> rules[] = {
      {x2 > x1, "X2 must be larger than X1"},
      {y2 > y1, "Y2 must be larger than Y1"},
      {x1 >= 0, "X1 and X2 must be greater than or equal to 0"},
      {y1 >= 0, "Y1 and Y2 must be greater than or equal to 0"},
      {x2 <= 1, "X1 and X2 must be smaller than or equal to 1"},
      {y2 <= 1, "Y1 and Y2 must be smaller than or equal to 1"}};
  for (const auto& [holds, reason] : rules) report.Need(holds, "{} (boxId={})", reason, number);
}

// Rejects the layer, which crops images to boxes, if a constant box isn't valid, or lies in an
// image that the batch doesn't have.
void CheckBoxes(const CropAndResizeLayer& layer, LayerReport& report) {
  enum Operand : uint32_t { kBoxes = 1, kImageOfBox = 2 };
  const auto boxes = GetConstantValues<float>(layer.GetInput(kBoxes));
  for (size_t i = 0; i < boxes.size() / 4; ++i) CheckBox(&boxes[4 * i], i, report);

  const auto images = GetConstantValues<int32_t>(layer.GetInput(kImageOfBox));
  const int64_t batch = report.input[Dimensions::N];
  for (size_t i = 0; i < images.size(); ++i) {
    report.Need(images[i] >= 0 && images[i] < batch,
                "Box index must be in the range [0, {}) (boxId={})", batch, i);
  }
}

}  // namespace quiren::zuna
