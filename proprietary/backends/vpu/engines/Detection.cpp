#include <llvm/Support/MathExtras.h>

#include "common/Arithmetic.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Boxes around things in a picture: proposing, moving and selecting them, and looking into them.
// Coordinates are eighths of a pixel in 16 bits, or numbers in half precision.

namespace quiren::vpu {

using namespace qir;

namespace {

constexpr uint32_t kCoordinates = 4;  // of a box

// The nearest number that the field holds.
template <typename Field>
Field Saturate(double value) {
  constexpr double kMax = std::numeric_limits<Field>::max();
  return value > 0 ? static_cast<Field>(std::min(value, kMax)) : 0;
}

// 1 / extent as scale * 2^-shift, with a scale of 15 bits.
struct Reciprocal {
  explicit Reciprocal(uint32_t extent)
      : shift(extent == 1 ? 0 : llvm::Log2_64(uint64_t{32767} * extent)),
        scale(((uint64_t{1} << shift) + extent / 2) / extent) {}

  uint32_t shift, scale;
};

}  // namespace

Failure PlanBoxTransform(const Job& job, CommandRecord& record) {
  const Layer& layer = job.layer;
  const Shape &boxes = layer.GetInput(0)->shape, &deltas = layer.GetInput(1)->shape,
              &pictures = layer.GetInput(3)->shape;
  BoxTransformParams params;
  params.batch = pictures[0];
  params.tot_num_rois = layer.GetInput(2)->shape[0];
  params.num_classes = deltas[1] / kCoordinates;
  params.elemSize = boxes.type == DataType::Float16 ? 2 : 1;
  if (params.elemSize == 1) {
    const auto factor = QuantizeMultiplierSmallerThanOne(deltas.GetScale());
    FieldCheck fit;
    if (factor) {
      params.delta_scale = factor->multiplier;
      params.delta_shift = fit(factor->shift);
    }
    if (!factor || !fit.ok) return "BboxTransform kernelSetup: failed re-quantization setup";
    params.delta_zeroPt = deltas.GetZeroPoint();
    params.image_dims_shift = 3;
    params.image_dims_zeroPt = pictures.GetZeroPoint();
  }

  if (!PlanTiles(params, job.memory)) return "BboxTransform: TileSetup fails.";
  SetOperation(record, OpType::BOXTRANSFORM, params);
  return {};
}

Failure PlanBoxNms(const Job& job, CommandRecord& record) {
  const auto& layer = *job.layer.As<BoxNmsLimitLayer>();
  const Shape &scores = layer.GetInput(0)->shape, &output = layer.GetOutput(0)->shape;
  BoxNmsParams params;
  // Never more than there is room for. Of how many images the boxes are, only the data tells.
  const uint32_t room = output[0], wanted = layer.maxNumBox;  // below 0 stands for all
  params.detectionsPerImage = std::min({wanted, room, uint32_t{INT32_MAX}});
  params.sigma = layer.sigma;
  if (output.type == DataType::Float16) {
    params.elemSize = 2;
    params.F32_scoreThreshold = layer.scoreThreshold;
    params.F32_nmsThreshold = layer.nmsScoreThreshold;
    params.F32_IoUThreshold = layer.IoUThreshold;
  } else {
    const auto toSteps = [&](float score) {
      return double{score} / scores.GetScale() + scores.GetZeroPoint();
    };
    // The largest score would reach the largest threshold.
    if (toSteps(layer.scoreThreshold) > 255) {
      return fmt::format("BoxNmsLimit: scoreThreshold ({:g}) is above all scores.",
                         layer.scoreThreshold);
    }
    params.elemSize = 1;
    params.scoreThreshold = Saturate<uint8_t>(toSteps(layer.scoreThreshold));
    params.nmsThreshold = Saturate<uint16_t>(toSteps(layer.nmsScoreThreshold));
    params.IoUThreshold = Saturate<uint16_t>(double{layer.IoUThreshold} * 32768);
    params.inputZeroPoint = scores.GetZeroPoint();
    params.outputZeroPoint = output.GetZeroPoint();
  }
  FieldCheck fit;
  params.softNmsKernel = fit(layer.kernelKind);
  params.roiDims = kCoordinates;
  params.totNumRois = scores[0];
  params.numClasses = scores[1];
  params.outNumRois = output[0];
  if (!fit.ok || !PlanTiles(params, job.memory)) return "BoxNmsLimit: TileSetup fails.";
  SetOperation(record, OpType::BOXWITHNMS, params, 0x200);
  return {};
}

Failure PlanProposals(const Job& job, CommandRecord& record) {
  const auto& layer = *job.layer.As<GenerateProposalsLayer>();
  const Shape deltas = job.GetInput(1);
  const Shape& anchors = layer.GetInput(2)->shape;
  FieldCheck fit;
  ProposalParams params;
  const uint32_t element = layer.GetOutput(0)->shape.type == DataType::Float16 ? 2 : 1;
  if (element == 2) {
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
    params.anchor_shift = params.out_bbox_shift = 3;
    params.spatial_shiftX = params.spatial_shiftY = 20;
    const auto toFixed = [](float stride) {
      return int64_t{SaturatingCast<int32_t>(stride)} * (1 << 20);
    };
    params.spatial_scaleX = fit(toFixed(layer.spatialWidth));
    params.spatial_scaleY = fit(toFixed(layer.spatialHeight));
    params.threshold_nms = Saturate<uint16_t>(double{layer.iouThreshold} * 32768);
  }
  const uint64_t batch = deltas[0], anchorCount = anchors[0];
  const uint64_t boxes = anchorCount * deltas[1] * deltas[2];
  params.bBoxDelta = GetDims3(deltas);
  params.batch = fit(batch);
  params.minimum_size = layer.minSize;
  params.num_anchors = fit(anchorCount);
  params.maxImgW = fit(deltas[2]);
  params.maxImgH = fit(deltas[1]);
  params.num_rois = fit(boxes);
  const auto limit = [&](int32_t count) { return count >= 1 ? uint64_t(count) : boxes - 1; };
  const uint64_t results = limit(layer.postNMSTopN);
  params.post_nms_topn = fit(results);
  params.pre_nms_topn = fit(limit(layer.preNMSTopN));

  uint64_t sizes[] = {
      boxes * element,   4 * boxes * element, 8 * anchorCount, 4 * batch,   8 * boxes,
      results * element, 8 * results,         4 * batch,       4 * results, 1024};
  uint64_t needed = 0;
  for (uint64_t& size : sizes) needed += size = AlignBuffer(size);
  const BanksInfo capacity = job.memory.GetCapacity();
  if (needed > uint64_t{capacity.bank0total} + capacity.bank1total) {
    return "GenerateProposals: Total buffer size is too large to fit in local memory. "
           "GenerateProposals: TileSetup fails.";
  }
  const auto banks = AssignBanksSplitFirst(sizes, capacity);
  if (!fit.ok || !banks) return "GenerateProposals: TileSetup fails.";
  params.banksInfo = *banks;
  SetOperation(record, OpType::GENPROPOSALS, params);
  return {};
}

Failure PlanHeatmap(const Job& job, CommandRecord& record) {
  const Shape maps = job.GetInput();
  HeatmapParams params;
  params.input = GetDims4(maps);
  params.output = GetDims4(job.GetOutput(1));
  if (maps.type == DataType::Float16) {
    params.elemSize = 2;
    params.fpAtol = params.fpRtol = 0.001f;
  } else {
    const Shape& scores = job.layer.GetOutput(0)->shape;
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
  SetOperation(record, OpType::HEATMAXKEY, params, 0x200);
  return {};
}

Failure PlanCropAndResize(const Job& job, CommandRecord& record) {
  const Shape input = job.GetInput(), output = job.GetOutput();
  FirstRoiAlignParams params;
  params.input = GetDims3(input);
  params.batch = input[0];
  params.output = {output[3], output[2], output[1], job.layer.GetInput(1)->shape[0]};
  params.widthStride = params.heightStride = 1;
  params.sampling_ratioX = params.sampling_ratioY = 4;
  if (input.type == DataType::UInt8Asymmetric) {
    const Reciprocal width(output[2]), height(output[1]);
    params.elemSize = 1;
    params.zero_pointIn = input.GetZeroPoint();
    params.zero_pointOut = output.GetZeroPoint();
    params.scaleIn = input.GetScale();
    params.scaleOut = output.GetScale();
    params.widthX = params.widthY = 1 << 15;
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
