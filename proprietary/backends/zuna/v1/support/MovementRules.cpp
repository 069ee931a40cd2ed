#include "proprietary/backends/zuna/OperandLimits.h"
#include "proprietary/backends/zuna/Transpose.h"
#include "proprietary/backends/zuna/legalization/Rewriter.h"
#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/support/Rules.h"
#include "proprietary/backends/zuna/v1/tiling/TilingApi.h"

// Checks whether the accelerator supports layers that move, split or join data.

namespace quiren::zuna::V1_X {

using namespace qir;
using compiler::TargetId;

namespace {

// Tensors of up to four channels can have a special layout in memory. Before ZUNA 2.0, some layers
// that move, split or join data can't read or write this layout.
constexpr uint32_t kFewChannels = 4;
bool HasManyChannels(const Shape& shape) { return shape.Back() > kFewChannels; }

// A PackLayer joins tensors like `part` along a new axis, and an UnpackLayer takes them apart
// again. Before ZUNA 2.0, rejects the layer if the accelerator can't do that. `verb` is "pack" or
// "unpack".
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

// Rejects a reshape that ZUNA 1.5 and 1.7 can't run because of its channels. They can't run it if
// the input or the result has a single channel. Nor can they run it if the input has 2 to 4
// channels and the result has more than 4.
void CheckReshapedChannels(LayerReport& report) {
  const ChannelLayout from = GetChannelLayout(report.input), to = GetChannelLayout(report.output);
  if (from == to) {
    report.Need(from != ChannelLayout::kOne, kSingleChannel);
  } else if (from != ChannelLayout::kMany) {
    report.Reject("Small input channel (<=4) reshape that changes data format.");
  } else {
    report.Need(to != ChannelLayout::kOne, kSingleChannel);
  }
}

// The accelerator resizes an image tile by tile. Returns whether there are tiles for this resize
// that comply with the rules of ZUNA 1.5. Later versions don't have these rules, and so the result
// is always true for them.
bool HasTilesForResize(const Layer& resize, const LayerReport& report) {
  return report.target != TargetId::ZUNA_1_5 ||
         TilingApiQuery(report.target, report.options, resize, {.excludeWideBlocks = true});
}

// A command for each box cuts the box out of an image and resizes it. The image lies in memory in
// the same way for all of them. So there must be a kind of blocks with which each box has tiles.
bool HaveAllBoxesTiles(const CropAndResizeLayer& layer, const LayerReport& report) {
  const auto haveTiles = [&](tile::Block::Id block) {
    return TilingApiQuery(report.target, report.options, layer, {.block = block});
  };
  return haveTiles(tile::Block::W8H4C16) || haveTiles(tile::Block::W16H8C4);
}

// Returns whether CheckRowsOfReshape must check a transposition. It only checks those whose result
// begins with the channels, such as CNHW, or with the rows and the columns in any order, such as
// HWNC. `order` has the axes of the input in the order of the result.
bool BecomesReshape(llvm::ArrayRef<int32_t> order) {
  const auto isRowsOrColumns = [](int32_t axis) {
    return axis == Dimensions::H || axis == Dimensions::W;
  };
  return order[0] == Dimensions::C || (isRowsOrColumns(order[0]) && isRowsOrColumns(order[1]));
}

// Returns whether the transposition is an exception from the limit in CheckRowsOfReshape: if it
// only exchanges the batch and the columns, and a pixel has at least 16 bytes.
bool IsExemptFromRowLimit(llvm::ArrayRef<int32_t> order, const Shape& input) {
  const uint32_t pixelBytes = input.Back() * GetDataTypeSize(input.type);
  return order.equals({2, 1, 0, 3}) && pixelBytes >= 16;
}

// Some transpositions turn a single image into a batch, for example from NHWC to CNHW. Legalisation
// adds reshapes to them, and the command of a reshape can only count up to 65,535 rows. Rejects
// such a transposition if all images of its result together have more rows than that.
// BecomesReshape and IsExemptFromRowLimit tell which transpositions have this limit.
void CheckRowsOfReshape(const TransposeLayer& layer, LayerReport& report) {
  const auto order = GetConstantValues<int32_t>(layer.GetInput(1));  // of the axes
  const bool isSingleImage = order.size() == 4 && report.input[Dimensions::N] == 1;
  if (!isSingleImage || !BecomesReshape(order)) return;
  if (IsExemptFromRowLimit(order, report.input)) return;

  const uint64_t rows = uint64_t{report.output[Dimensions::N]} * report.output[Dimensions::H];
  report.Need(rows < kEndOfRows, "reshape op batch * height size ({})", rows);
}

// Returns whether the layer is a requantisation that the accelerator supports.
bool IsSupportedRequantization(const Layer* layer) {
  const auto* requantize = layer ? layer->As<RequantizeLayer>() : nullptr;
  return requantize && !requantize->GetInput(0)->shape.IsPerChannelQuantized() &&
         !ChangesSign(*requantize);
}

// Returns whether the only reader of the tensor is an output of the graph, or a requantisation that
// the accelerator doesn't support.
bool LeavesAccelerator(const Tensor& tensor) {
  const Layer* onlyReader = tensor.HasSingleUse() ? tensor.uses.begin()->user : nullptr;
  if (!onlyReader) return false;
  return onlyReader->Is<OutputLayer>() ||
         (onlyReader->Is<RequantizeLayer>() && !IsSupportedRequantization(onlyReader));
}

// Returns whether ZUNA 1.5 and 1.7 support a DepthToSpaceLayer with this input even if it has 4
// channels or fewer. They do if no other layer reads the input, and if it doesn't come from a
// requantisation on the accelerator.
bool CanReadFewChannels(const Tensor& input) {
  return input.HasSingleUse() && !IsSupportedRequantization(input.GetProducer());
}

// Rejects the layer, which turns channels into pixels, if ZUNA 1.5 and 1.7 can't run it with the
// numbers of channels that its input and its result have.
void CheckRearrangedChannels(const DepthToSpaceLayer& layer, LayerReport& report) {
  const uint32_t inputChannels = report.input.Back(), outputChannels = report.output.Back();

  // The input may only have few channels if no other layer reads it, and if it doesn't come from a
  // requantisation on the accelerator.
  if (inputChannels <= 4) {
    report.Need(CanReadFewChannels(*layer.GetInput(0)),
                "Input channel size should be larger than 4.");
  }
  // If the result has fewer than 4 channels, no other layer on the accelerator may read it. Its
  // only reader must be an output of the graph, or a requantisation that runs elsewhere because the
  // accelerator doesn't support it.
  if (outputChannels < 4) {
    report.Need(LeavesAccelerator(*layer.GetOutput()),
                "Output channel size should be larger than or equal to 4.");
  }

  // A result with a single channel is only possible if 4 channels become 2 x 2 pixels, and if the
  // accelerator has a command for that. In the messages, "D2S" stands for a DepthToSpaceLayer, and
  // "oc1" for a result with a single channel.
  if (outputChannels != 1) return;
  report.Need(report.questions.supportsDepthToSpace(layer), "Software D2S can not support oc1.");
  report.Need(inputChannels == 4, "In oc1 case, input channel size should be equal to 4.");
}

// Rejects a reshape of a batch that is too large. If the number of images stays the same, there can
// be up to 255 images. Otherwise, all images together can have up to 65,535 rows.
void CheckReshapedBatch(const ReshapeLayer& layer, LayerReport& report) {
  const Dimensions from = NormalizeTo4D(report.input), to = NormalizeTo4D(report.output);
  const bool keepsNumberOfImages = from[Dimensions::N] == to[Dimensions::N];
  if (keepsNumberOfImages) return report.NeedBatchBelow256(layer.GetInput(0));

  // A command can't change the number of images. So it may have to treat them as a single one, with
  // all of their rows. It counts rows in 16 bits.
  for (const Dimensions& dims : {from, to}) {
    const uint64_t rows = uint64_t{dims[Dimensions::N]} * dims[Dimensions::H];
    report.Need(rows < kEndOfRows, "reshape op batch * height size ({})",
                static_cast<uint32_t>(rows));
  }
}

// Rejects the transposition if ZUNA 1.5 and 1.7 can't run it. They can only exchange the rows and
// columns of an image, which has 3 axes, or of a batch of images, which has 4.
void CheckOrderBeforeZuna20(const TransposeLayer& layer, LayerReport& report) {
  const auto order = GetConstantValues<int32_t>(layer.GetInput(1));
  const auto isOrder = [&](std::initializer_list<int32_t> axes) { return order.equals(axes); };
  const bool changesNothing = isOrder({0});  // there is a single axis
  // The text says "rank < 4", but 4 axes are possible as well.
  report.Need(changesNothing || isOrder({1, 0, 2}) || isOrder({0, 2, 1, 3}),
              "Only supports transpose between H and W, rank < 4");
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
  CheckPackedChannels(report.input, layer.axis, "pack", report);
}

void Check(const UnpackLayer& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(0));
  CheckPackedChannels(report.output, layer.axis, "unpack", report);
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
  report.Need(report.input[Dimensions::N] == 1, "batch size should be equal to 1");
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

// Records in `report` why the accelerator can't run a reshape, if it can't.
void Check(const ReshapeLayer& layer, LayerReport& report) {
  if (report.target < TargetId::ZUNA_2_0) CheckReshapedChannels(report);
  CheckReshapedBatch(layer, report);

  // Each extent of a reshape must fit into 16 bits.
  report.Need(IsReshapeDimensionSupported(layer, /*batchLimit=*/kMaxBatch),
              "Cannot support the Reshape of which dimension may exceed 65535");
}

// Records in `report` why the accelerator can't run a transposition, if it can't.
void Check(const TransposeLayer& layer, LayerReport& report) {
  if (report.target < TargetId::ZUNA_2_0) return CheckOrderBeforeZuna20(layer, report);
  report.Need(IsAcceptedTransposePermutation(layer), "unsupported");

  // Legalisation adds reshapes to some transpositions. The accelerator must support these reshapes.
  CheckRowsOfReshape(layer, report);
  report.NeedReshapes("Transpose", /*batchLimit=*/kMaxBatch);
}

// Records in `report` why the accelerator can't run a resize, if it can't.
void Check(const ResizeLayer& layer, LayerReport& report) {
  report.NeedBatchBelow256(layer.GetInput(0));
  report.Need(!layer.halfPixelCenters, "HalfPixelCenters is unsupported.");
  if (report.target == TargetId::ZUNA_1_5 && layer.mode == ResizeMode::kNearest) {
    report.Need(layer.alignCorners,
                "Only support ResizeNearest with align_corners=true for ZUNA 1.5");
  }

  constexpr uint32_t kMaxExtent = 8192;
  const uint32_t width = report.input[Dimensions::W], height = report.input[Dimensions::H];
  report.Need(width <= kMaxExtent, "input width cannot be greater than 8192 ({})", width);
  report.Need(height <= kMaxExtent, "input height cannot be greater than 8192 ({})", height);

  if (HasTilesForResize(layer, report)) return;
  report.Reject("Can't find a valid tile.");
  // There may be no tile because the scale factor, "SF" in the text, breaks a rule of ZUNA 1.5. The
  // rule depends on `alignCorners`. Always report it for both values, true and false.
  report.Reject("[AlignCorner=True] (SF * (output-1)) must be equal or larger than (input-1).");
  report.Reject("[AlignCorner=false] (SF * output) must be equal or larger than input.");
}

// Records in `report` why the accelerator can't run a CropAndResizeLayer, if it can't. The operand
// `kBoxes` says which parts of the images are cut out.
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

  if (!HasTilesForResize(layer, report)) {
    report.Reject("Can't find a valid tile.");
    // There may be no tile because the scale factor, "SF" in the text, breaks a rule of ZUNA 1.5.
    // So report this rule as well.
    report.Reject("SF * (outputSize-1) must be equal to Ceil((inputSize-1) * boxSize).");
  }
  if (report.IsSupported()) {
    report.Need(HaveAllBoxesTiles(layer, report), "cannot fit on internal buffers");
  }
}

}  // namespace quiren::zuna::V1_X
