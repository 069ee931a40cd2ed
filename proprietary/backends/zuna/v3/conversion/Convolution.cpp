#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/OutputStage.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"
#include "qir/LayerQueries.h"

// Layers with weights. All of them become the same chain of operations, which Convolve creates.

namespace quiren::zuna::V3_0 {
namespace {

using mlir::TypeAttr;
using qir::DataType;
using qir::Shape;

// If the input of the convolution is a concatenation whose two parts the engine can read itself,
// returns these parts. Otherwise returns std::nullopt.
std::optional<std::pair<Value, Value>> FindFusableConcat(const LoweringContext& context,
                                                         const Convolution& convolution) {
  const ConversionOptions& options = context.options;
  if (!options.enableConcatFusion || !options.fitsConvolutionBuffer) return std::nullopt;
  const Value input = context.source->getOperand(kInput);
  auto concat = input.getDefiningOp<mlir::qir::ConcatLayerOp>();
  if (!concat || concat->getNumOperands() != 2 || concat.getAxis() != kChannels ||
      (options.concatFusionNeedsSingleUse && !input.hasOneUse())) {
    return std::nullopt;
  }

  // The engine reads one image, whose parts have the same scale. It reads words of four bytes,
  // which the channels of the first part must fill.
  constexpr uint32_t kWordBytes = 4;
  const Shape &both = GetValueShape(input), &filter = convolution.filterType.getShape();
  const Shape &first = GetValueShape(concat->getOperand(0)),
              &second = GetValueShape(concat->getOperand(1));
  if (both.GetRank() != 4 || both[kBatch] != 1 ||
      first[kChannels] % (kWordBytes / GetElementByteSize(first.type)) != 0 ||
      (IsFloat(both.type) && filter.IsQuantized()) ||
      (first.IsQuantized() && !(first.quant == second.quant && first.quant == both.quant)) ||
      !options.fitsConvolutionBuffer(both, filter, convolution.stride)) {
    return std::nullopt;
  }
  return std::pair(context.rewriter.getRemappedValue(concat->getOperand(0)),
                   context.rewriter.getRemappedValue(concat->getOperand(1)));
}

// Tables with one value for each output of a convolution, as `zuna.cfld_conv_tables` takes them.
// Each can be null.
struct ChannelTables {
  Value add, mul, rquMul, rquShift;
};

ChannelTables MakeChannelTables(LoweringContext& context, const Convolution& convolution) {
  const Shape& input = GetValueShape(convolution.input);
  const Shape &filter = convolution.filterType.getShape(), &result = convolution.result.getShape();
  const ConstantOperand& bias = convolution.bias;
  const auto inputType =
      TypeAttr::get(mlir::cast<ShapeType>(convolution.input.getType()).NormalizeTo4D());
  const auto filterType = TypeAttr::get(convolution.filterType);
  const auto resultType = TypeAttr::get(convolution.result);
  const auto getTable = [&](DataType type) { return context.GetType({type, {result[kChannels]}}); };

  // The addends are needed for a bias other than 0, and to account for the zero point of the input.
  ChannelTables tables;
  if (IsAsymmetric(input.type) ||
      AnyNonZero(bias.shape.type, bias.data.getBytes().data(), bias.shape.GetNumElements())) {
    const ShapeType type = getTable(IsFloat(input.type) ? DataType::Float32 : DataType::Int32);
    if (convolution.weights) {
      tables.add = context.Create<ConvAddConstOp>(type, convolution.mode, convolution.weights,
                                                  bias.data, filterType, inputType, resultType);
    } else {
      tables.add = context.Create<ConvAddOp>(type, convolution.mode, bias.data, filterType,
                                             inputType, resultType);
    }
  }

  // The zero point and the factor of a filter stand in the convolution's command, unless each
  // output has its own.
  if (filter.IsPerChannelQuantized()) {
    const auto biasType = TypeAttr::get(context.GetType(bias.shape));
    tables.mul =
        context.Create<ConvMulConstOp>(getTable(DataType::UInt8), convolution.mode, filterType);
    tables.rquMul = context.Create<ConvRquMulConstOp>(getTable(DataType::Int32), inputType,
                                                      filterType, biasType, resultType);
    tables.rquShift = context.Create<ConvRquShiftConstOp>(getTable(DataType::UInt8), inputType,
                                                          filterType, biasType, resultType);
  }
  return tables;
}

// Creates the operations that load the convolution's ChannelTables. Returns null if it needs none.
Value LoadChannelTables(LoweringContext& context, const Convolution& convolution) {
  const ChannelTables tables = MakeChannelTables(context, convolution);
  if (!tables.add && !tables.mul) return nullptr;
  uint32_t outputs = convolution.result.getShape()[kChannels];
  if (convolution.mode == ConvMode::TnpsConv &&
      IsAsymmetric(GetValueShape(convolution.input).type)) {
    // The table of addends has a row for each phase (see PhaseFilters.h). Each row is filled up to
    // a multiple of 16 outputs.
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

// Returns a convolution with the layer's operands, and all other parameters at their defaults.
// Returns std::nullopt if the network computes the bias.
std::optional<Convolution> ReadOperands(const LoweringContext& context) {
  const auto bias = context.GetConstant(kBias);
  if (!bias) return std::nullopt;
  const auto weights = context.GetConstant(kFilter);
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

// Sets stride, dilation and padding.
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

template <typename Layer, ConvMode mode, ConvWeightMode weightMode>
LogicalResult LowerConvolution2D(Layer layer, LoweringContext& context) {
  auto convolution = ReadOperands(context);
  if (!convolution) return mlir::failure();
  convolution->mode = mode;
  convolution->weightMode = weightMode;
  SetWindow(*convolution, layer.getStride(), layer.getDilationRate(), layer.getPadding());
  return ReplaceByConvolution(context, *convolution);
}

// To the engine, a 3-D input is a batch of images, one for each position along the depth axis. Its
// filter likewise has a 2-D filter for each position.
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

  convolution->mode = ConvMode::Conv3D;
  convolution->conv3DInfo =
      Conv3DInfo::get(context.GetContext(), depths[0], depths[1], depths[2], depths[3]);
  SetWindow(*convolution, {layer.getStride().width, layer.getStride().height},
            {layer.getDilationRate().width, layer.getDilationRate().height},
            {padding.top, padding.right, padding.bottom, padding.left});
  return ReplaceByConvolution(context, *convolution);
}

// To the engine, each row of the input is an image of one pixel.
LogicalResult LowerFullyConnected(LoweringContext& context) {
  auto convolution = ReadOperands(context);
  if (!convolution) return mlir::failure();
  const ShapeType result = convolution->result;
  const Shape &filter = GetValueShape(context.source->getOperand(kFilter)),
              &input = GetValueShape(convolution->input);
  if (filter.GetRank() != 2 || filter[0] != result.getShape()[kChannels]) return mlir::failure();
  const uint32_t outputs = filter[0], inputs = filter[1],
                 rows = result.getShape().GetNumElements() / outputs;
  if (uint64_t{rows} * inputs != input.GetNumElements64()) return mlir::failure();
  const auto toPixels = [&](Shape type, uint32_t channels) {
    type.SetDimensions({rows, 1, 1, channels});
    return context.GetType(type);
  };

  // The engine needs a filter with four extents. A constant has them already, unless other kinds of
  // layers read it as well (see LowerConstant). Then this layer gets a constant of its own.
  convolution->filterType = context.GetType(filter).ToFullyConnected4D();
  if (convolution->filter.getType() != convolution->filterType) {
    convolution->filter =
        convolution->weights
            ? context.Create<ConstTensorOp>(convolution->filterType, convolution->weights)
            : Reshape(context, convolution->filterType, convolution->filter);
  }
  convolution->mode = ConvMode::Fc;
  convolution->weightMode = ConvWeightMode::WgtFCBatch1248;
  convolution->input = Reshape(context, toPixels(input, inputs), convolution->input);
  if (!convolution->filter || !convolution->input) return mlir::failure();
  convolution->result = toPixels(result.getShape(), outputs);
  return context.Replace(Reshape(context, result, LowerConvolution(context, *convolution)));
}

// A transposed or dilated convolution computes its result in parts, whose pixels the store engine
// writes apart from each other. Returns the distance of neighbouring pixels of a part, and
// std::nullopt for any other convolution.
std::optional<NNSize> GetSpread(const Convolution& convolution) {
  if (convolution.mode == ConvMode::TnpsConv) return convolution.stride;
  if (convolution.dilationRate == NNSize{1, 1}) return std::nullopt;
  return convolution.dilationRate;
}

// Creates the flow of a convolution, and returns its result.
Value Convolve(LoweringContext& context, Convolution convolution) {
  const auto concat =
      convolution.mode == ConvMode::Conv ? FindFusableConcat(context, convolution) : std::nullopt;
  context.StartLayerBlock();

  // Load the tables, the input and the filter.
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
  params.Add(notes::Acc40BitShiftLength, accumulator.extraBits);
  if (convolution.mode == ConvMode::Fc) {
    params.Add(notes::FcBatch, GetFcBatch(result[kBatch]));
  } else if (convolution.mode == ConvMode::Dw) {
    params.Add(notes::DwMultiplier, result[kChannels] / inputType.getShape()[kChannels]);
  }
  AddAttributes(engine, params.get());

  // Store the result.
  auto store = context.Store(convolution.result, context.Create<ConvToSbOp>(engine));
  const auto spread = GetSpread(convolution);
  if (!spread) return store;
  RequireBufferCMode(store, kDefaultCMode);
  return context.Create<TnpsConvInterleaveOp>(convolution.result, store, *spread);
}

}  // namespace

Value LowerConvolution(LoweringContext& context, Convolution convolution) {
  // Along an axis where the filter has a single tap, dilation changes nothing.
  const Shape& filter = convolution.filterType.getShape();
  if (filter[kFilterColumns] < 2) convolution.dilationRate.width = 1;
  if (filter[kFilterRows] < 2) convolution.dilationRate.height = 1;

  // The command has the same field for the stride and the dilation.
  const bool isDilated = convolution.dilationRate != NNSize{1, 1};
  if (isDilated && convolution.stride != NNSize{1, 1}) return nullptr;

  // The store engine can only write pixels apart from each other if there is one image. So the
  // images of a batch are computed one by one, but those of a 3-D convolution belong together.
  if (!GetSpread(convolution)) return Convolve(context, convolution);
  if (convolution.mode == ConvMode::Conv3D) return nullptr;
  return LowerImages(context, convolution.result, convolution.input,
                     [&](ShapeType result, Value image) {
                       convolution.result = result;
                       convolution.input = image;
                       return Convolve(context, convolution);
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
