#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/OutputStage.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"
#include "qir/LayerQueries.h"

// Converts layers with weights. All of them become the same chain of operations, which
// CreateConvolutionFlow creates.

namespace quiren::zuna::V3_0 {
namespace {

using mlir::TypeAttr;
using qir::DataType;
using qir::Shape;

// Returns the operation that computes `input` if it concatenates the channels of two tensors that
// have a single image. Returns null otherwise.
mlir::qir::ConcatLayerOp FindConcatOfTwo(Value input) {
  auto concat = input.getDefiningOp<mlir::qir::ConcatLayerOp>();
  if (!concat || concat->getNumOperands() != 2 || concat.getAxis() != kChannels) return nullptr;
  const Shape& shape = GetValueShape(input);
  return shape.GetRank() == 4 && shape[kBatch] == 1 ? concat : nullptr;
}

// If the input of the convolution is a concatenation of two tensors, the engine may be able to read
// both of them, so that they needn't be concatenated in memory. Returns these tensors then. Returns
// std::nullopt if there is no such input, if the engine can't do that, or if the options don't
// allow it.
std::optional<std::pair<Value, Value>> FindFusableConcat(const LoweringContext& context,
                                                         const Convolution& convolution) {
  const ConversionOptions& options = context.options;
  if (!options.enableConcatFusion || !options.fitsConvolutionBuffer) return std::nullopt;
  const Value input = context.source->getOperand(kInput);
  if (options.concatFusionNeedsSingleUse && !input.hasOneUse()) return std::nullopt;
  mlir::qir::ConcatLayerOp concat = FindConcatOfTwo(input);
  if (!concat) return std::nullopt;

  // The engine reads words of four bytes, which the channels of the first part must fill.
  const Shape &both = GetValueShape(input), &filter = convolution.filterType.getShape();
  const Shape &first = GetValueShape(concat->getOperand(0)),
              &second = GetValueShape(concat->getOperand(1));
  constexpr uint32_t kWordBytes = 4;
  const bool fillsWords = first[kChannels] % (kWordBytes / GetElementByteSize(first.type)) == 0;

  // Both parts must have the scale and the zero point of the whole tensor. The engine can't combine
  // two parts in half precision with a quantized filter.
  const bool haveSameScale =
      !first.IsQuantized() || (first.quant == second.quant && first.quant == both.quant);
  const bool isHybrid = IsFloat(both.type) && filter.IsQuantized();
  if (!fillsWords || isHybrid || !haveSameScale) return std::nullopt;
  if (!options.fitsConvolutionBuffer(both, filter, convolution.stride)) return std::nullopt;

  // The operands of `concat` are results of layers. Return the tensors that have replaced them.
  return std::pair(context.rewriter.getRemappedValue(concat->getOperand(0)),
                   context.rewriter.getRemappedValue(concat->getOperand(1)));
}

// The tables of a convolution, with one value for each output. Each can be null.
struct ChannelTables {
  Value add;               // numbers that are added to the sums
  Value mul;               // zero points of the filter
  Value rquMul, rquShift;  // multipliers and shifts, by which the sums are rescaled
};

// Creates a constant with the numbers that the engine adds to the sums of a convolution, one for
// each output. They contain the bias, and account for the zero point of the input. Returns null if
// there is neither, so that the convolution needs no addends.
Value MakeAddends(LoweringContext& context, const Convolution& convolution) {
  const DataType inputDataType = GetValueShape(convolution.input).type;
  const ConstantOperand& bias = convolution.bias;
  const bool hasBias =
      AnyNonZero(bias.shape.type, bias.data.getBytes().data(), bias.shape.GetNumElements());
  if (!IsAsymmetric(inputDataType) && !hasBias) return nullptr;

  // When the compiled network is loaded, the addends are computed from these types.
  const auto inputType =
      TypeAttr::get(mlir::cast<ShapeType>(convolution.input.getType()).NormalizeTo4D());
  const auto filterType = TypeAttr::get(convolution.filterType);
  const auto resultType = TypeAttr::get(convolution.result);
  const DataType addendType = IsFloat(inputDataType) ? DataType::Float32 : DataType::Int32;
  const ShapeType type = context.GetType({addendType, {convolution.result.getShape()[kChannels]}});

  // What makes up for the zero point of the input depends on the weights. So the constant gets
  // them, unless the network computes them.
  const bool isComputed = !convolution.weights;  // the network computes the filter
  if (isComputed) {
    return context.Create<ConvAddOp>(type, convolution.mode, bias.data, filterType, inputType,
                                     resultType);
  }
  return context.Create<ConvAddConstOp>(type, convolution.mode, convolution.weights, bias.data,
                                        filterType, inputType, resultType);
}

// Creates the tables that the convolution needs: constants from which the engine takes a value for
// each output, such as its bias. Those that it doesn't need stay null.
ChannelTables MakeChannelTables(LoweringContext& context, const Convolution& convolution) {
  ChannelTables tables;
  tables.add = MakeAddends(context, convolution);

  // Normally, the zero point of the filter and the factor for the sums are in the convolution's
  // command. Only if each output has its own, they need tables.
  if (!convolution.filterType.getShape().IsPerChannelQuantized()) return tables;
  const auto inputType =
      TypeAttr::get(mlir::cast<ShapeType>(convolution.input.getType()).NormalizeTo4D());
  const auto filterType = TypeAttr::get(convolution.filterType);
  const auto biasType = TypeAttr::get(context.GetType(convolution.bias.shape));
  const auto resultType = TypeAttr::get(convolution.result);
  const uint32_t outputs = convolution.result.getShape()[kChannels];
  const ShapeType bytes = context.GetType({DataType::UInt8, {outputs}});
  const ShapeType integers = context.GetType({DataType::Int32, {outputs}});

  // Each constant only remembers the types. Its values are computed from them when the compiled
  // network is loaded.
  tables.mul = context.Create<ConvMulConstOp>(bytes, convolution.mode, filterType);
  tables.rquMul =
      context.Create<ConvRquMulConstOp>(integers, inputType, filterType, biasType, resultType);
  tables.rquShift =
      context.Create<ConvRquShiftConstOp>(bytes, inputType, filterType, biasType, resultType);
  return tables;
}

// Creates the operations that load the convolution's tables onto the chip. They have a value for
// each output, such as its bias. Returns null if the convolution needs none.
Value LoadChannelTables(LoweringContext& context, const Convolution& convolution) {
  const ChannelTables tables = MakeChannelTables(context, convolution);
  if (!tables.add && !tables.mul) return nullptr;

  // The loader must know how many values a table has.
  uint32_t outputs = convolution.result.getShape()[kChannels];
  if (convolution.mode == ConvMode::TnpsConv &&
      IsAsymmetric(GetValueShape(convolution.input).type)) {
    // A transposed convolution has several filters, one for each pixel of its stride (see
    // PhaseFilters.h). If the input has a zero point, each filter needs other addends. So the table
    // has a row for each, which is filled up to a multiple of 16 outputs.
    outputs = AlignTo(outputs, 16) * convolution.stride.width * convolution.stride.height;
  }
  auto configuration = context.Create<CfldCfgOp>(context.GetUI32Attr(outputs));
  return context.Create<CfldConvTablesOp>(configuration, tables.add, tables.mul, tables.rquMul,
                                          tables.rquShift);
}

// Returns how many rows of a fully connected layer the engine computes at once: 1, 2, 4 or 8.
uint32_t GetFcBatch(uint32_t rows) {
  if (rows <= 2) return rows;
  return rows <= 4 ? 4 : 8;
}

// Returns a convolution with the input, the filter, the bias and the result of the layer. The
// callers, which convert a kind of layer each, then set the other parameters, such as the stride.
// Returns std::nullopt if the bias isn't constant.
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

// Converts a 3-D convolution into operations of the convolution engine. To the engine, its input is
// a batch of images, one for each position along the depth axis, and its filter consists of a 2-D
// filter for each position. Fails if the engine can't compute it, for example because of a stride
// along the depth.
LogicalResult LowerConvolution3D(mlir::qir::Conv3DLayerOp layer, LoweringContext& context) {
  auto convolution = ReadOperands(context);
  const Shape &input = GetValueShape(layer->getOperand(kInput)),
              &filter = GetValueShape(layer->getOperand(kFilter));
  const NNPadding3D& padding = layer.getPadding();
  if (!convolution || input.GetRank() != 5 || input[0] != 1 || filter.GetRank() != 5 ||
      layer.getStride().depth != 1 || layer.getDilationRate().depth != 1) {
    return mlir::failure();
  }

  constexpr size_t kDepth = 1;        // the axis of both shapes
  constexpr uint32_t kMaxDepth = 15;  // the command has four bits for each of these numbers
  const uint32_t depths[] = {input[kDepth], filter[kDepth], padding.front, padding.back};
  if (*llvm::max_element(depths) > kMaxDepth) return mlir::failure();

  // The height and the width work as in a 2-D convolution.
  convolution->mode = ConvMode::Conv3D;
  convolution->conv3DInfo =
      Conv3DInfo::get(context.GetContext(), depths[0], depths[1], depths[2], depths[3]);
  SetWindow(*convolution, {layer.getStride().width, layer.getStride().height},
            {layer.getDilationRate().width, layer.getDilationRate().height},
            {padding.top, padding.right, padding.bottom, padding.left});
  return ReplaceByConvolution(context, *convolution);
}

// Converts a fully connected layer into operations of the convolution engine. To the engine, each
// row of its input is an image with a single pixel.
LogicalResult LowerFullyConnected(LoweringContext& context) {
  auto convolution = ReadOperands(context);
  if (!convolution) return mlir::failure();
  const ShapeType result = convolution->result;
  const Shape &filter = GetValueShape(context.source->getOperand(kFilter)),
              &input = GetValueShape(convolution->input);

  // Find out how many rows the input has, and check that the extents match.
  if (filter.GetRank() != 2 || filter[0] != result.getShape()[kChannels]) return mlir::failure();
  const uint32_t outputs = filter[0], inputs = filter[1];
  const uint32_t rows = result.getShape().GetNumElements() / outputs;
  if (uint64_t{rows} * inputs != input.GetNumElements64()) return mlir::failure();
  // Returns the type of a batch with an image for each row, which is a single pixel.
  const auto toPixels = [&](Shape type, uint32_t channels) {
    type.SetDimensions({rows, 1, 1, channels});
    return context.GetType(type);
  };

  // The engine needs a filter with the extents {outputs, 1, 1, inputs}. A constant filter normally
  // has them already. If other kinds of layers read it, too, it has others (see LowerConstant), and
  // this layer gets a constant of its own.
  convolution->filterType = context.GetType(filter).ToFullyConnected4D();
  if (convolution->filter.getType() != convolution->filterType) {
    convolution->filter =
        convolution->weights
            ? context.Create<ConstTensorOp>(convolution->filterType, convolution->weights)
            : Reshape(context, convolution->filterType, convolution->filter);
  }

  // Compute the convolution, and give the result the shape that the layer's result has.
  convolution->mode = ConvMode::Fc;
  convolution->weightMode = ConvWeightMode::WgtFCBatch1248;
  convolution->input = Reshape(context, toPixels(input, inputs), convolution->input);
  if (!convolution->filter || !convolution->input) return mlir::failure();
  convolution->result = toPixels(result.getShape(), outputs);
  return context.Replace(Reshape(context, result, LowerConvolution(context, *convolution)));
}

// A transposed or dilated convolution computes its result in several parts, and the store engine
// writes the pixels of each part between those of the others. Returns the distance between
// neighbouring pixels of a part. Returns std::nullopt for any other convolution.
std::optional<NNSize> GetSpread(const Convolution& convolution) {
  if (convolution.mode == ConvMode::TnpsConv) return convolution.stride;
  if (convolution.dilationRate == NNSize{1, 1}) return std::nullopt;
  return convolution.dilationRate;
}

// Creates a flow for the convolution: a chain of operations that load its input, filter and tables,
// compute, and store the result. The tables have values for each output, such as its bias. Returns
// the result.
Value CreateConvolutionFlow(LoweringContext& context, Convolution convolution) {
  // Begin the flow, which context.Store ends.
  const auto concat =
      convolution.mode == ConvMode::Conv ? FindFusableConcat(context, convolution) : std::nullopt;
  context.StartLayerBlock();

  // Load the tables, the input and the filter. If the input is a concatenation of two tensors, the
  // engine may be able to read both, without concatenating them in memory.
  if (concat) {
    convolution.input = context.rewriter.create<FusedConcatOp>(
        context.source->getOperand(kInput).getLoc(), convolution.input.getType(), concat->first,
        concat->second);
  }
  const auto inputType = mlir::cast<ShapeType>(convolution.input.getType()).NormalizeTo4D();
  const Value tables = LoadChannelTables(context, convolution);
  auto configuration = context.Create<CbldCfgOp>();
  auto input = context.Create<CbldActOp>(configuration, convolution.input);
  if (convolution.mode == ConvMode::Fc) SuggestBufferCMode(input, kDefaultCMode);
  auto weights = context.Create<CbldWtOp>(
      configuration, convolution.filter,
      ConvWeightModeAttr::get(context.GetContext(), convolution.weightMode));
  RequireBufferCMode(weights, kDefaultCMode);

  // Compute.
  auto engine = context.Create<ConvOp>(
      context.GetNode(NodeKind::ConvResult), input, weights, tables, convolution.mode,
      convolution.stride, convolution.padding, convolution.dilationRate, convolution.conv3DInfo,
      TypeAttr::get(convolution.result), TypeAttr::get(inputType));
  const Shape &filter = convolution.filterType.getShape(), &result = convolution.result.getShape();
  const AccumulatorBits accumulator = ComputeAccumulatorExtraBits(
      inputType.getShape(), filter, result, context.options.preferLargeAcc);
  EngineParams params(context);
  params.Add(annotations::Acc40BitShiftLength, accumulator.extraBits);
  if (convolution.mode == ConvMode::Fc) {
    params.Add(annotations::FcBatch, GetFcBatch(result[kBatch]));
  } else if (convolution.mode == ConvMode::Dw) {
    params.Add(annotations::DwMultiplier, result[kChannels] / inputType.getShape()[kChannels]);
  }
  AddAttributes(engine, params.get());

  // Store the result. For some convolutions, the store engine writes pixels apart from each other,
  // with `spread` as their distance.
  auto store = context.Store(convolution.result, context.Create<ConvToSbOp>(engine));
  const auto spread = GetSpread(convolution);
  if (!spread) return store;
  RequireBufferCMode(store, kDefaultCMode);
  return context.Create<TnpsConvInterleaveOp>(convolution.result, store, *spread);
}

}  // namespace

// Creates the operations that load the operands of a convolution, compute it, and store its result.
// Transposed and dilated convolutions need such a chain of operations for each image of the batch.
// Returns null if the engine doesn't support the convolution.
Value LowerConvolution(LoweringContext& context, Convolution convolution) {
  // Along an axis where the filter has a single tap, dilation changes nothing.
  const Shape& filter = convolution.filterType.getShape();
  if (filter[kFilterColumns] < 2) convolution.dilationRate.width = 1;
  if (filter[kFilterRows] < 2) convolution.dilationRate.height = 1;

  // The command has the same field for the stride and the dilation.
  const bool isDilated = convolution.dilationRate != NNSize{1, 1};
  if (isDilated && convolution.stride != NNSize{1, 1}) return nullptr;

  // If the store engine has to write pixels apart from each other, it can only write one image at a
  // time. So the images of a batch are computed one by one. This isn't possible for a 3-D
  // convolution, whose images belong together.
  if (!GetSpread(convolution)) return CreateConvolutionFlow(context, convolution);
  if (convolution.mode == ConvMode::Conv3D) return nullptr;
  return LowerImages(context, convolution.result, convolution.input,
                     [&](ShapeType result, Value image) {
                       convolution.result = result;
                       convolution.input = image;
                       return CreateConvolutionFlow(context, convolution);
                     });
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
