#include "proprietary/backends/zuna/WindowFit.h"
#include "proprietary/backends/zuna/v3/support/Rules.h"

// Rules that decide whether ZUNA 3.0 can run layers that move a window over an image, layers that
// reduce or normalize whole axes, and layers that resize images.

namespace quiren::zuna::V3_0 {

using namespace qir;

namespace {

void CheckPool(const Pool2DBase& layer, LayerReport& report) {
  report.Need(PoolWindowsMatch(Dimensions::H, layer), "invalid padding height: {}", layer.padding);
  report.Need(PoolWindowsMatch(Dimensions::W, layer), "invalid padding width: {}", layer.padding);
}

// The scale of a resize is the distance, in the input, between two neighbouring pixels of the
// result. Commands hold it in 32 bits, of which 23 are for the fraction. So it must be smaller than
// this.
constexpr double kScaleLimit = 512;

// Returns the scale of a resize along one axis.
double GetScale(bool alignCorners, double inputExtent, double outputExtent) {
  if (!alignCorners) return inputExtent / outputExtent;
  return outputExtent == 1 ? 0 : (inputExtent - 1) / (outputExtent - 1);
}

// Returns the scale along one axis for a layer that cuts a box out of an image and resizes it.
// Assumes that the box is the whole image. The corner pixels of the image then become the corner
// pixels of the result.
double GetScaleOfWholeImage(const LayerReport& report, Dimensions::Index axis) {
  return GetScale(/*alignCorners=*/true, report.input[axis], report.output[axis]);
}

// Checks that no box of an image is shrunk too much when it is resized. The scale says how much: if
// it is 2, the result takes every second pixel. Each box has four numbers from 0 to 1, for its top,
// left, bottom and right edge.
void CheckScalesOfConstantBoxes(llvm::ArrayRef<float> boxes, LayerReport& report) {
  // All boxes are resized to the same size, so a small box is shrunk less than a large one. For a
  // box with half of the image's height, for example, the scale is half of `imageScaleY`.
  const double imageScaleY = GetScaleOfWholeImage(report, Dimensions::H);
  const double imageScaleX = GetScaleOfWholeImage(report, Dimensions::W);
  for (size_t i = 0; i < boxes.size() / 4; ++i) {
    const float top = boxes[4 * i], left = boxes[4 * i + 1];
    const float bottom = boxes[4 * i + 2], right = boxes[4 * i + 3];
    const float height = bottom - top, width = right - left;
    const double scaleY = imageScaleY * height, scaleX = imageScaleX * width;
    report.Need(scaleY < kScaleLimit, "ScaleFactor{} should be less than 512. (boxId={})", "Y", i);
    report.Need(scaleX < kScaleLimit, "ScaleFactor{} should be less than 512. (boxId={})", "X", i);
  }
}

// Checks a layer that crops and resizes a box which the network computes. Its size isn't known, so
// it could be that of the whole image.
void CheckScaleOfComputedBox(LayerReport& report) {
  report.Need(report.output[0] == 1, "Only support one box when boxes are dynamic.");
  const auto check = [&](const char* axis, Dimensions::Index index) {
    const uint32_t from = report.input[index], to = report.output[index];
    report.Need(from == 1 || (to > 1 && (from - 1.0) / (to - 1) < kScaleLimit),
                "ScaleFactor{} should be less than 512.", axis);
  };
  check("X", Dimensions::W);
  check("Y", Dimensions::H);
}

// Returns whether the list `axes` contains `axis`, which isn't negative. The list can also have
// negative numbers, which count from the end: -1 is the last of `rank` axes.
bool ContainsAxis(llvm::ArrayRef<int32_t> axes, int32_t axis, int32_t rank) {
  return llvm::is_contained(axes, axis) || llvm::is_contained(axes, axis - rank);
}

}  // namespace

void Check(const Pool2DBase& layer, LayerReport& report) {
  CheckPool(layer, report);
  if (report.IsSupported()) CheckWindow(layer, report, PoolWindowLimits);
}
void Check(const L2Pool2DLayer& layer, LayerReport& report) {
  if (!report.Need(layer.filterShape != NNSize{1, 1},
                   "L2 pooling with 1x1 filter is unsupported")) {
    return;
  }
  CheckPool(layer, report);
  if (report.IsSupported()) CheckWindow(layer, report, PoolWindowLimits);
}
void Check(const Pool3DBase& layer, LayerReport& report) {
  CheckWindow(layer, report, PoolWindowLimits, /*canCascade=*/false);
}

// Checks a layer that reduces some axes to one element each, for instance to the maximum. The
// compiler can do this axis by axis, from the first to the last. The axes before the current one
// then count as a batch, whose size is limited.
void Check(const ReduceBase& layer, LayerReport& report) {
  // The batch must be smaller than this. The message "cannot exceed 65535" is wrong: a batch of
  // exactly 65535 is refused, too.
  constexpr uint64_t kBatchLimit = 65535;
  const auto axes = GetConstantValues<int32_t>(layer.GetInput(1));
  const int32_t rank = report.input.GetRank();
  uint64_t batch = 1;
  for (int32_t axis = 0; axis < rank; ++axis) {
    const bool isReduced = ContainsAxis(axes, axis, rank);
    if (isReduced) {
      report.Need(batch < kBatchLimit, "The size before reduced axis {} cannot exceed 65535", axis);
    }
    const uint32_t remainingExtent = isReduced ? 1 : report.input[axis];
    batch *= remainingExtent;
  }
}

void Check(const SoftMaxLayer& layer, LayerReport& report) { CheckRows(layer, report); }
void Check(const LayerNormLayer& layer, LayerReport& report) { CheckRows(layer, report); }

void Check(const ResizeLayer& layer, LayerReport& report) {
  const auto check = [&](const char* axis, Dimensions::Index index) {
    report.Need(
        GetScale(layer.alignCorners, report.input[index], report.output[index]) < kScaleLimit,
        "ScaleFactor{} should be less than or equal to 512.", axis);
  };
  check("X", Dimensions::W);
  check("Y", Dimensions::H);
}

// Checks whether ZUNA 3.0 can run a layer that cuts boxes out of images and resizes them.
void Check(const CropAndResizeLayer& layer, LayerReport& report) {
  const Tensor& boxes = *layer.GetInput(1);
  const Tensor& imageIndices = *layer.GetInput(2);  // tell from which image each box is cut
  report.Need(imageIndices.IsConstant(), "Cannot support dynamic box index.");
  report.Need(boxes.shape.type == DataType::Float32, "Box type should be float32.");
  report.Need(layer.extrapolationValue == 0, "Only support extrapolation_value = 0.");
  report.Need(layer.mode == ResizeMode::kBilinear, "Only support BILINEAR mode.");
  if (!report.IsSupported()) return;

  CheckBoxes(layer, report);  // constant boxes must lie inside of an image
  // There is a limit to how much a box can be shrunk. If the network computes the box, its size
  // isn't known. CheckScaleOfComputedBox then assumes that the box is as large as the image.
  if (boxes.IsConstant()) {
    CheckScalesOfConstantBoxes(GetConstantValues<float>(&boxes), report);
  } else {
    CheckScaleOfComputedBox(report);
  }
}

}  // namespace quiren::zuna::V3_0
