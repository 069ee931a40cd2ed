#include "proprietary/backends/zuna/OperandLimits.h"
#include "proprietary/backends/zuna/Transpose.h"
#include "proprietary/backends/zuna/legalization/Rewriter.h"
#include "proprietary/backends/zuna/v1/support/Rules.h"
#include "proprietary/backends/zuna/v1/tiling/TilingApi.h"

// Rules for layers that move, split or join data.

namespace quiren::zuna::V1_X {

using namespace qir;
using compiler::TargetId;

namespace {

// Before ZUNA 2.0, tensors of up to four channels have a layout of their own, which most of these
// layers can't read or write.
constexpr uint32_t kFewChannels = 4;
bool HasManyChannels(const Shape& shape) { return shape.Back() > kFewChannels; }

// `axis` is the one along which tensors are packed or unpacked.
void CheckPackedChannels(const Shape& part, uint32_t axis, const char* verb, LayerReport& report) {
  if (report.target >= TargetId::ZUNA_2_0) return;
  report.Need(HasManyChannels(part), "Cannot support channel size <= 4");
  report.Need(axis != part.GetRank(), "Cannot {} at last dimensions", verb);
}

// How a tensor lies in memory depends on the number of its channels: one, two to four, or more.
enum class ChannelLayout { kOne, kFew, kMany };
ChannelLayout GetChannelLayout(const Shape& shape) {
  const uint32_t channels = shape.Back();
  return channels == 1                               ? ChannelLayout::kOne
         : channels >= 2 && channels <= kFewChannels ? ChannelLayout::kFew
                                                     : ChannelLayout::kMany;
}

constexpr uint32_t kEndOfRows = 65536;  // a command counts batch * height in 16 bits

constexpr const char kSingleChannel[] = "Reshape with either IC or OC equal to 1 is disabled.";

void CheckReshapedChannels(LayerReport& report) {
  const ChannelLayout from = GetChannelLayout(report.in), to = GetChannelLayout(report.out);
  if (from == to) {
    report.Need(from != ChannelLayout::kOne, kSingleChannel);
  } else if (from != ChannelLayout::kMany) {
    report.Reject("Small input channel (<=4) reshape that changes data format.");
  } else {
    report.Need(to != ChannelLayout::kOne, kSingleChannel);
  }
}

// Returns whether there are tiles that the resize can be cut into. Only ZUNA 1.5 can lack them: it
// has extra rules for the tiles of a resize.
bool FitsScaled(const LayerReport& report) {
  return report.target != TargetId::ZUNA_1_5 ||
         TilingApiQuery(report.target, report.options, report.layer, {.excludeSmallBlocks = true});
}

// Some transpositions become a reshape in the end, which can't have more rows than a command can
// count.
void CheckRowsOfReshape(const TransposeLayer& layer, LayerReport& report) {
  const auto order = GetConstantValues<int32_t>(layer.GetInput(1));
  if (order.size() != 4 || report.in[Dimensions::N] != 1) return;
  const auto needRows = [&](uint64_t rows) {
    report.Need(rows < kEndOfRows, "reshape op batch * height size ({})", rows);
  };
  // Channels become the batch.
  if (order[0] == Dimensions::C) {
    return needRows(uint64_t{report.out[Dimensions::N]} * report.out[Dimensions::H]);
  }

  // Rows and columns become the first two axes.
  const bool movesRowsAndColumnsFirst =
      order[0] != Dimensions::N && order[1] != Dimensions::N && order[1] != Dimensions::C;
  if (!movesRowsAndColumnsFirst) return;
  // Pixels of 16 bytes and more are moved as a whole when rows and columns change places.
  const bool movesWholePixels =
      order.equals({2, 1, 0, 3}) && report.in.Back() * GetDataTypeSize(report.in.type) >= 16;
  const uint64_t pixels = uint64_t{report.in[Dimensions::H]} * report.in[Dimensions::W];
  if (!movesWholePixels) needRows(pixels);
}

// Returns whether the layer is a requantisation that the accelerator supports.
bool IsSupportedRequantization(const Layer* layer) {
  const auto* requantize = layer ? layer->As<RequantizeLayer>() : nullptr;
  return requantize && !requantize->GetInput(0)->shape.IsPerChannelQuantized() &&
         !ChangesSign(*requantize);
}

// Few channels can only be rearranged between neighbours that can use the same layout.
void CheckRearrangedChannels(const DepthToSpaceLayer& layer, LayerReport& report) {
  const Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  if (!input.HasSingleUse() || IsSupportedRequantization(input.GetProducer())) {
    report.Need(HasManyChannels(report.in), "Input channel size should be larger than 4.");
  }
  const Layer* user = output.HasSingleUse() ? output.uses.begin()->user : nullptr;
  const bool isLast = user && (user->Is<OutputLayer>() ||
                               (user->Is<RequantizeLayer>() && !IsSupportedRequantization(user)));
  report.Need(isLast || report.out.Back() >= kFewChannels,
              "Output channel size should be larger than or equal to 4.");
  if (report.out.Back() != 1) return;
  report.Need(report.questions.supportsDepthToSpace(layer), "Software D2S can not support oc1.");
  report.Need(report.in.Back() == kFewChannels,
              "In oc1 case, input channel size should be equal to 4.");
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
      report.Need(rows < kEndOfRows, "reshape op batch * height size ({})",
                  static_cast<uint32_t>(rows));
    }
  } else {
    report.NeedBatchBelow256(layer.GetInput(0));
  }
  report.Need(IsReshapeDimensionSupported(layer, kMaxBatch),
              "Cannot support the Reshape of which dimension may exceed 65535");
}

void Check(const TransposeLayer& layer, LayerReport& report) {
  if (report.target >= TargetId::ZUNA_2_0) {
    report.Need(IsAcceptedTransposePermutation(layer), "unsupported");
    CheckRowsOfReshape(layer, report);
    return report.NeedReshapes("Transpose", kMaxBatch);
  }
  const auto order = GetConstantValues<int32_t>(layer.GetInput(1));
  const auto isOrder = [&](std::initializer_list<int32_t> axes) { return order.equals(axes); };
  report.Need(isOrder({0}) || isOrder({1, 0, 2}) || isOrder({0, 2, 1, 3}),
              "Only supports transpose between H and W, rank < 4");
}

void Check(const ResizeLayer& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(0));
  report.Need(!layer.halfPixelCenters, "HalfPixelCenters is unsupported.");
  report.Need(report.target != TargetId::ZUNA_1_5 || layer.mode != ResizeMode::kNearest ||
                  layer.alignCorners,
              "Only support ResizeNearest with align_corners=true for ZUNA 1.5");
  constexpr uint32_t kMaxExtent = 8192;
  const uint32_t width = report.in[Dimensions::W], height = report.in[Dimensions::H];
  report.Need(width <= kMaxExtent, "input width cannot be greater than 8192 ({})", width);
  report.Need(height <= kMaxExtent, "input height cannot be greater than 8192 ({})", height);
  if (FitsScaled(report)) return;
  report.Reject("Can't find a valid tile.");
  report.Reject("[AlignCorner=True] (SF * (output-1)) must be equal or larger than (input-1).");
  report.Reject("[AlignCorner=false] (SF * output) must be equal or larger than input.");
}

void Check(const CropAndResizeLayer& layer, LayerReport& report) {
  enum Operand : uint32_t { kImages, kBoxes, kBoxIndices };
  report.Need(layer.GetInput(kBoxIndices)->IsConstant(), "Cannot support dynamic box index.");
  if (!report.Need(layer.GetInput(kBoxes)->IsConstant(), "Cannot support dynamic box.")) return;
  report.NeedBatchBelow256(layer.GetInput(kImages));
  report.Need(layer.GetInput(kBoxes)->shape.type == DataType::Float32,
              "Box type should be float32.");
  report.Need(layer.extrapolationValue == 0, "Only support extrapolation_value = 0.");
  report.Need(layer.mode == ResizeMode::kBilinear, "Only support BILINEAR mode.");
  CheckBoxes(layer, report);
  if (FitsScaled(report)) return;
  report.Reject("Can't find a valid tile.");
  report.Reject("SF * (outputSize-1) must be equal to Ceil((inputSize-1) * boxSize).");
}

}  // namespace quiren::zuna::V1_X
