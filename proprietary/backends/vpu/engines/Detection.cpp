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

constexpr uint32_t kCoordinates = 4;     // of a box
constexpr int32_t kCoordinateShift = 3;  // a pixel has 2^3 steps
constexpr int32_t kOne = 1 << 15;        // 1 as a fixed-point number, for thresholds and strides

// Returns the nearest number that a field of this type holds.
template <typename Field>
Field Saturate(double value) {
  constexpr double kMax = std::numeric_limits<Field>::max();
  return value > 0 ? static_cast<Field>(std::min(value, kMax)) : 0;
}

// Holds 1 / extent as scale * 2^-shift, with a scale of 15 bits.
struct Reciprocal {
  explicit Reciprocal(uint32_t extent)
      : shift(extent == 1 ? 0 : llvm::Log2_64(uint64_t{32767} * extent)),
        scale(((uint64_t{1} << shift) + extent / 2) / extent) {}

  uint32_t shift, scale;
};

}  // namespace

Failure PlanBoxTransform(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kBoxes, kDeltas, kImageOfBox, kImageExtents };
  const Layer& layer = job.layer;
  const Shape& boxes = layer.GetInput(kBoxes)->shape;
  const Shape& deltas = layer.GetInput(kDeltas)->shape;
  const Shape& images = layer.GetInput(kImageExtents)->shape;
  BoxTransformParams params;
  params.batch = images[0];
  params.tot_num_rois = layer.GetInput(kImageOfBox)->shape[0];
  params.num_classes = deltas[1] / kCoordinates;
  params.elemSize = boxes.type == DataType::Float16 ? 2 : 1;
  if (params.elemSize == 1) {
    const auto factor = QuantizeMultiplierSmallerThanOne(deltas.GetScale());
    FieldCheck toField;
    if (factor) {
      params.delta_scale = factor->multiplier;
      params.delta_shift = toField(factor->shift);
    }
    if (!factor || !toField.ok) return "BboxTransform kernelSetup: failed re-quantization setup";
    params.delta_zeroPt = deltas.GetZeroPoint();
    params.image_dims_shift = kCoordinateShift;
    params.image_dims_zeroPt = images.GetZeroPoint();
  }

  if (!PlanTiles(params, job.memory)) return "BboxTransform: TileSetup fails.";
  SetOperation(record, OpType::BOXTRANSFORM, params);
  return {};
}

Failure PlanBoxNms(const Job& job, CommandRecord& record) {
  const auto& layer = *job.layer.As<BoxNmsLimitLayer>();
  const Shape &scores = layer.GetInput(0)->shape, &output = layer.GetOutput(0)->shape;
  BoxNmsParams params;

  // The limit holds for each image. Only the data tells to how many images the boxes belong, so it
  // is at most what there is room for in all. A negative `maxNumBox` stands for no limit: as an
  // unsigned number it is larger than the others.
  const uint32_t room = output[0], wanted = layer.maxNumBox;
  params.detectionsPerImage = std::min({wanted, room, uint32_t{INT32_MAX}});
  params.sigma = layer.sigma;
  if (output.type == DataType::Float16) {
    params.elemSize = 2;
    params.F32_scoreThreshold = layer.scoreThreshold;
    params.F32_nmsThreshold = layer.nmsScoreThreshold;
    params.F32_IoUThreshold = layer.IoUThreshold;
  } else {
    // Returns a score as the number that is stored for it.
    const auto quantize = [&](float score) {
      return double{score} / scores.GetScale() + scores.GetZeroPoint();
    };
    // The field can't hold a threshold above 255. With 255, the largest score would pass.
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

  FieldCheck toField;
  params.softNmsKernel = toField(layer.kernelKind);
  params.roiDims = kCoordinates;
  params.totNumRois = scores[0];
  params.numClasses = scores[1];
  params.outNumRois = output[0];
  if (!toField.ok || !PlanTiles(params, job.memory)) return "BoxNmsLimit: TileSetup fails.";
  SetOperation(record, OpType::BOXWITHNMS, params, /*version=*/0x200);
  return {};
}

Failure PlanProposals(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kScores, kDeltas, kAnchors, kImageExtents };
  const auto& layer = *job.layer.As<GenerateProposalsLayer>();
  const Shape deltas = job.GetInput(kDeltas);
  const Shape& anchors = layer.GetInput(kAnchors)->shape;
  FieldCheck toField;
  ProposalParams params;
  const bool isFloat16 = layer.GetOutput(0)->shape.type == DataType::Float16;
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
    params.spatial_scaleX = toField(toFixedPoint(layer.spatialWidth));
    params.spatial_scaleY = toField(toFixedPoint(layer.spatialHeight));
    params.threshold_nms = Saturate<uint16_t>(double{layer.iouThreshold} * kOne);
  }

  // Each pixel of the deltas has a box for each anchor.
  const uint64_t batch = deltas[0], anchorCount = anchors[0];
  const uint64_t boxes = anchorCount * deltas[1] * deltas[2];
  params.bBoxDelta = GetDims3(deltas);
  params.batch = toField(batch);
  params.minimum_size = layer.minSize;
  params.num_anchors = toField(anchorCount);
  params.maxImgW = toField(deltas[2]);
  params.maxImgH = toField(deltas[1]);
  params.num_rois = toField(boxes);
  // A limit below 1 stands for none. The record then has one less than the number of boxes.
  const auto getLimit = [&](int32_t count) { return count >= 1 ? uint64_t(count) : boxes - 1; };
  const uint64_t results = getLimit(layer.postNMSTopN);
  params.post_nms_topn = toField(results);
  params.pre_nms_topn = toField(getLimit(layer.preNMSTopN));

  constexpr uint64_t kBoxSize = 8, kIndexSize = 4, kExtentsSize = 4, kWorkspace = 1024;
  const uint64_t elementSize = isFloat16 ? 2 : 1;
  uint64_t sizes[] = {boxes * elementSize,    kCoordinates * boxes * elementSize,
                      kBoxSize * anchorCount, kExtentsSize * batch,
                      kBoxSize * boxes,       results * elementSize,
                      kBoxSize * results,     kIndexSize * batch,
                      kIndexSize * results,   kWorkspace};
  uint64_t needed = 0;
  for (uint64_t& size : sizes) needed += size = AlignBuffer(size);
  const BanksInfo capacity = job.memory.GetCapacity();
  if (needed > uint64_t{capacity.bank0total} + capacity.bank1total) {
    return "GenerateProposals: Total buffer size is too large to fit in local memory. "
           "GenerateProposals: TileSetup fails.";
  }
  const auto banks = AssignBanksSplitFirst(sizes, capacity);
  if (!toField.ok || !banks) return "GenerateProposals: TileSetup fails.";
  params.banksInfo = *banks;
  SetOperation(record, OpType::GENPROPOSALS, params);
  return {};
}

Failure PlanHeatmap(const Job& job, CommandRecord& record) {
  enum Result : uint32_t { kScores, kKeyPoints };
  const Shape maps = job.GetInput();
  HeatmapParams params;
  params.input = GetDims4(maps);
  params.output = GetDims4(job.GetOutput(kKeyPoints));
  if (maps.type == DataType::Float16) {
    params.elemSize = 2;
    params.fpAtol = params.fpRtol = 0.001f;
  } else {
    const Shape& scores = job.layer.GetOutput(kScores)->shape;
    const auto factor = QuantizeMultiplier(double{maps.GetScale()} / scores.GetScale());
    if (!factor) return "HEATMAP_MAX_KEYPOINT: Quantization setup failed";
    const Reciprocal width(maps[2]);
    params.elemSize = 1;
    params.heatMapZeroPt = maps.GetZeroPoint();
    params.outScoreZeroPt = scores.GetZeroPoint();
    params.outScoreMultiplier = factor->multiplier;
    params.outScoreShift = factor->shift;
    params.oneByHeatmapSizeScale = width.scale;
    params.oneByHeatmapSizeShift = width.shift;
    params.fpAtol = params.fpRtol = 0.00001f;
  }
  if (!PlanTiles(params, job.memory)) return "HEATMAP_MAX_KEYPOINT: TileSetup fails.";
  SetOperation(record, OpType::HEATMAXKEY, params, /*version=*/0x200);
  return {};
}

Failure PlanCropAndResize(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kImage, kBoxes };
  const Shape input = job.GetInput(kImage), output = job.GetOutput();
  FirstRoiAlignParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.output = {output[3], output[2], output[1], job.layer.GetInput(kBoxes)->shape[0]};
  params.widthStride = params.heightStride = 1;
  params.sampling_ratioX = params.sampling_ratioY = 4;
  if (input.type == DataType::UInt8Asymmetric) {
    const Reciprocal width(output[2]), height(output[1]);
    params.elemSize = 1;
    params.zero_pointIn = input.GetZeroPoint();
    params.zero_pointOut = output.GetZeroPoint();
    params.scaleIn = input.GetScale();
    params.scaleOut = output.GetScale();
    params.widthX = params.widthY = kOne;
    params.oneByPooledWidthScale = width.scale;
    params.oneByPooledWidthShift = width.shift;
    params.oneByPooledHeightScale = height.scale;
    params.oneByPooledHeightShift = height.shift;
  } else {
    params.elemSize = 2;
  }
  if (!PlanTiles(params, job.memory)) return "CropAndResize: TileSetup fails.";
  SetOperation(record, OpType::ROIALIGN, params);
  return {};
}

}  // namespace quiren::vpu
