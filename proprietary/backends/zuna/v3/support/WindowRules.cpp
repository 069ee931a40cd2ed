#include "proprietary/backends/zuna/WindowFit.h"
#include "proprietary/backends/zuna/v3/support/Rules.h"

// Rules for layers that move a window over an image, for layers that reduce or normalize whole
// axes, and for layers that resize images.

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

// Checks a layer that crops and resizes boxes which the network computes. Their size isn't known,
// so it could be that of the whole image.
void CheckComputedBoxes(LayerReport& report) {
  report.Need(report.output[0] == 1, "Only support one box when boxes are dynamic.");
  const auto check = [&](const char* axis, Dimensions::Index index) {
    const uint32_t from = report.input[index], to = report.output[index];
    report.Need(from == 1 || (to > 1 && (from - 1.0) / (to - 1) < kScaleLimit),
                "ScaleFactor{} should be less than 512.", axis);
  };
  check("X", Dimensions::W);
  check("Y", Dimensions::H);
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

// Checks whether ZUNA 3.0 can run a layer that reduces some axes, for instance to their sum. For
// each reduced axis, limits the product of the extents before it. Extents that are reduced
// themselves don't count for this product. `Need` records the text as a reason against the layer if
// its condition is false.
void Check(const ReduceBase& layer, LayerReport& report) {
  const auto axes = GetConstantValues<int32_t>(layer.GetInput(1));
  const int32_t rank = report.input.GetRank();
  constexpr uint64_t kSizeLimit = 65535;  // is itself refused, although the message allows it
  uint64_t keptSizeBefore = 1;            // the product for the current axis
  for (int32_t axis = 0; axis < rank; ++axis) {
    // The layer can also count its axes from the end: then -1 is the last one.
    const bool isReduced = llvm::is_contained(axes, axis) || llvm::is_contained(axes, axis - rank);
    if (isReduced) {
      report.Need(keptSizeBefore < kSizeLimit,
                  "The size before reduced axis {} cannot exceed 65535", axis);
    } else {
      keptSizeBefore *= report.input[axis];
    }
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

// Checks whether ZUNA 3.0 can run a layer that cuts boxes out of images and resizes them. A box
// consists of its top, left, bottom and right edge, from 0 to 1. `Need` records the text as a
// reason against the layer if its condition is false.
void Check(const CropAndResizeLayer& layer, LayerReport& report) {
  const Tensor &boxTensor = *layer.GetInput(1), &imageOfBox = *layer.GetInput(2);
  report.Need(imageOfBox.IsConstant(), "Cannot support dynamic box index.");
  report.Need(boxTensor.shape.type == DataType::Float32, "Box type should be float32.");
  report.Need(layer.extrapolationValue == 0, "Only support extrapolation_value = 0.");
  report.Need(layer.mode == ResizeMode::kBilinear, "Only support BILINEAR mode.");
  if (!report.IsSupported()) return;
  CheckBoxes(layer, report);
  if (!boxTensor.IsConstant()) return CheckComputedBoxes(report);

  // Check the scale of each box: how far neighbouring pixels of the result lie apart in the image.
  const auto boxes = GetConstantValues<float>(&boxTensor);
  for (size_t i = 0; i < boxes.size() / 4; ++i) {
    const float top = boxes[4 * i], left = boxes[4 * i + 1];
    const float bottom = boxes[4 * i + 2], right = boxes[4 * i + 3];
    const auto check = [&](const char* axis, Dimensions::Index index, float size) {
      const double scale =
          GetScale(/*alignCorners=*/true, report.input[index], report.output[index]);
      report.Need(scale * size < kScaleLimit, "ScaleFactor{} should be less than 512. (boxId={})",
                  axis, i);
    };
    check("Y", Dimensions::H, bottom - top);
    check("X", Dimensions::W, right - left);
  }
}

}  // namespace quiren::zuna::V3_0
