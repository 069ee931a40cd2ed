#include "proprietary/backends/vpu/FixedPoint.h"
#include "proprietary/backends/vpu/support/Rules.h"

namespace quiren::vpu {

using namespace qir;

// Log texts: each tells why the VPU can't run a layer. Don't reword them, because users of the
// library may search the log for them. Most begin with "false" or with the condition that the layer
// doesn't meet. Functions and variables in such a condition can have other names than in this code.
namespace reason {

constexpr char kTooManyImages[] =
    "imageDimsShape.GetSizeOf(0) <= MAX_BATCH_SIZE ImageDims dimension 0 (number of batch) should "
    "be smaller than {}";
constexpr char kScoreScaleTooSmall[] =
    "realMultiplier < 1 RealMultiplier need to be smaller than 1.";
constexpr char kNoProposals[] = "false VPU not support GenerateProposalsLayer now.";
constexpr char kScoreScalesDiffer[] =
    "inScoreShape.GetScale() == qir.GetResult(0)->GetShape().GetScale() Input scale must be same "
    "as output scale.";
constexpr char kNoClasses[] = "numClasses > 0 Number of classes should be larger than 0.";
constexpr char kNoCropAndResize[] = "false CropAndResize is not supported.";
constexpr char kImageIsConstant[] =
    "!qir::isa<qir::Constant>(qir.GetInput()) Input should not be a constant.";
constexpr char kChannelsDiffer[] =
    "inputDepth == outputDepth Input and output depth have to be equal";
constexpr char kTooManySamples[] =
    "tempSize < bankSizeAvail The shape is too large to fit in local memory.";
constexpr char kUnsupportedResizeMode[] =
    "qir.GetMode() == qir::ResizeLayer::Mode::BILINEAR || qir.GetMode() == "
    "qir::ResizeLayer::Mode::NEAREST Unsupported Resize mode";
constexpr char kInputNot4D[] = "qir.GetInput()->GetShape().GetRank() == 4 Input rank must be 4D.";
constexpr char kOutputNot4D[] =
    "qir.GetResult(0)->GetShape().GetRank() == 4 Output rank must be 4D.";
constexpr char kOutputScaleTooSmall[] =
    "QuantizeMultiplierSmallerThanOne( realMultiplier, &outputMultiplier, &outputShift) ResizeOP: "
    "QuantizeMultiplierSmallerThanOne on output's multiplier fails";

}  // namespace reason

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
  constexpr uint32_t kMaxImages = 64;

  // Coordinates are stored with 16 bits: as integers or, if the DSP has an FPU, in half precision.
  if (report.hasFpu) {
    report.NeedType(output, {DataType::Float16, DataType::UInt16Asymmetric});
  } else {
    report.NeedType(output, {DataType::UInt16Asymmetric});
  }
  report.NeedType(boxes, {output.type});

  // If the coordinates are integers, the deltas must have 8 bits. If the coordinates are in half
  // precision, the type of the deltas isn't checked.
  if (boxes.type == DataType::UInt16Asymmetric) report.NeedType(deltas, k8BitTypes);
  if (!report.Need(boxes.GetRank() == 2 && deltas.GetRank() == 2 && !images.empty(),
                   "unsupported data rank")) {
    return;
  }

  // The DSP can compute only so many boxes, classes and images.
  report.NeedInRange("ROI number", boxes[0], 1u, 128u);
  report.NeedInRange("class number", deltas[1] / kCoordinatesOfBox, 1u, 100u);
  report.Need(images[0] <= kMaxImages, reason::kTooManyImages, kMaxImages);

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
  // The axes are the box, the kind of key point, and its two coordinates. The DSP knows no others,
  // even if they only have the extent 1.
  constexpr uint32_t kAxesOfKeyPoints = 3;
  report.NeedInRange("keypoint rank", keyPoints.GetRank(), kAxesOfKeyPoints, kAxesOfKeyPoints);

  // Coordinates have 16 bits: they are integers if the heat maps have 8 bits, and else in half
  // precision. The key points always have the type of the boxes.
  if (!heatmap.IsQuantized()) {
    report.NeedType(boxes, {DataType::Float16});
    return;  // data in half precision has no scale
  }
  report.NeedType(boxes, {DataType::UInt16Asymmetric, DataType::Int16Symmetric});
  CheckCoordinates(report, boxes, "boxes");
  CheckCoordinates(report, keyPoints, "keypoint");
  report.Need(QuantizeRescaling(heatmap.GetScale(), scores.GetScale()).has_value(),
              reason::kScoreScaleTooSmall);
}

void Check(const GenerateProposalsLayer&, LayerReport& report) {
  report.Reject(reason::kNoProposals);
}

namespace {

// The operands and results of a BoxNmsLimitLayer.
enum NmsOperand : uint32_t { kNmsScores, kNmsBoxes, kNmsImageOfBox };
enum NmsResult : uint32_t { kSelectedScores, kSelectedBoxes, kClasses, kImageOfBox };

// Returns whether a BoxNmsLimitLayer has a box for each score, both in its operands and in its
// results. The scores have two axes: the regions of the images, and the classes of objects.
bool HasBoxForEachScore(const LayerReport& report) {
  const Shape& scores = report.GetInput(kNmsScores);
  const uint32_t regions = scores[0], classes = scores[1];
  const Dimensions neededBoxes = {regions, kCoordinatesOfBox * classes};
  if (report.GetInput(kNmsBoxes).dims() != neededBoxes) return false;

  // Each selected box has a score, a class and the image that it belongs to.
  const uint32_t selected = report.GetOutput(kSelectedScores).Back();
  return report.GetOutput(kSelectedScores).dims() == Dimensions{selected} &&
         report.GetOutput(kSelectedBoxes).dims() == Dimensions{selected, kCoordinatesOfBox} &&
         report.GetOutput(kClasses).dims() == Dimensions{selected} &&
         report.GetOutput(kImageOfBox).dims() == Dimensions{selected};
}

}  // namespace

// Adds to `report` why the DSP can't compute the layer, if it can't. Of boxes that overlap, the
// layer selects those with the best scores.
void Check(const BoxNmsLimitLayer& layer, LayerReport& report) {
  const Shape& scores = report.GetInput(kNmsScores);
  const Shape& boxes = report.GetInput(kNmsBoxes);
  const Shape& selectedScores = report.GetOutput(kSelectedScores);
  const Shape& selectedBoxes = report.GetOutput(kSelectedBoxes);
  const bool is8Bit = selectedScores.IsQuantized();
  report.Need8BitOrFloat16({&selectedScores, &scores});

  // Coordinates have 16 bits: they are integers if the scores have 8 bits, and else in half
  // precision.
  const DataType coordinateType = is8Bit ? DataType::UInt16Asymmetric : DataType::Float16;
  report.NeedType(boxes, {coordinateType});
  report.NeedType(selectedBoxes, {coordinateType});
  // The DSP stores the numbers of classes and images with 32 bits. It only passes on those of
  // images, so they can also be floats.
  constexpr DataType kIntegers[] = {DataType::Int32, DataType::UInt32, DataType::Int32Symmetric};
  const DataType& imageType = report.GetInput(kNmsImageOfBox).type;
  const TypeList imageTypes = imageType == DataType::Float32 ? TypeList(imageType) : kIntegers;
  report.NeedType(report.GetInput(kNmsImageOfBox), imageTypes);
  report.NeedType(report.GetOutput(kClasses), kIntegers);
  report.NeedType(report.GetOutput(kImageOfBox), imageTypes);
  if (is8Bit) {
    report.Need(scores.GetScale() == selectedScores.GetScale(), reason::kScoreScalesDiffer);
    CheckCoordinates(report, boxes, "boxes");
    CheckCoordinates(report, selectedBoxes, "output boxes");
  }

  report.NeedInRange("soft-NMS kernel", layer.kernelKind, 0, 2);
  const bool hasClasses = scores.GetRank() == 2 && scores[1] > 0;
  if (!report.Need(hasClasses, reason::kNoClasses)) return;
  report.Need(HasBoxForEachScore(report), "there should be a box for each score");
}

void Check(const CropAndResizeLayer&, LayerReport& report) {
  report.Reject(reason::kNoCropAndResize);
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
  report.Need(!layer.GetInput(kImage)->IsConstant(), reason::kImageIsConstant);
  report.NeedType(boxes, {output.IsQuantized() ? DataType::UInt16Asymmetric : output.type});
  if (output.IsQuantized()) CheckCoordinates(report, boxes, "roi");
  if (!report.IsSupported()) return;
  const Dimensions out = NormalizeTo4D(output);
  report.Need(NormalizeTo4D(input)[3] == out[3], reason::kChannelsDiffer);

  // For each pixel of the feature map, the layer reads the image at some positions, the samples.
  // The DSP needs 16 bytes for each sample, whatever the number of channels. All samples of a box
  // together must take less memory than the smaller bank has.
  constexpr uint64_t kSampleSize = 16;
  const uint64_t pixels = uint64_t{out[1]} * out[2];
  const uint64_t needed = kSampleSize * pixels * layer.samplingHeight * layer.samplingWidth;
  report.Need(needed < report.bankSize, reason::kTooManySamples);
}

// Adds to `report` why the DSP can't resize the images, if it can't.
void Check(const ResizeLayer& layer, LayerReport& report) {
  const Shape &input = report.GetInput(), &output = report.GetOutput();
  report.NeedType(output, k8BitTypes);
  report.Need(layer.mode == ResizeMode::kBilinear || layer.mode == ResizeMode::kNearest,
              reason::kUnsupportedResizeMode);
  report.Need(input.GetRank() == 4, reason::kInputNot4D);
  report.Need(output.GetRank() == 4, reason::kOutputNot4D);

  // The DSP must be able to store the factor that converts elements to the scale of the result.
  if (!output.IsQuantized()) return;
  report.Need(QuantizeRescaling(input.GetScale(), output.GetScale()).has_value(),
              reason::kOutputScaleTooSmall);
}

}  // namespace quiren::vpu
