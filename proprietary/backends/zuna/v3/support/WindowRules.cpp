#include "proprietary/backends/zuna/WindowFit.h"
#include "proprietary/backends/zuna/v3/support/Rules.h"

// Layers that slide a window over an image, layers that compute something of whole axes, and layers
// that resize images.

namespace quiren::zuna::V3_0 {

using namespace qir;

namespace {

void CheckPool(const Pool2DBase& layer, LayerReport& report) {
  report.Need(PoolWindowsMatch(Dimensions::H, layer), "invalid padding height: {}", layer.padding);
  report.Need(PoolWindowsMatch(Dimensions::W, layer), "invalid padding width: {}", layer.padding);
}

// Commands hold how far two pixels of the result lie apart in the input, in 32 bits and units of
// 2^-23 pixels. So a scale must be smaller than this.
constexpr double kScaleLimit = 512;

// Returns how far apart two neighbouring pixels of the result lie in the input, along one axis.
double GetScale(bool alignCorners, double from, double to) {
  if (!alignCorners) return from / to;
  return to == 1 ? 0 : (from - 1) / (to - 1);
}

// For boxes that the network computes. Checks the largest boxes that are possible.
void CheckComputedBoxes(LayerReport& report) {
  report.Need(report.out[0] == 1, "Only support one box when boxes are dynamic.");
  const auto check = [&](const char* axis, Dimensions::Index index) {
    const uint32_t from = report.in[index], to = report.out[index];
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

void Check(const ReduceBase& layer, LayerReport& report) {
  const auto axes = GetConstantValues<int32_t>(layer.GetInput(1));
  const int32_t rank = report.in.GetRank();
  constexpr uint64_t kSizeLimit = 65535;
  uint64_t sizeBefore = 1;
  for (int32_t i = 0; i < rank; ++i) {
    if (llvm::is_contained(axes, i) || llvm::is_contained(axes, i - rank)) {
      report.Need(sizeBefore < kSizeLimit, "The size before reduced axis {} cannot exceed 65535",
                  i);
    } else {
      sizeBefore *= report.in[i];
    }
  }
}

void Check(const SoftMaxLayer& layer, LayerReport& report) { CheckRows(layer, report); }
void Check(const LayerNormLayer& layer, LayerReport& report) { CheckRows(layer, report); }

void Check(const ResizeLayer& layer, LayerReport& report) {
  const auto check = [&](const char* axis, Dimensions::Index index) {
    report.Need(GetScale(layer.alignCorners, report.in[index], report.out[index]) < kScaleLimit,
                "ScaleFactor{} should be less than or equal to 512.", axis);
  };
  check("X", Dimensions::W);
  check("Y", Dimensions::H);
}

void Check(const CropAndResizeLayer& layer, LayerReport& report) {
  const Tensor &boxTensor = *layer.GetInput(1), &imageOfBox = *layer.GetInput(2);
  report.Need(imageOfBox.IsConstant(), "Cannot support dynamic box index.");
  report.Need(boxTensor.shape.type == DataType::Float32, "Box type should be float32.");
  report.Need(layer.extrapolationValue == 0, "Only support extrapolation_value = 0.");
  report.Need(layer.mode == ResizeMode::kBilinear, "Only support BILINEAR mode.");
  if (!report.IsSupported()) return;
  CheckBoxes(layer, report);
  if (!boxTensor.IsConstant()) return CheckComputedBoxes(report);

  const auto boxes = GetConstantValues<float>(&boxTensor);
  for (size_t i = 0; i < boxes.size() / 4; ++i) {
    const float top = boxes[4 * i], left = boxes[4 * i + 1];
    const float bottom = boxes[4 * i + 2], right = boxes[4 * i + 3];
    const auto check = [&](const char* axis, Dimensions::Index index, float size) {
      const double scale = GetScale(/*alignCorners=*/true, report.in[index], report.out[index]);
      report.Need(scale * size < kScaleLimit, "ScaleFactor{} should be less than 512. (boxId={})",
                  axis, i);
    };
    check("Y", Dimensions::H, bottom - top);
    check("X", Dimensions::W, right - left);
  }
}

}  // namespace quiren::zuna::V3_0
