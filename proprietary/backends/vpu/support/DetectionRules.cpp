#include "proprietary/backends/vpu/FixedPoint.h"
#include "proprietary/backends/vpu/support/Rules.h"

namespace quiren::vpu {

using namespace qir;

namespace {

constexpr uint32_t kCoordinates = 4;  // of a box

// Coordinates have to be stored in eighths of a pixel.
void CheckCoordinates(LayerReport& report, const Shape& shape, std::string_view name) {
  report.Need(shape.GetScale() == 0.125f, "{} scale ({:g})", name, shape.GetScale());
  report.Need(shape.GetZeroPoint() == 0, "{} zeropoint ({})", name, shape.GetZeroPoint());
}

}  // namespace

void Check(const BboxTransformLayer&, LayerReport& report) {
  enum Operand : uint32_t { kBoxes, kDeltas, kImageOfBox, kImageExtents };
  const Shape& boxes = report.GetInput(kBoxes);
  const Shape& deltas = report.GetInput(kDeltas);
  const Shape& images = report.GetInput(kImageExtents);
  const Shape& output = report.GetOutput();
  constexpr uint32_t kMaxBatch = 64;
  if (report.hasFpu) {
    report.NeedType(output, {DataType::Float16, DataType::UInt16Asymmetric});
  } else {
    report.NeedType(output, {DataType::UInt16Asymmetric});
  }
  report.NeedType(boxes, {output.type});
  if (boxes.type == DataType::UInt16Asymmetric) report.NeedType(deltas, k8BitTypes);
  if (!report.Need(boxes.GetRank() == 2 && deltas.GetRank() == 2 && !images.empty(),
                   "unsupported data rank")) {
    return;
  }
  report.NeedInRange("ROI number", boxes[0], 1u, 128u);
  report.NeedInRange("class number", deltas[1] / kCoordinates, 1u, 100u);
  report.Need(images[0] <= kMaxBatch,
              "imageDimsShape.GetSizeOf(0) <= MAX_BATCH_SIZE "
              "ImageDims dimension 0 (number of batch) should be smaller than {}",
              kMaxBatch);
  if (!output.IsQuantized()) return;
  CheckCoordinates(report, boxes, "roi");
  CheckCoordinates(report, images, "imageDims");
  CheckCoordinates(report, output, "output");
}

void Check(const HeatmapMaxKeyLayer&, LayerReport& report) {
  enum Operand : uint32_t { kHeatmap, kBoxes };
  enum Result : uint32_t { kScores, kKeyPoints };
  const Shape& heatmap = report.GetInput(kHeatmap);
  const Shape& boxes = report.GetInput(kBoxes);
  const Shape& scores = report.GetOutput(kScores);
  const Shape& keyPoints = report.GetOutput(kKeyPoints);
  report.Need8BitOrFloat16({&scores, &heatmap});
  if (!heatmap.IsQuantized()) return;
  CheckCoordinates(report, boxes, "boxes");
  CheckCoordinates(report, keyPoints, "keypoint");
  report.Need(QuantizeRescaling(heatmap.GetScale(), scores.GetScale()).has_value(),
              "realMultiplier < 1 RealMultiplier need to be smaller than 1.");
}

void Check(const GenerateProposalsLayer&, LayerReport& report) {
  report.Reject("false VPU not support GenerateProposalsLayer now.");
}

void Check(const BoxNmsLimitLayer& layer, LayerReport& report) {
  enum Operand : uint32_t { kScores, kBoxes };
  enum Result : uint32_t { kSelectedScores, kSelectedBoxes, kClasses, kImageOfBox };
  const Shape& scores = report.GetInput(kScores);
  const Shape& boxes = report.GetInput(kBoxes);
  const Shape& output = report.GetOutput(kSelectedScores);
  const Shape& selectedBoxes = report.GetOutput(kSelectedBoxes);
  report.Need8BitOrFloat16({&output, &scores});
  for (const Shape* coordinates : {&boxes, &selectedBoxes}) {
    report.NeedType(*coordinates,
                    {output.IsQuantized() ? DataType::UInt16Asymmetric : DataType::Float16});
  }
  if (output.IsQuantized()) {
    report.Need(scores.GetScale() == output.GetScale(),
                "inScoreShape.GetScale() == qir.GetResult(0)->GetShape().GetScale() "
                "Input scale must be same as output scale.");
    CheckCoordinates(report, boxes, "boxes");
    CheckCoordinates(report, selectedBoxes, "output boxes");
  }
  report.NeedInRange("soft-NMS kernel", layer.kernelKind, 0, 2);
  if (!report.Need(scores.GetRank() == 2 && scores[1] > 0,
                   "numClasses > 0 Number of classes should be larger than 0.")) {
    return;
  }

  // There is a box for each score, and a score for each region and class. All results have room for
  // the same number of boxes.
  const uint32_t room = output.Back();
  report.Need(boxes.dims() == Dimensions{scores[0], kCoordinates * scores[1]} &&
                  selectedBoxes.dims() == Dimensions{room, kCoordinates} &&
                  report.GetOutput(kClasses).dims() == Dimensions{room} &&
                  report.GetOutput(kImageOfBox).dims() == Dimensions{room},
              "there should be a box for each score");
}

void Check(const CropAndResizeLayer&, LayerReport& report) {
  report.Reject("false CropAndResize is not supported.");
}

void Check(const RoiAlignLayer& layer, LayerReport& report) {
  enum Operand : uint32_t { kImage, kBoxes };
  const Shape& input = report.GetInput(kImage);
  const Shape& boxes = report.GetInput(kBoxes);
  const Shape& output = report.GetOutput();
  report.Need8BitOrFloat16({&output});
  report.NeedInRange("sample height", layer.samplingHeight, 1, 16);
  report.NeedInRange("sample width", layer.samplingWidth, 1, 16);
  report.Need(!layer.GetInput(kImage)->IsConstant(),
              "!qir::isa<qir::Constant>(qir.GetInput()) Input should not be a constant.");
  report.NeedType(boxes, {output.IsQuantized() ? DataType::UInt16Asymmetric : output.type});
  if (output.IsQuantized()) CheckCoordinates(report, boxes, "roi");
  if (!report.IsSupported()) return;
  const Dimensions out = NormalizeTo4D(output);
  report.Need(NormalizeTo4D(input)[3] == out[3],
              "inputDepth == outputDepth Input and output depth have to be equal");

  // The DSP keeps all samples of a box in its local memory.
  constexpr uint64_t kSampleSize = 16;
  const uint64_t needed =
      kSampleSize * out[1] * out[2] * layer.samplingHeight * layer.samplingWidth;
  report.Need(needed < report.bankSize,
              "tempSize < bankSizeAvail The shape is too large to fit in local memory.");
}

void Check(const ResizeLayer& layer, LayerReport& report) {
  const Shape &input = report.GetInput(), &output = report.GetOutput();
  report.NeedType(output, k8BitTypes);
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
