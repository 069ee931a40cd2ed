#include "proprietary/backends/vpu/FixedPoint.h"
#include "proprietary/backends/vpu/support/Rules.h"

namespace quiren::vpu {

using namespace qir;

namespace {

// Corners are stored in eighths of a pixel.
void CheckCorners(LayerReport& report, const Shape& shape, std::string_view name) {
  report.Need(shape.GetScale() == 0.125f, "{} scale ({:g})", name, shape.GetScale());
  report.Need(shape.GetZeroPoint() == 0, "{} zeropoint ({})", name, shape.GetZeroPoint());
}

}  // namespace

void Check(const BboxTransformLayer&, LayerReport& report) {
  const Shape& regions = report.GetInput(0);
  const Shape& deltas = report.GetInput(1);
  const Shape& pictures = report.GetInput(3);
  const Shape& output = report.GetOutput();
  constexpr uint32_t kMaxBatch = 64;
  if (report.hasFpu) {
    report.NeedType(output, {DataType::Float16, DataType::UInt16Asymmetric});
  } else {
    report.NeedType(output, {DataType::UInt16Asymmetric});
  }
  report.NeedType(regions, {output.type});
  if (regions.type == DataType::UInt16Asymmetric) report.NeedType(deltas, kBytes);
  if (!report.Need(regions.GetRank() == 2 && deltas.GetRank() == 2 && !pictures.empty(),
                   "unsupported data rank")) {
    return;
  }
  report.NeedInRange("ROI number", regions[size_t{0}], 1u, 128u);
  report.NeedInRange("class number", deltas[size_t{1}] / 4, 1u, 100u);
  report.Need(pictures[size_t{0}] <= kMaxBatch,
              "imageDimsShape.GetSizeOf(0) <= MAX_BATCH_SIZE "
              "ImageDims dimension 0 (number of batch) should be smaller than {}",
              kMaxBatch);
  if (!output.IsQuantized()) return;
  CheckCorners(report, regions, "roi");
  CheckCorners(report, pictures, "imageDims");
}

void Check(const HeatmapMaxKeyLayer&, LayerReport& report) {
  const Shape& heatmap = report.GetInput();
  const Shape& boxes = report.GetInput(1);
  const Shape& scores = report.GetOutput(0);
  const Shape& points = report.GetOutput(1);
  report.NeedBytesOrHalves({&scores, &heatmap});
  if (!heatmap.IsQuantized()) return;
  CheckCorners(report, boxes, "boxes");
  CheckCorners(report, points, "keypoint");
  report.Need(QuantizeRescaling(heatmap.GetScale(), scores.GetScale()).has_value(),
              "realMultiplier < 1 RealMultiplier need to be smaller than 1.");
}

void Check(const GenerateProposalsLayer&, LayerReport& report) {
  report.Reject("false VPU not support GenerateProposalsLayer now.");
}

void Check(const BoxNmsLimitLayer&, LayerReport& report) {
  const Shape& scores = report.GetInput();
  const Shape& output = report.GetOutput();
  report.NeedBytesOrHalves({&output, &scores});
  if (output.IsQuantized()) {
    report.Need(scores.GetScale() == output.GetScale(),
                "inScoreShape.GetScale() == qir.GetResult(0)->GetShape().GetScale() "
                "Input scale must be same as output scale.");
  }
  report.Need(scores.GetRank() == 2 && scores[size_t{1}] > 0,
              "numClasses > 0 Number of classes should be larger than 0.");
}

}  // namespace quiren::vpu
