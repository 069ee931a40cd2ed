#include <llvm/Support/MathExtras.h>

#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers of networks that detect objects: they propose boxes around objects, move and select them,
// and resize what is inside. 8-bit networks store the coordinates of boxes with 16 bits, in eighths
// of a pixel, others in half precision.

namespace quiren::vpu {

using namespace qir;

namespace {

constexpr uint32_t kCoordinatesOfBox = 4;
constexpr int32_t kCoordinateShift = 3;  // coordinates are stored in 2^-3 pixels
constexpr int32_t kOne = 1 << 15;        // 1 as a fixed-point number with 15 bits behind the point

// Converts a number to an unsigned type, and drops its fraction. A number outside of the type's
// range becomes 0 or the largest number of the type.
template <typename Field>
Field Saturate(double value) {
  constexpr double kMax = std::numeric_limits<Field>::max();
  return value > 0 ? static_cast<Field>(std::min(value, kMax)) : 0;
}

// 1 / extent as a fixed-point number: scale * 2^-shift. The scale has 15 bits, unless the extent is
// 1: then the scale is 1, too.
struct Reciprocal {
  explicit Reciprocal(uint32_t extent)
      : shift(extent == 1 ? 0 : llvm::Log2_64(uint64_t{32767} * extent)),
        scale(((uint64_t{1} << shift) + extent / 2) / extent) {}

  uint32_t shift, scale;
};

}  // namespace

// Writes the command for a BboxTransformLayer into `record`. The layer moves and resizes each box
// by the `deltas` that a network has predicted, once for each class of objects. Returns a message
// if a factor can't be stored, or if the boxes don't fit into the DSP's memory.
Failure PlanBoxTransform(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kBoxes, kDeltas, kImageOfBox, kImageExtents };
  const Layer& layer = job.layer;
  const Shape& boxes = layer.GetInput(kBoxes)->shape;
  const Shape& deltas = layer.GetInput(kDeltas)->shape;
  const Shape& images = layer.GetInput(kImageExtents)->shape;

  // There are four deltas for each box and class: for its position and its size.
  BoxTransformParams params;
  params.batch = images[0];
  params.tot_num_rois = layer.GetInput(kImageOfBox)->shape[0];
  params.num_classes = deltas[1] / kCoordinatesOfBox;

  // In an 8-bit network, deltas and coordinates are stored as integers. The record then tells the
  // DSP how to convert them.
  const bool is8Bit = boxes.type != DataType::Float16;
  params.elemSize = is8Bit ? 1 : 2;
  if (is8Bit) {
    constexpr char kNoFactor[] = "BboxTransform kernelSetup: failed re-quantization setup";
    const auto factor = QuantizeMultiplierSmallerThanOne(deltas.GetScale());
    if (!factor) return kNoFactor;
    CheckedNarrowing narrow;
    params.delta_scale = factor->multiplier;
    params.delta_shift = narrow(factor->shift);
    if (!narrow.allFit) return kNoFactor;
    params.delta_zeroPt = deltas.GetZeroPoint();
    params.image_dims_shift = kCoordinateShift;
    params.image_dims_zeroPt = images.GetZeroPoint();
  }

  if (!PlanTiles(params, job.memory)) return "BboxTransform: TileSetup fails.";
  SetOperation(record, OpType::BOXTRANSFORM, params);
  return {};
}

// Writes the command for a BoxNmsLimitLayer into `record`. Of boxes that overlap, the layer selects
// those with the best scores (non-maximum suppression). Returns a message if no 8-bit score can
// reach the threshold, or if the boxes don't fit into the DSP's memory.
Failure PlanBoxNms(const Job& job, CommandRecord& record) {
  const auto& layer = *job.layer.As<BoxNmsLimitLayer>();
  const Shape &scores = layer.GetInput(0)->shape, &output = layer.GetOutput(0)->shape;
  BoxNmsParams params;

  // `detectionsPerImage` limits the number of results for each image. It is at most the number of
  // results that the output has room for, because all boxes can belong to the same image. A
  // negative `maxNumBox` stands for no limit: as an unsigned number, it is larger than
  // `maxResults`.
  const uint32_t maxResults = output[0], wantedResults = layer.maxNumBox;
  params.detectionsPerImage = std::min({wantedResults, maxResults, uint32_t{INT32_MAX}});
  params.sigma = layer.sigma;
  if (output.type == DataType::Float16) {
    params.elemSize = 2;
    params.F32_scoreThreshold = layer.scoreThreshold;
    params.F32_nmsThreshold = layer.nmsScoreThreshold;
    params.F32_IoUThreshold = layer.IoUThreshold;
  } else {
    // Converts a score to the scale and zero point of the stored scores, without rounding it.
    const auto quantize = [&](float score) {
      return double{score} / scores.GetScale() + scores.GetZeroPoint();
    };
    // The field can't hold a threshold above 255. If it held 255 instead, boxes with the largest
    // score would be selected.
    if (quantize(layer.scoreThreshold) > 255) {
      return fmt::format("BoxNmsLimit: scoreThreshold ({:g}) is above all scores.",
                         layer.scoreThreshold);
    }
    params.elemSize = 1;
    params.scoreThreshold = Saturate<uint8_t>(quantize(layer.scoreThreshold));
    params.nmsThreshold = Saturate<uint16_t>(quantize(layer.nmsScoreThreshold));
    params.IoUThreshold = Saturate<uint16_t>(double{layer.IoUThreshold} * kOne);
    params.inputZeroPoint = scores.GetZeroPoint();
    params.outputZeroPoint = output.GetZeroPoint();
  }

  CheckedNarrowing narrow;
  params.softNmsKernel = narrow(layer.kernelKind);
  params.roiDims = kCoordinatesOfBox;
  params.totNumRois = scores[0];
  params.numClasses = scores[1];
  params.outNumRois = output[0];
  if (!narrow.allFit || !PlanTiles(params, job.memory)) return "BoxNmsLimit: TileSetup fails.";
  SetOperation(record, OpType::BOXWITHNMS, params, /*version=*/0x200);
  return {};
}

namespace {

// The counts of a GenerateProposalsLayer: the `images` of the batch, the `anchors`, and the `boxes`
// of each image. `results` is how many boxes the layer selects at most.
struct ProposalCounts {
  uint64_t images, anchors, boxes, results;
};

// Finds a place in the DSP's memory for the buffers of a GenerateProposalsLayer, and writes it into
// the record. `elementSize` is that of scores and deltas, in bytes. Returns a message if the
// buffers don't fit.
Failure PlaceProposalBuffers(const LocalMemory& memory, const ProposalCounts& counts,
                             uint64_t elementSize, ProposalParams& params) {
  // Sizes in bytes. Coordinates have 16 bits, also in an 8-bit network.
  constexpr uint64_t kBoxSize = kCoordinatesOfBox * sizeof(uint16_t);
  constexpr uint64_t kExtentsSize = 4, kWorkspace = 1024;

  // The DSP expects its buffers in this order.
  uint64_t sizes[] = {
      counts.boxes * elementSize,                      // scores
      counts.boxes * kCoordinatesOfBox * elementSize,  // deltas
      counts.anchors * kBoxSize,                       // anchors
      counts.images * kExtentsSize,                    // image extents
      counts.boxes * kBoxSize,                         // all boxes
      counts.results * elementSize,                    // scores of the results
      counts.results * kBoxSize,                       // boxes of the results
      counts.images * sizeof(uint32_t),                // 32 bits for each image
      counts.results * sizeof(uint32_t),               // 32 bits for each result
      kWorkspace,                                      // intermediate results
  };
  uint64_t needed = 0;
  for (uint64_t& size : sizes) {
    size = AlignBuffer(size);
    needed += size;
  }

  // Buffers that are larger than both banks together get a longer message than other failures.
  const BanksInfo capacity = memory.GetCapacity();
  if (needed > uint64_t{capacity.bank0total} + capacity.bank1total) {
    return "GenerateProposals: Total buffer size is too large to fit in local memory. "
           "GenerateProposals: TileSetup fails.";
  }

  // Put each buffer completely into one of the two banks. If that fails and the banks are
  // contiguous, put the buffers one behind the other: then one buffer may lie in both banks.
  const auto banks = AssignBanksSplitFirst(sizes, capacity);
  if (!banks) return "GenerateProposals: TileSetup fails.";
  params.banksInfo = *banks;
  return {};
}

}  // namespace

// Writes the command for a GenerateProposalsLayer into `record`. At each pixel of a feature map,
// the layer places a box for each of the `anchors`, moves it by predicted `deltas`, and selects the
// boxes with the best scores. Returns a message if a factor can't be stored, or if the boxes don't
// fit into the DSP's memory.
Failure PlanProposals(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kScores, kDeltas, kAnchors, kImageExtents };
  const auto& layer = *job.layer.As<GenerateProposalsLayer>();
  const Shape deltas = job.GetInput(kDeltas);
  const Shape& anchors = layer.GetInput(kAnchors)->shape;
  CheckedNarrowing narrow;
  ProposalParams params;
  const bool isFloat16 = layer.GetOutput(0)->shape.type == DataType::Float16;

  // For data in half precision, the record has the strides and the threshold for overlaps as
  // floats. In an 8-bit network, they are fixed-point numbers, and the strides lose their fraction.
  if (isFloat16) {
    params.flagFP16 = 1;
    params.F32_spatialH = layer.spatialHeight;
    params.F32_spatialW = layer.spatialWidth;
    params.F32_threshold_nms = layer.iouThreshold;
  } else {
    const auto factor = QuantizeMultiplierSmallerThanOne(deltas.GetScale());
    if (!factor) return " kernelSetup : GenerateProposals, failed quantization setup ";
    params.delta_scale = factor->multiplier;
    params.delta_shift = factor->shift;
    params.delta_zeroPt = deltas.GetZeroPoint();
    params.anchor_zeroPt = anchors.GetZeroPoint();
    params.anchor_shift = params.out_bbox_shift = kCoordinateShift;
    constexpr int32_t kStrideShift = 20;
    params.spatial_shiftX = params.spatial_shiftY = kStrideShift;
    const auto toFixedPoint = [](float stride) {
      return int64_t{SaturatingCast<int32_t>(stride)} * (1 << kStrideShift);
    };
    params.spatial_scaleX = narrow(toFixedPoint(layer.spatialWidth));
    params.spatial_scaleY = narrow(toFixedPoint(layer.spatialHeight));
    params.threshold_nms = Saturate<uint16_t>(double{layer.iouThreshold} * kOne);
  }

  // There is a box for each pixel and each anchor.
  const uint64_t batch = deltas[0], anchorCount = anchors[0];
  const uint64_t boxes = anchorCount * deltas[1] * deltas[2];
  params.bBoxDelta = GetDims3(deltas);
  params.batch = narrow(batch);
  params.minimum_size = layer.minSize;
  params.num_anchors = narrow(anchorCount);
  params.maxImgW = narrow(deltas[2]);
  params.maxImgH = narrow(deltas[1]);
  params.num_rois = narrow(boxes);

  // The record has two limits: for the number of boxes before the selection, and for the number of
  // selected boxes. The layer has a number for each. If this number is below 1, the layer sets no
  // limit, but the record still gets one: `boxes - 1`.
  const auto getLimit = [&](int32_t count) { return count >= 1 ? uint64_t(count) : boxes - 1; };
  const uint64_t results = getLimit(layer.postNMSTopN);
  params.post_nms_topn = narrow(results);
  params.pre_nms_topn = narrow(getLimit(layer.preNMSTopN));

  const ProposalCounts counts = {
      .images = batch, .anchors = anchorCount, .boxes = boxes, .results = results};
  const uint64_t elementSize = isFloat16 ? 2 : 1;
  if (Failure failure = PlaceProposalBuffers(job.memory, counts, elementSize, params);
      !failure.empty()) {
    return failure;
  }
  if (!narrow.allFit) return "GenerateProposals: TileSetup fails.";
  SetOperation(record, OpType::GENPROPOSALS, params);
  return {};
}

namespace {

// Writes into the record how the DSP converts the elements of 8-bit heat maps. The scores can have
// another scale than the maps, so they need a factor. Returns false if it can't be stored.
bool SetHeatmapConversion(const Shape& maps, const Shape& scores, HeatmapParams& params) {
  const auto factor = QuantizeMultiplier(double{maps.GetScale()} / scores.GetScale());
  if (!factor) return false;
  params.heatMapZeroPt = maps.GetZeroPoint();
  params.outScoreZeroPt = scores.GetZeroPoint();
  params.outScoreMultiplier = factor->multiplier;
  params.outScoreShift = factor->shift;

  // The record also has the reciprocal of a map's width, as a fixed-point number.
  const Reciprocal widthReciprocal(/*extent=*/maps[2]);
  params.oneByHeatmapSizeScale = widthReciprocal.scale;
  params.oneByHeatmapSizeShift = widthReciprocal.shift;
  return true;
}

}  // namespace

// Writes the command for a HeatmapMaxKeyLayer into `record`. For each box and each key point, such
// as a shoulder, the layer finds the peak of a heat map: its position and its score. Returns a
// message if a factor can't be stored, or if no tile fits into the DSP's memory.
Failure PlanHeatmap(const Job& job, CommandRecord& record) {
  enum Result : uint32_t { kScores, kKeyPoints };
  const Shape maps = job.GetInput();
  const bool isFloat16 = maps.type == DataType::Float16;
  HeatmapParams params;
  params.input = GetDims4(maps);
  params.output = GetDims4(job.GetOutput(kKeyPoints));
  params.elemSize = isFloat16 ? 2 : 1;

  // The peak can lie between the elements of a map. The DSP only looks for it there if the map
  // isn't flatter than these tolerances, an absolute and a relative one.
  params.fpAtol = params.fpRtol = isFloat16 ? 0.001f : 0.00001f;

  const Shape& scores = job.layer.GetOutput(kScores)->shape;
  if (!isFloat16 && !SetHeatmapConversion(maps, scores, params)) {
    return "HEATMAP_MAX_KEYPOINT: Quantization setup failed";
  }
  if (!PlanTiles(params, job.memory)) return "HEATMAP_MAX_KEYPOINT: TileSetup fails.";

  constexpr uint16_t kVersion = 0x200;  // version 2.0 of the DSP's operation
  SetOperation(record, OpType::HEATMAXKEY, params, kVersion);
  return {};
}

namespace {

// Writes the fields that a CropAndResizeLayer needs only for 8-bit images: scales, zero points, and
// some fixed-point numbers, such as 1 / width of the result. FirstRoiAlignParams is the record of
// ROIALIGN, the DSP's operation for this layer.
void Set8BitFields(const Shape& input, const Shape& output, FirstRoiAlignParams& params) {
  params.zero_pointIn = input.GetZeroPoint();
  params.zero_pointOut = output.GetZeroPoint();
  params.scaleIn = input.GetScale();
  params.scaleOut = output.GetScale();

  // Despite their names, these are the strides along x and y. They are 1, as a fixed-point number
  // with 15 bits behind the point.
  params.widthX = params.widthY = kOne;

  // 1 / width and 1 / height of the result, each as a scale and a shift.
  const Reciprocal widthReciprocal(output[Dimensions::W]), heightReciprocal(output[Dimensions::H]);
  params.oneByPooledWidthScale = widthReciprocal.scale;
  params.oneByPooledWidthShift = widthReciprocal.shift;
  params.oneByPooledHeightScale = heightReciprocal.scale;
  params.oneByPooledHeightShift = heightReciprocal.shift;
}

}  // namespace

// Writes the command for a CropAndResizeLayer, which cuts boxes out of an image and resizes them,
// into `record`. Returns a message if no tile fits into the DSP's memory.
Failure PlanCropAndResize(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kImage, kBoxes };
  const Shape input = job.GetInput(kImage), output = job.GetOutput();
  const uint32_t boxCount = job.layer.GetInput(kBoxes)->shape[0];

  // Despite its name, ROIALIGN is the DSP's operation for a CropAndResizeLayer. The operation for a
  // RoiAlignLayer is ROIALIGNV2.
  FirstRoiAlignParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.output = GetDims4(output);
  params.output.n = boxCount;  // there is a result for each box

  // The DSP takes four samples along each axis for a pixel of the result.
  params.widthStride = params.heightStride = 1;
  params.sampling_ratioX = params.sampling_ratioY = 4;

  const bool is8Bit = input.type == DataType::UInt8Asymmetric;
  params.elemSize = is8Bit ? 1 : 2;
  if (is8Bit) Set8BitFields(input, output, params);

  if (!PlanTiles(params, job.memory)) return "CropAndResize: TileSetup fails.";
  SetOperation(record, OpType::ROIALIGN, params);
  return {};
}

}  // namespace quiren::vpu
