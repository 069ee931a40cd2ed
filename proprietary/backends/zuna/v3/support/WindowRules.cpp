#include "proprietary/backends/zuna/WindowFit.h"
#include "proprietary/backends/zuna/v3/support/Rules.h"

// Windows that are moved over a picture, and what is worked out over whole axes.

namespace quiren::zuna::V3_0 {

using namespace qir;

namespace {

void CheckPool(const Pool2DBase& layer, LayerReport& report) {
  report.Need(PoolWindowsMatch(Dimensions::H, layer), "invalid padding height: {}", layer.padding);
  report.Need(PoolWindowsMatch(Dimensions::W, layer), "invalid padding width: {}", layer.padding);
}

// Commands hold the distance between two pixels of the result in 32 bits, 2^23 for a pixel.
constexpr double kMostScale = 512;

double GetScale(bool alignCorners, double from, double to) {
  if (!alignCorners) return from / to;
  return to == 1 ? 0 : (from - 1) / (to - 1);
}

// For boxes that the network computes: the largest that they can be.
void CheckComputedBoxes(LayerReport& report) {
  report.Need(report.out[0] == 1, "Only support one box when boxes are dynamic.");
  const auto check = [&](const char* axis, Dimensions::Index index) {
    const uint32_t from = report.in[index], to = report.out[index];
    report.Need(from == 1 || (to > 1 && (from - 1.0) / (to - 1) < kMostScale),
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
  uint64_t before = 1;
  for (int32_t i = 0; i < rank; ++i) {
    if (llvm::is_contained(axes, i) || llvm::is_contained(axes, i - rank)) {
      report.Need(before < 65535, "The size before reduced axis {} cannot exceed 65535", i);
    } else {
      before *= report.in[i];
    }
  }
}

void Check(const SoftMaxLayer& layer, LayerReport& report) { CheckRows(layer, report); }
void Check(const LayerNormLayer& layer, LayerReport& report) { CheckRows(layer, report); }

void Check(const ResizeLayer& layer, LayerReport& report) {
  const auto check = [&](const char* axis, Dimensions::Index index) {
    report.Need(GetScale(layer.alignCorners, report.in[index], report.out[index]) < kMostScale,
                "ScaleFactor{} should be less than or equal to 512.", axis);
  };
  check("X", Dimensions::W);
  check("Y", Dimensions::H);
}

void Check(const CropAndResizeLayer& layer, LayerReport& report) {
  report.Need(layer.GetInput(2)->IsConstant(), "Cannot support dynamic box index.");
  report.Need(layer.GetInput(1)->shape.type == DataType::Float32, "Box type should be float32.");
  report.Need(layer.extrapolationValue == 0, "Only support extrapolation_value = 0.");
  report.Need(layer.mode == ResizeMode::kBilinear, "Only support BILINEAR mode.");
  if (!report.IsSupported()) return;
  CheckBoxes(layer, report);
  const auto boxes = GetConstantValues<float>(layer.GetInput(1));
  if (!layer.GetInput(1)->IsConstant()) return CheckComputedBoxes(report);
  for (size_t i = 0; i < boxes.size() / 4; ++i) {
    const auto check = [&](const char* axis, Dimensions::Index index, float size) {
      report.Need(GetScale(true, report.in[index], report.out[index]) * size < kMostScale,
                  "ScaleFactor{} should be less than 512. (boxId={})", axis, i);
    };
    check("Y", Dimensions::H, boxes[4 * i + 2] - boxes[4 * i]);
    check("X", Dimensions::W, boxes[4 * i + 3] - boxes[4 * i + 1]);
  }
}

}  // namespace quiren::zuna::V3_0
