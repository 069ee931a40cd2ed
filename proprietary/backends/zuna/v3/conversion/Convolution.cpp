#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/OutputStage.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"
#include "qir/LayerQueries.h"

// Converts layers with weights, except for transposed convolutions. CreateConvolutionFlow creates
// the operations that compute these layers.

namespace quiren::zuna::V3_0 {
namespace {

using mlir::TypeAttr;
using qir::DataType;
using qir::Shape;

// Returns the operation that computes `input` if it concatenates the channels of two 4-D tensors
// that have a single image. Returns null otherwise.
mlir::qir::ConcatLayerOp FindConcatOfTwo(Value input) {
  auto concat = input.getDefiningOp<mlir::qir::ConcatLayerOp>();
  if (!concat || concat->getNumOperands() != 2 || concat.getAxis() != kChannels) return nullptr;
  const Shape& shape = GetValueShape(input);
  return shape.GetRank() == 4 && shape[kBatch] == 1 ? concat : nullptr;
}

// Returns whether the channels and the types of both tensors of `concat` allow the convolution
// engine to read them with this filter, so that they needn't be concatenated in memory.
bool CanReadBothParts(mlir::qir::ConcatLayerOp concat, const Shape& filter) {
  const Shape& both = GetValueShape(concat->getResult(0));
  const Shape &first = GetValueShape(concat->getOperand(0)),
              &second = GetValueShape(concat->getOperand(1));

  constexpr uint32_t kWordBytes = 4;  // the first tensor's channels must fill whole words
  const uint32_t channelsPerWord = kWordBytes / GetElementByteSize(first.type);
  const bool fillsWords = first[kChannels] % channelsPerWord == 0;
  if (!fillsWords) return false;

  // The compiler doesn't let a convolution with a quantized filter read two tensors of floats at
  // once.
  if (IsFloat(both.type) && filter.IsQuantized()) return false;
  return !first.IsQuantized() || (first.quant == second.quant && first.quant == both.quant);
}

// Returns whether the options allow a convolution to read the two tensors that `input`
// concatenates.
bool IsConcatFusionAllowed(const ConversionOptions& options, Value input) {
  if (!options.enableConcatFusion || options.fitsConvolutionBuffer == nullptr) return false;
  return !options.concatFusionNeedsSingleUse || input.hasOneUse();
}

// If the input of the convolution concatenates two tensors, and the engine can read both of them,
// returns these tensors. Then they needn't be concatenated in memory. Returns std::nullopt for all
// modes but ConvMode::Conv, and if the options don't allow this.
std::optional<std::pair<Value, Value>> FindFusableConcat(const LoweringContext& context,
                                                         const Convolution& convolution) {
  const ConversionOptions& options = context.options;
  const Value input = context.source->getOperand(kInput);
  if (convolution.mode != ConvMode::Conv || !IsConcatFusionAllowed(options, input)) return {};

  const Shape& filter = convolution.filterType.getShape();
  mlir::qir::ConcatLayerOp concat = FindConcatOfTwo(input);
  if (!concat || !CanReadBothParts(concat, filter)) return {};
  if (!options.fitsConvolutionBuffer(GetValueShape(input), filter, convolution.stride)) return {};

  // `concat` still has its old operands. Return the tensors that take their place.
  return std::pair(context.rewriter.getRemappedValue(concat->getOperand(0)),
                   context.rewriter.getRemappedValue(concat->getOperand(1)));
}

// Returns the type of the convolution's input in its NHWC view, that is, with four axes. The types
// of the filter and of the result in `convolution` have four axes already.
ShapeType GetInputType(const Convolution& convolution) {
  return mlir::cast<ShapeType>(convolution.input.getType()).NormalizeTo4D();
}

// The tables of a convolution, normally with one value for each output. Each can be null.
struct ChannelTables {
  Value addends;  // numbers that are added to the sums
  Value filterZeroPoints;
  Value multipliers, shifts;  // by which the sums are rescaled
};

// Returns whether the convolution gets a table of numbers that are added to its sums.
bool NeedsAddends(const Convolution& convolution) {
  const ConstantOperand& bias = convolution.bias;
  return IsAsymmetric(GetValueShape(convolution.input).type) ||
         AnyNonZero(bias.shape.type, bias.data.getBytes().data(), bias.shape.GetNumElements());
}

// The types of a convolution's tensors, with their scales and zero points. The convolution's
// tables, such as its multipliers, depend on these types, but are only computed when they are
// written to memory. So the operations that stand for the tables get the types as attributes.
struct ConvolutionTypes {
  TypeAttr input, filter, bias, result;
};
ConvolutionTypes GetTypes(LoweringContext& context, const Convolution& convolution) {
  return {.input = TypeAttr::get(GetInputType(convolution)),
          .filter = TypeAttr::get(convolution.filterType),
          .bias = TypeAttr::get(context.GetType(convolution.bias.shape)),
          .result = TypeAttr::get(convolution.result)};
}

// Creates a constant with the numbers that the engine adds to the sums of a convolution, normally
// one for each output. Returns null if the bias is 0 and the type of the input has no zero point.
Value MakeAddends(LoweringContext& context, const Convolution& convolution) {
  if (!NeedsAddends(convolution)) return nullptr;
  const bool isFloat = IsFloat(GetValueShape(convolution.input).type);
  const ShapeType type = context.GetType(
      {isFloat ? DataType::Float32 : DataType::Int32, {convolution.result.getShape()[kChannels]}});
  const ConvolutionTypes types = GetTypes(context, convolution);
  const auto bias = convolution.bias.data;

  // If the input has a zero point, the sums must be corrected for it. The addends do that if the
  // filter is constant. Otherwise, the engine does, and the addends are only the bias.
  const bool isFilterConstant = bool(convolution.weights);
  if (isFilterConstant) {
    return context.Create<ConvAddConstOp>(type, convolution.mode, convolution.weights, bias,
                                          types.filter, types.input, types.result);
  }
  return context.Create<ConvAddOp>(type, convolution.mode, bias, types.filter, types.input,
                                   types.result);
}

// Returns the type of a table with an element for each output of the convolution.
ShapeType GetTableType(LoweringContext& context, const Convolution& convolution, DataType element) {
  return context.GetType({element, {convolution.result.getShape()[kChannels]}});
}

// Creates a constant with the zero point of the filter for each output.
Value MakeFilterZeroPoints(LoweringContext& context, const Convolution& convolution) {
  using FilterZeroPointsOp = ConvMulConstOp;  // has its name from a field of the command
  return context.Create<FilterZeroPointsOp>(GetTableType(context, convolution, DataType::UInt8),
                                            convolution.mode,
                                            GetTypes(context, convolution).filter);
}

// Creates a constant with the multipliers or the shifts, as `Op` says, by which the sums of each
// output are brought to the scale of the result.
template <typename Op>
Value MakeFactors(LoweringContext& context, const Convolution& convolution, DataType element) {
  const ConvolutionTypes types = GetTypes(context, convolution);
  return context.Create<Op>(GetTableType(context, convolution, element), types.input, types.filter,
                            types.bias, types.result);
}

// Creates the tables that the convolution needs. Those that it doesn't need stay null.
ChannelTables MakeChannelTables(LoweringContext& context, const Convolution& convolution) {
  ChannelTables tables;
  tables.addends = MakeAddends(context, convolution);
  // If all outputs share a zero point and a scale, the convolution's command has these numbers, and
  // no tables are needed for them.
  if (!convolution.filterType.getShape().IsPerChannelQuantized()) return tables;

  tables.filterZeroPoints = MakeFilterZeroPoints(context, convolution);
  tables.multipliers = MakeFactors<ConvRquMulConstOp>(context, convolution, DataType::Int32);
  tables.shifts = MakeFactors<ConvRquShiftConstOp>(context, convolution, DataType::UInt8);
  return tables;
}

// Returns the length of the convolution's tables for the command that configures their loader:
// normally one value for each output.
uint32_t GetTableLength(const Convolution& convolution) {
  const uint32_t outputs = convolution.result.getShape()[kChannels];
  const bool hasInputZeroPoint = IsAsymmetric(GetValueShape(convolution.input).type);
  if (convolution.mode != ConvMode::TnpsConv || !hasInputZeroPoint) return outputs;

  // With a stride of 2 x 2, for example, a transposed convolution computes 2 x 2 pixels for each
  // pixel of its input. Each of these four pixels has a filter of its own, and each filter needs
  // its own addends to make up for the zero point of the input.
  constexpr uint32_t kRowAlignment = 16;
  const uint32_t filters = convolution.stride.width * convolution.stride.height;
  return AlignTo(outputs, kRowAlignment) * filters;
}

// Creates the operations that load the convolution's tables onto the chip. The tables normally have
// a value for each output, such as its bias. Returns null if the convolution needs none.
Value LoadChannelTables(LoweringContext& context, const Convolution& convolution) {
  const ChannelTables tables = MakeChannelTables(context, convolution);
  if (!tables.addends && !tables.filterZeroPoints) return nullptr;

  const uint32_t tableLength = GetTableLength(convolution);
  auto configuration = context.Create<CfldCfgOp>(context.GetUI32Attr(tableLength));
  return context.Create<CfldConvTablesOp>(configuration, tables.addends, tables.filterZeroPoints,
                                          tables.multipliers, tables.shifts);
}

// Returns how many rows of a fully connected layer the engine computes at once: 1, 2, 4 or 8.
uint32_t GetFcBatch(uint32_t rows) {
  if (rows <= 2) return rows;
  return rows <= 4 ? 4 : 8;
}

// Returns a convolution with the operands and the result of the layer, but without its other
// parameters, such as the stride. Returns std::nullopt if GetConstant finds no bias.
std::optional<Convolution> ReadOperands(const LoweringContext& context) {
  const auto bias = context.GetConstant(kBias);
  if (!bias) return std::nullopt;
  const auto weights = context.GetConstant(kFilter);  // std::nullopt if the network computes them
  Convolution convolution;
  convolution.result = context.GetResultType();
  convolution.input = context.operands[kInput];
  convolution.filter = context.operands[kFilter];
  convolution.filterType = mlir::cast<ShapeType>(convolution.filter.getType()).NormalizeTo4D();
  if (weights) convolution.weights = weights->data;
  convolution.bias = *bias;
  return convolution;
}

LogicalResult ReplaceByConvolution(LoweringContext& context, const Convolution& convolution) {
  const Value result = LowerConvolution(context, convolution);
  return result ? context.Replace(result) : mlir::failure();
}

// Sets the stride, the dilation and the padding of the convolution.
void SetWindow(Convolution& convolution, NNSize stride, NNSize dilation, const NNPadding& padding) {
  const Shape& filter = convolution.filterType.getShape();
  // The pixels that a window spans, with the gaps of the dilation.
  const auto getExtent = [](uint32_t taps, uint32_t rate) { return rate * (taps - 1) + 1; };
  const NNSize window{getExtent(filter[kFilterColumns], dilation.width),
                      getExtent(filter[kFilterRows], dilation.height)};
  convolution.stride = stride;
  convolution.dilationRate = dilation;
  convolution.padding = TrimPadding(NormalizeTo4D(GetValueShape(convolution.input)),
                                    convolution.result.getShape(), window, stride, padding);
}

// Converts a 2-D convolution.
template <typename Layer, ConvMode mode, ConvWeightMode weightMode>
LogicalResult LowerConvolution2D(Layer layer, LoweringContext& context) {
  auto convolution = ReadOperands(context);
  if (!convolution) return mlir::failure();
  convolution->mode = mode;
  convolution->weightMode = weightMode;
  SetWindow(*convolution, layer.getStride(), layer.getDilationRate(), layer.getPadding());
  return ReplaceByConvolution(context, *convolution);
}

// Returns the extents and the padding of a 3-D convolution along its depth axis. Returns null if
// the engine can't compute the convolution because of its batch or its depth axis.
Conv3DInfo GetDepthInfo(mlir::qir::Conv3DLayerOp layer) {
  const Shape &input = GetValueShape(layer->getOperand(kInput)),
              &filter = GetValueShape(layer->getOperand(kFilter));
  const bool isBatchOfOne = input.GetRank() == 5 && input[0] == 1;
  if (!isBatchOfOne || filter.GetRank() != 5) return {};
  if (layer.getStride().depth != 1 || layer.getDilationRate().depth != 1) return {};

  constexpr size_t kDepth = 1;  // the axis of both shapes
  const uint32_t inputDepth = input[kDepth], filterDepth = filter[kDepth];
  const uint32_t padFront = layer.getPadding().front, padBack = layer.getPadding().back;
  constexpr uint32_t kMaxDepth = 15;  // the command has four bits for each of these numbers
  if (std::max({inputDepth, filterDepth, padFront, padBack}) > kMaxDepth) return {};
  return Conv3DInfo::get(layer->getContext(), inputDepth, filterDepth, padFront, padBack);
}

// Converts a 3-D convolution. To the engine, its input is a batch of images, one for each position
// along the depth axis.
LogicalResult LowerConvolution3D(mlir::qir::Conv3DLayerOp layer, LoweringContext& context) {
  auto convolution = ReadOperands(context);
  if (!convolution) return mlir::failure();
  convolution->mode = ConvMode::Conv3D;
  convolution->conv3DInfo = GetDepthInfo(layer);
  if (!convolution->conv3DInfo) return mlir::failure();

  // The height and the width work as in a 2-D convolution.
  const NNPadding3D& padding = layer.getPadding();
  SetWindow(*convolution, {layer.getStride().width, layer.getStride().height},
            {layer.getDilationRate().width, layer.getDilationRate().height},
            {padding.top, padding.right, padding.bottom, padding.left});
  return ReplaceByConvolution(context, *convolution);
}

// Returns the filter of a fully connected layer with the extents {outputs, 1, 1, inputs}, which
// `convolution.filterType` has. Returns null if it can't be reshaped.
Value GetFullyConnectedFilter(LoweringContext& context, const Convolution& convolution) {
  const ShapeType type = convolution.filterType;
  if (convolution.filter.getType() == type) return convolution.filter;
  // The filter has other extents than `type`. If it is constant, create another constant with the
  // same weights and the extents of `type`.
  if (convolution.weights) return context.Create<ConstTensorOp>(type, convolution.weights);
  return Reshape(context, type, convolution.filter);
}

// Reshapes the tensors of a fully connected layer, so that a convolution can compute it. Each of
// the input's `rows` becomes an image with a single pixel, and so does each row of the result.
// Returns false if the store engine can't reshape the input or the filter.
bool TurnRowsIntoImages(LoweringContext& context, uint32_t rows, Convolution& convolution) {
  const Shape& filter = GetValueShape(context.source->getOperand(kFilter));
  const uint32_t outputs = filter[0], inputs = filter[1];

  // The filter gets the extents {outputs, 1, 1, inputs}.
  convolution.filterType = context.GetType(filter).ToFullyConnected4D();
  convolution.filter = GetFullyConnectedFilter(context, convolution);
  if (!convolution.filter) return false;

  const ShapeType inputType =
      ReplaceExtents(context, GetValueShape(convolution.input), {rows, 1, 1, inputs});
  convolution.input = Reshape(context, inputType, convolution.input);
  if (!convolution.input) return false;

  convolution.result =
      ReplaceExtents(context, convolution.result.getShape(), {rows, 1, 1, outputs});
  return true;
}

// Returns how many rows the input of a fully connected layer has. A row has as many elements as the
// filter has inputs. Returns 0 if the extents of the layer's operands and its result don't match.
uint32_t CountRows(const LoweringContext& context, const Convolution& layer) {
  const Shape &input = GetValueShape(layer.input), &result = layer.result.getShape(),
              &filter = GetValueShape(context.source->getOperand(kFilter));
  if (filter.GetRank() != 2 || filter[0] != result[kChannels]) return 0;
  const uint32_t outputs = filter[0], inputs = filter[1];
  const uint32_t rows = result.GetNumElements() / outputs;
  return uint64_t{rows} * inputs == input.GetNumElements64() ? rows : 0;
}

// Converts a fully connected layer into a convolution. To the engine, each row of the layer's input
// is an image with a single pixel, and so is each row of its result.
LogicalResult LowerFullyConnected(LoweringContext& context) {
  auto convolution = ReadOperands(context);
  if (!convolution) return mlir::failure();
  const uint32_t rows = CountRows(context, *convolution);
  if (rows == 0) return mlir::failure();

  const ShapeType layerResult = convolution->result;
  if (!TurnRowsIntoImages(context, rows, *convolution)) return mlir::failure();
  convolution->mode = ConvMode::Fc;
  convolution->weightMode = ConvWeightMode::WgtFCBatch1248;  // for 1, 2, 4 or 8 rows at once
  const Value images = LowerConvolution(context, *convolution);
  return context.Replace(Reshape(context, layerResult, images));  // turns the images into rows
}

// A transposed or dilated convolution computes its result in several parts, and the store engine
// writes the pixels of each part between those of the others. Returns the distance between
// neighbouring pixels of a part. Returns std::nullopt for any other convolution.
std::optional<NNSize> GetPixelDistance(const Convolution& convolution) {
  if (convolution.mode == ConvMode::TnpsConv) return convolution.stride;
  if (convolution.dilationRate == NNSize{1, 1}) return std::nullopt;
  return convolution.dilationRate;
}

// Returns some parameters of the convolution engine, which depend on the convolution's kind and on
// its tensors. `input` is the shape of its input.
EngineParams MakeConvolutionParams(LoweringContext& context, const Convolution& convolution,
                                   const Shape& input) {
  const Shape &filter = convolution.filterType.getShape(), &result = convolution.result.getShape();
  EngineParams params(context);

  // If the sums can need 35 bits, for example, the engine shifts them to the right by 3 bits, so
  // that they fit into 32.
  const AccumulatorBits accumulator = ComputeAccumulatorExtraBits(
      input, filter, result, /*reserve=*/context.options.preferLargeAcc);
  const uint32_t bitsBeyond32 = accumulator.extraBits;
  params.Add(annotations::Acc40BitShiftLength, bitsBeyond32);

  if (convolution.mode == ConvMode::Fc) {
    params.Add(annotations::FcBatch, GetFcBatch(result[kBatch]));
  } else if (convolution.mode == ConvMode::Dw) {
    params.Add(annotations::DwMultiplier, result[kChannels] / input[kChannels]);
  }
  return params;
}

// The operands of a convolution, as results of the operations that load them onto the chip.
struct LoadedConvolutionOperands {
  Value tables;  // null if the convolution needs none
  CbldActOp input;
  CbldWtOp filter;
};

// Creates the operations that load the input, the filter and the tables of a convolution.
LoadedConvolutionOperands LoadConvolutionOperands(LoweringContext& context,
                                                  const Convolution& convolution) {
  const Value tables = LoadChannelTables(context, convolution);
  auto configuration = context.Create<CbldCfgOp>();
  auto input = context.Create<CbldActOp>(configuration, convolution.input);
  auto filter = context.Create<CbldWtOp>(
      configuration, convolution.filter,
      ConvWeightModeAttr::get(context.GetContext(), convolution.weightMode));

  // In the default channel mode, each pixel in memory is filled up to whole lines. Filters require
  // this mode, and the input of a fully connected layer should have it.
  RequireBufferCMode(filter, kDefaultCMode);
  if (convolution.mode == ConvMode::Fc) SuggestBufferCMode(input, kDefaultCMode);
  return {tables, input, filter};
}

// Creates the operations that load the operands of a convolution and compute it.
ConvOp ComputeConvolution(LoweringContext& context, const Convolution& convolution) {
  const ShapeType inputType = GetInputType(convolution);
  LoadedConvolutionOperands loaded = LoadConvolutionOperands(context, convolution);
  auto engine = context.Create<ConvOp>(
      context.GetNode(NodeKind::ConvResult), loaded.input, loaded.filter, loaded.tables,
      convolution.mode, convolution.stride, convolution.padding, convolution.dilationRate,
      convolution.conv3DInfo, TypeAttr::get(convolution.result), TypeAttr::get(inputType));
  AddAttributes(engine, MakeConvolutionParams(context, convolution, inputType.getShape()).get());
  return engine;
}

// Returns an input of the type `type` for a convolution that reads two tensors as if they were one,
// with the channels of both.
Value CombineTensors(LoweringContext& context, mlir::Type type,
                     const std::pair<Value, Value>& tensors) {
  return context.rewriter.create<FusedConcatOp>(context.source->getOperand(kInput).getLoc(), type,
                                                tensors.first, tensors.second);
}

// A transposed or dilated convolution computes `result` in several parts. If `distance` is 2 along
// both axes, for example, a part has every second pixel of every second row. Lets `store` write the
// pixels of each part to their places in the whole result, and returns this result.
Value InterleaveParts(LoweringContext& context, ShapeType result, SteOp store, NNSize distance) {
  // The store engine can only leave gaps between pixels if each pixel fills whole lines of memory.
  RequireBufferCMode(store, kDefaultCMode);
  return context.Create<TnpsConvInterleaveOp>(result, store, distance);
}

// Creates a flow, the operations that load the operands of a convolution, compute it and store its
// result. Returns the result.
Value CreateConvolutionFlow(LoweringContext& context, Convolution convolution) {
  // If the input is a concatenation, the convolution may be able to read its two tensors instead.
  const auto twoTensors = FindFusableConcat(context, convolution);
  context.StartLayerBlock();  // begins the flow, which context.Store ends
  if (twoTensors) {
    convolution.input = CombineTensors(context, convolution.input.getType(), *twoTensors);
  }
  ConvOp engine = ComputeConvolution(context, convolution);
  SteOp store = context.Store(convolution.result, context.Create<ConvToSbOp>(engine));

  // A transposed or dilated convolution computes its result in several parts. The store engine must
  // write the pixels of each part between those of the others.
  const std::optional<NNSize> pixelDistance = GetPixelDistance(convolution);
  if (!pixelDistance) return store;
  return InterleaveParts(context, convolution.result, store, *pixelDistance);
}

}  // namespace

// Along an axis where the filter has a single element, dilation changes nothing. Removes it there.
static void RemoveUselessDilation(Convolution& convolution) {
  const Shape& filter = convolution.filterType.getShape();
  if (filter[kFilterColumns] < 2) convolution.dilationRate.width = 1;
  if (filter[kFilterRows] < 2) convolution.dilationRate.height = 1;
}

// Creates a flow for each image of the convolution's batch, and returns the results as one tensor.
static Value LowerEachImage(LoweringContext& context, const Convolution& convolution) {
  return LowerImages(context, convolution.result, convolution.input,
                     [&](ShapeType result, Value image) {
                       Convolution convolutionOfImage = convolution;
                       convolutionOfImage.result = result;
                       convolutionOfImage.input = image;
                       return CreateConvolutionFlow(context, std::move(convolutionOfImage));
                     });
}

// Creates the operations that compute a convolution, and returns its result. Returns null for a
// convolution with a stride and a dilation, and for a dilated 3-D one: the engine supports neither.
Value LowerConvolution(LoweringContext& context, Convolution convolution) {
  RemoveUselessDilation(convolution);
  const bool isDilated = convolution.dilationRate != NNSize{1, 1};
  const bool hasStride = convolution.stride != NNSize{1, 1};
  if (isDilated && hasStride) return nullptr;  // the command has the same field for both

  // A transposed or dilated convolution computes its result in several parts. The store engine can
  // only put them together for one image at a time.
  const bool hasSeveralParts = GetPixelDistance(convolution).has_value();
  if (!hasSeveralParts) return CreateConvolutionFlow(context, convolution);
  if (convolution.mode == ConvMode::Conv3D) return nullptr;  // its images belong together
  return LowerEachImage(context, convolution);
}

void AddConvolutionLowerings(LoweringTable& table) {
  using namespace mlir::qir;
  using enum ConvMode;
  using enum ConvWeightMode;
  table.Add<Conv2DLayerOp>(LowerConvolution2D<Conv2DLayerOp, Conv, Wgt1OC>);
  table.Add<DepthwiseConv2DLayerOp>(LowerConvolution2D<DepthwiseConv2DLayerOp, Dw, WgtDW>);
  table.Add<Conv3DLayerOp>(LowerConvolution3D);
  table.Add<FullyConnectedLayerOp>(LowerFullyConnected);
}

}  // namespace quiren::zuna::V3_0
