#include "proprietary/backends/vpu/FixedPoint.h"
#include "proprietary/backends/vpu/support/Rules.h"

namespace quiren::vpu {

using namespace qir;

namespace {

constexpr uint32_t kCoordinatesOfBox = 4;

// Checks that the tensor with the given name has coordinates in eighths of a pixel, because the DSP
// computes with these.
void CheckCoordinates(LayerReport& report, const Shape& shape, std::string_view name) {
  report.Need(shape.GetScale() == 0.125f, "{} scale ({:g})", name, shape.GetScale());
  report.Need(shape.GetZeroPoint() == 0, "{} zeropoint ({})", name, shape.GetZeroPoint());
}

}  // namespace

// Adds to `report` why the DSP can't compute the layer, if it can't. The layer moves and resizes
// boxes by the `deltas` that a network has predicted.
void Check(const BboxTransformLayer&, LayerReport& report) {
  enum Operand : uint32_t { kBoxes, kDeltas, kImageOfBox, kImageExtents };
  const Shape& boxes = report.GetInput(kBoxes);
  const Shape& deltas = report.GetInput(kDeltas);
  const Shape& images = report.GetInput(kImageExtents);
  const Shape& output = report.GetOutput();
  constexpr uint32_t kMaxBatch = 64;

  // Coordinates are stored with 16 bits: as integers or, if the DSP has an FPU, in half precision.
  if (report.hasFpu) {
    report.NeedType(output, {DataType::Float16, DataType::UInt16Asymmetric});
  } else {
    report.NeedType(output, {DataType::UInt16Asymmetric});
  }
  report.NeedType(boxes, {output.type});

  // Beside integer coordinates, the deltas have 8 bits. Beside coordinates in half precision, their
  // type isn't checked.
  if (boxes.type == DataType::UInt16Asymmetric) report.NeedType(deltas, k8BitTypes);
  if (!report.Need(boxes.GetRank() == 2 && deltas.GetRank() == 2 && !images.empty(),
                   "unsupported data rank")) {
    return;
  }

  // The DSP can compute only so many boxes, classes and images.
  report.NeedInRange("ROI number", boxes[0], 1u, 128u);
  report.NeedInRange("class number", deltas[1] / kCoordinatesOfBox, 1u, 100u);
  report.Need(images[0] <= kMaxBatch,
              "imageDimsShape.GetSizeOf(0) <= MAX_BATCH_SIZE "
              "ImageDims dimension 0 (number of batch) should be smaller than {}",
              kMaxBatch);

  if (!output.IsQuantized()) return;  // coordinates in half precision have no scale
  CheckCoordinates(report, boxes, "roi");
  CheckCoordinates(report, images, "imageDims");
  CheckCoordinates(report, output, "output");
}

// Adds to `report` why the DSP can't compute the layer, if it can't. The layer finds the highest
// element of each heat map.
void Check(const HeatmapMaxKeyLayer&, LayerReport& report) {
  enum Operand : uint32_t { kHeatmap, kBoxes };
  enum Result : uint32_t { kScores, kKeyPoints };
  const Shape& heatmap = report.GetInput(kHeatmap);
  const Shape& boxes = report.GetInput(kBoxes);
  const Shape& scores = report.GetOutput(kScores);
  const Shape& keyPoints = report.GetOutput(kKeyPoints);
  report.Need8BitOrFloat16({&scores, &heatmap});
  if (!heatmap.IsQuantized()) return;  // data in half precision has no scale
  CheckCoordinates(report, boxes, "boxes");
  CheckCoordinates(report, keyPoints, "keypoint");
  report.Need(QuantizeRescaling(heatmap.GetScale(), scores.GetScale()).has_value(),
              "realMultiplier < 1 RealMultiplier need to be smaller than 1.");
}

void Check(const GenerateProposalsLayer&, LayerReport& report) {
  report.Reject("false VPU not support GenerateProposalsLayer now.");
}

// Adds to `report` why the DSP can't compute the layer, if it can't. Of boxes that overlap, the
// layer selects those with the best scores.
void Check(const BoxNmsLimitLayer& layer, LayerReport& report) {
  enum Operand : uint32_t { kScores, kBoxes };
  enum Result : uint32_t { kSelectedScores, kSelectedBoxes, kClasses, kImageOfBox };
  const Shape& scores = report.GetInput(kScores);
  const Shape& boxes = report.GetInput(kBoxes);
  const Shape& output = report.GetOutput(kSelectedScores);
  const Shape& selectedBoxes = report.GetOutput(kSelectedBoxes);
  report.Need8BitOrFloat16({&output, &scores});

  // Coordinates are stored with 16 bits: as integers in an 8-bit network, and else in half
  // precision.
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

  // The layer gets a score and a box for each class of each region.
  const uint32_t regions = scores[0], classes = scores[1];
  const bool hasBoxForEachScore = boxes.dims() == Dimensions{regions, kCoordinatesOfBox * classes};

  // Each selected box has a score, a class and the image that it belongs to.
  const uint32_t maxResults = output.Back();
  const bool doResultsMatch = selectedBoxes.dims() == Dimensions{maxResults, kCoordinatesOfBox} &&
                              report.GetOutput(kClasses).dims() == Dimensions{maxResults} &&
                              report.GetOutput(kImageOfBox).dims() == Dimensions{maxResults};
  report.Need(hasBoxForEachScore && doResultsMatch, "there should be a box for each score");
}

void Check(const CropAndResizeLayer&, LayerReport& report) {
  report.Reject("false CropAndResize is not supported.");
}

// Adds to `report` why the DSP can't compute the layer, if it can't. The layer interpolates a
// feature map of fixed size from each box of an image.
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

  // For each pixel of the feature map, the layer reads the image at some positions, the samples.
  // The DSP needs 16 bytes for each sample, whatever the number of channels. Those of a whole box
  // have to fit into the smaller bank of its memory.
  constexpr uint64_t kSampleSize = 16;
  const uint64_t pixels = uint64_t{out[1]} * out[2];
  const uint64_t needed = kSampleSize * pixels * layer.samplingHeight * layer.samplingWidth;
  report.Need(needed < report.bankSize,
              "tempSize < bankSizeAvail The shape is too large to fit in local memory.");
}

// Adds to `report` why the DSP can't resize the images, if it can't. Callers know the texts of the
// reasons, so they stay as they are, even where they quote conditions that this code doesn't have.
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

  // The DSP must be able to store the factor that converts elements to the scale of the result.
  if (!output.IsQuantized()) return;
  report.Need(QuantizeRescaling(input.GetScale(), output.GetScale()).has_value(),
              "QuantizeMultiplierSmallerThanOne( realMultiplier, &outputMultiplier, &outputShift) "
              "ResizeOP: QuantizeMultiplierSmallerThanOne on output's multiplier fails");
}

}  // namespace quiren::vpu
