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
  report.NeedInRange("ROI number", regions[0], 1u, 128u);
  report.NeedInRange("class number", deltas[1] / 4, 1u, 100u);
  report.Need(pictures[0] <= kMaxBatch,
              "imageDimsShape.GetSizeOf(0) <= MAX_BATCH_SIZE "
              "ImageDims dimension 0 (number of batch) should be smaller than {}",
              kMaxBatch);
  if (!output.IsQuantized()) return;
  CheckCorners(report, regions, "roi");
  CheckCorners(report, pictures, "imageDims");
  CheckCorners(report, output, "output");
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

void Check(const BoxNmsLimitLayer& layer, LayerReport& report) {
  const Shape& scores = report.GetInput();
  const Shape& output = report.GetOutput();
  const Shape &boxes = report.GetInput(1), &found = report.GetOutput(1);
  report.NeedBytesOrHalves({&output, &scores});
  for (const Shape* corners : {&boxes, &found}) {
    report.NeedType(*corners,
                    {output.IsQuantized() ? DataType::UInt16Asymmetric : DataType::Float16});
  }
  if (output.IsQuantized()) {
    report.Need(scores.GetScale() == output.GetScale(),
                "inScoreShape.GetScale() == qir.GetResult(0)->GetShape().GetScale() "
                "Input scale must be same as output scale.");
    CheckCorners(report, boxes, "boxes");
    CheckCorners(report, found, "output boxes");
  }
  report.NeedInRange("soft-NMS kernel", layer.kernelKind, 0, 2);
  if (!report.Need(scores.GetRank() == 2 && scores[1] > 0,
                   "numClasses > 0 Number of classes should be larger than 0.")) {
    return;
  }
  const uint32_t room = output.Back();
  report.Need(boxes.dims() == Dimensions{scores[0], 4 * scores[1]} &&
                  found.dims() == Dimensions{room, 4} &&
                  report.GetOutput(2).dims() == Dimensions{room} &&
                  report.GetOutput(3).dims() == Dimensions{room},
              "there should be a box for each score");
}

void Check(const CropAndResizeLayer&, LayerReport& report) {
  report.Reject("false CropAndResize is not supported.");
}

void Check(const RoiAlignLayer& layer, LayerReport& report) {
  const Shape &input = report.GetInput(), &regions = report.GetInput(1),
              &output = report.GetOutput();
  report.NeedBytesOrHalves({&output});
  report.NeedInRange("sample height", layer.samplingHeight, 1, 16);
  report.NeedInRange("sample width", layer.samplingWidth, 1, 16);
  report.Need(!layer.GetInput(0)->IsConstant(),
              "!qir::isa<qir::Constant>(qir.GetInput()) Input should not be a constant.");
  report.NeedType(regions, {output.IsQuantized() ? DataType::UInt16Asymmetric : output.type});
  if (output.IsQuantized()) CheckCorners(report, regions, "roi");
  if (!report.IsSupported()) return;
  const Dimensions out = NormalizeTo4D(output);
  report.Need(NormalizeTo4D(input)[3] == out[3],
              "inputDepth == outputDepth Input and output depth have to be equal");
  const uint64_t needed =
      uint64_t{16} * out[1] * out[2] * layer.samplingHeight * layer.samplingWidth;
  report.Need(needed < report.bankSize,
              "tempSize < bankSizeAvail The shape is too large to fit in local memory.");
}

void Check(const ResizeLayer& layer, LayerReport& report) {
  const Shape &input = report.GetInput(), &output = report.GetOutput();
  report.NeedType(output, kBytes);
  report.Need(layer.mode == ResizeMode::kBilinear || layer.mode == ResizeMode::kNearest,
              "qir.GetMode() == qir::ResizeLayer::Mode::BILINEAR || "
              "qir.GetMode() == qir::ResizeLayer::Mode::NEAREST Unsupported Resize mode");
  report.Need(input.GetRank() == 4,
              "qir.GetInput()->GetShape().GetRank() == 4 Input rank must be 4D.");
  report.Need(output.GetRank() == 4,
              "qir.GetResult(0)->GetShape().GetRank() == 4 Output rank must be 4D.");
  if (!output.IsQuantized()) return;
  report.Need(QuantizeRescaling(input.GetScale(), output.GetScale()).has_value(),
              "QuantizeMultiplierSmallerThanOne( realMultiplier, &outputMultiplier, &outputShift) "
              "ResizeOP: QuantizeMultiplierSmallerThanOne on output's multiplier fails");
}

}  // namespace quiren::vpu
