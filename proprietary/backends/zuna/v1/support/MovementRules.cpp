#include "proprietary/backends/zuna/OperandLimits.h"
#include "proprietary/backends/zuna/Transpose.h"
#include "proprietary/backends/zuna/v1/support/Rules.h"
#include "proprietary/backends/zuna/v1/tiling/TilingApi.h"

// Layers that move data, cut it up or put it together.

namespace quiren::zuna::V1_X {

using namespace qir;
using compiler::TargetId;

namespace {

bool HasChannels(const Shape& shape) { return shape.Back() > 4; }

void CheckPackedChannels(const Shape& part, uint32_t axis, const char* verb, LayerReport& report) {
  if (report.target >= TargetId::ZUNA_2_0) return;
  report.Need(HasChannels(part), "Cannot support channel size <= 4");
  report.Need(axis != part.GetRank(), "Cannot {} at last dimensions", verb);
}

// The accelerator keeps one channel, up to four, and more in different layouts.
enum class ChannelClass { kOne, kFew, kMany };
ChannelClass GetChannelClass(const Shape& shape) {
  const uint32_t channels = shape.Back();
  return channels == 1                    ? ChannelClass::kOne
         : channels >= 2 && channels <= 4 ? ChannelClass::kFew
                                          : ChannelClass::kMany;
}

constexpr const char kSingleChannel[] = "Reshape with either IC or OC equal to 1 is disabled.";

void CheckReshapedChannels(LayerReport& report) {
  const ChannelClass from = GetChannelClass(report.in), to = GetChannelClass(report.out);
  if (from == to) {
    report.Need(from != ChannelClass::kOne, kSingleChannel);
  } else if (from != ChannelClass::kMany) {
    report.Reject("Small input channel (<=4) reshape that changes data format.");
  } else {
    report.Need(to != ChannelClass::kOne, kSingleChannel);
  }
}

// The first generation scales a picture up tile by tile.
bool FitsScaled(const LayerReport& report) {
  return report.target != TargetId::ZUNA_1_5 ||
         TilingApiQuery(report.target, report.options, report.layer, {.excludeSmallBlocks = true});
}

// Rows and columns of a single picture that become the first axes of the result are rows of one
// reshape in the end. Larger pixels are moved as a whole before.
void CheckCountedPixels(const TransposeLayer& layer, LayerReport& report) {
  const auto order = GetConstantValues<int32_t>(layer.GetInput(1));
  if (order.size() != 4 || report.in[Dimensions::N] != 1) return;
  const auto needRows = [&](uint64_t rows) {
    report.Need(rows < 65536, "reshape op batch * height size ({})", rows);
  };
  // So are channels that become pictures.
  if (order[0] == 3)
    return needRows(uint64_t{report.out[Dimensions::N]} * report.out[Dimensions::H]);
  if (order[0] == 0 || order[1] == 0 || order[1] == 3) return;
  const bool movesPixels =
      order.equals({2, 1, 0, 3}) && report.in.Back() * GetDataTypeSize(report.in.type) >= 16;
  const uint64_t pixels = uint64_t{report.in[Dimensions::H]} * report.in[Dimensions::W];
  if (!movesPixels) needRows(pixels);
}

bool IsPlainRequantization(const Layer* layer) {
  const auto* requantize = layer ? layer->As<RequantizeLayer>() : nullptr;
  return requantize && !requantize->GetInput(0)->shape.IsPerChannelQuantized() &&
         !ChangesSign(*requantize);
}

// Few channels can be rearranged only where the neighbours don't depend on their layout.
void CheckRearrangedChannels(const DepthToSpaceLayer& layer, LayerReport& report) {
  const Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  if (!input.HasSingleUse() || IsPlainRequantization(input.GetProducer())) {
    report.Need(HasChannels(report.in), "Input channel size should be larger than 4.");
  }
  const Layer* user = output.HasSingleUse() ? output.uses.begin()->user : nullptr;
  const bool isLast = user && (user->Is<OutputLayer>() ||
                               (user->Is<RequantizeLayer>() && !IsPlainRequantization(user)));
  report.Need(isLast || report.out.Back() >= 4,
              "Output channel size should be larger than or equal to 4.");
  if (report.out.Back() != 1) return;
  report.Need(report.questions.supportsDepthToSpace(layer), "Software D2S can not support oc1.");
  report.Need(report.in.Back() == 4, "In oc1 case, input channel size should be equal to 4.");
}

}  // namespace

void Check(const ConcatLayer& layer, LayerReport& report) {
  for (const Tensor* input : layer.GetInputTensors()) {
    report.NeedBatchBelow256(input);
    if (!report.IsSupported()) return;
  }
}

void Check(const SplitLayer& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(0));
}
void Check(const PadLayer& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(0));
}
void Check(const SliceLayer& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(0));
}

void Check(const MirrorPadLayer& layer, LayerReport& report) {
  CheckMovement(layer, report);
  report.NeedBatchBelow256(layer.GetInput(0));
}

void Check(const StridedSliceLayer& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(0));
  CheckMovement(layer, report);
}

void Check(const PackLayer& layer, LayerReport& report) {
  report.NeedBatchBelow256({});
  CheckPackedChannels(report.in, layer.axis, "pack", report);
}

void Check(const UnpackLayer& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(0));
  CheckPackedChannels(report.out, layer.axis, "unpack", report);
}

void Check(const TileLayer& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(0));
  report.Need(layer.GetInput(1)->IsConstant(), "Only support constant multiples");
}

void Check(const ReverseLayer& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(0));
  CheckMovement(layer, report);
}

void Check(const SpaceToBatchLayer& layer, LayerReport& report) {
  report.Need(layer.GetInput(1)->IsConstant(), "Block sizes can't be dynamic.");
  report.Need(report.in[Dimensions::N] == 1, "batch size should be equal to 1");
  report.NeedNoConvolutionBehindOneChannel();
}

void Check(const SpaceToDepthLayer& layer, LayerReport& report) {
  report.NeedBatchOfOne(layer.GetInput(0));
}

void Check(const DepthToSpaceLayer& layer, LayerReport& report) {
  report.NeedBatchOfOne(layer.GetInput(0));
  if (report.target < TargetId::ZUNA_2_0) CheckRearrangedChannels(layer, report);
  report.NeedNoConvolutionBehindOneChannel();
}

void Check(const ReshapeLayer& layer, LayerReport& report) {
  if (report.target < TargetId::ZUNA_2_0) CheckReshapedChannels(report);
  const auto from = TryNormalizeTo4D(report.in), to = TryNormalizeTo4D(report.out);
  if (from && to && (*from)[Dimensions::N] != (*to)[Dimensions::N]) {
    for (const Dimensions& dims : {*from, *to}) {
      const uint64_t rows = uint64_t{dims[Dimensions::N]} * dims[Dimensions::H];
      report.Need(rows < 65536, "reshape op batch * height size ({})", static_cast<uint32_t>(rows));
    }
  } else {
    report.NeedBatchBelow256(layer.GetInput(0));
  }
  report.Need(IsReshapeDimensionSupported(layer, 255),
              "Cannot support the Reshape of which dimension may exceed 65535");
}

void Check(const TransposeLayer& layer, LayerReport& report) {
  if (report.target >= TargetId::ZUNA_2_0) {
    report.Need(IsAcceptedTransposePermutation(layer), "unsupported");
    CheckCountedPixels(layer, report);
    return report.NeedReshapes("Transpose", 255);
  }
  const auto order = GetConstantValues<int32_t>(layer.GetInput(1));
  const auto is = [&](std::initializer_list<int32_t> expected) { return order.equals(expected); };
  report.Need(is({0}) || is({1, 0, 2}) || is({0, 2, 1, 3}),
              "Only supports transpose between H and W, rank < 4");
}

void Check(const ResizeLayer& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(0));
  report.Need(!layer.halfPixelCenters, "HalfPixelCenters is unsupported.");
  report.Need(report.target != TargetId::ZUNA_1_5 || layer.mode != ResizeMode::kNearest ||
                  layer.alignCorners,
              "Only support ResizeNearest with align_corners=true for ZUNA 1.5");
  const uint32_t width = report.in[Dimensions::W], height = report.in[Dimensions::H];
  report.Need(width <= 8192, "input width cannot be greater than 8192 ({})", width);
  report.Need(height <= 8192, "input height cannot be greater than 8192 ({})", height);
  if (FitsScaled(report)) return;
  report.Reject("Can't find a valid tile.");
  report.Reject("[AlignCorner=True] (SF * (output-1)) must be equal or larger than (input-1).");
  report.Reject("[AlignCorner=false] (SF * output) must be equal or larger than input.");
}

void Check(const CropAndResizeLayer& layer, LayerReport& report) {
  report.Need(layer.GetInput(2)->IsConstant(), "Cannot support dynamic box index.");
  if (!report.Need(layer.GetInput(1)->IsConstant(), "Cannot support dynamic box.")) return;
  report.NeedBatchBelow256(layer.GetInput(0));
  report.Need(layer.GetInput(1)->shape.type == DataType::Float32, "Box type should be float32.");
  report.Need(layer.extrapolationValue == 0, "Only support extrapolation_value = 0.");
  report.Need(layer.mode == ResizeMode::kBilinear, "Only support BILINEAR mode.");
  CheckBoxes(layer, report);
  if (FitsScaled(report)) return;
  report.Reject("Can't find a valid tile.");
  report.Reject("SF * (outputSize-1) must be equal to Ceil((inputSize-1) * boxSize).");
}

}  // namespace quiren::zuna::V1_X
