#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/OutputStage.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"
#include "qir/LayerQueries.h"

// Layers with weights: all of them are one chain of operations.

namespace quiren::zuna::V3_0 {
namespace {

using mlir::TypeAttr;
using qir::DataType;
using qir::Shape;

// Two tensors that the convolution can read as one, in place of its input. Nothing when it has to
// wait for the concatenation.
std::optional<std::pair<Value, Value>> FindFusableConcat(const LoweringContext& context,
                                                         const Convolution& convolution) {
  const ConversionOptions& options = context.options;
  if (!options.enableConcatFusion || !options.fitsConvolutionBuffer) return std::nullopt;
  const Value input = context.source->getOperand(0);
  auto concat = input.getDefiningOp<mlir::qir::ConcatLayerOp>();
  if (!concat || concat->getNumOperands() != 2 || concat.getAxis() != 3 ||
      (options.concatFusionNeedsSingleUse && !input.hasOneUse())) {
    return std::nullopt;
  }
  const Shape &both = GetValueShape(input), &filter = convolution.filterType.getShape();
  const Shape &first = GetValueShape(concat->getOperand(0)),
              &second = GetValueShape(concat->getOperand(1));
  // Channels of the first part must fill whole words of four bytes.
  if (both.GetRank() != 4 || both[0] != 1 || first[3] % (4 / GetElementByteSize(first.type)) != 0 ||
      (IsFloat(both.type) && filter.IsQuantized()) ||
      (first.IsQuantized() && !(first.quant == second.quant && first.quant == both.quant)) ||
      !options.fitsConvolutionBuffer(both, filter, convolution.stride)) {
    return std::nullopt;
  }
  return std::pair(context.rewriter.getRemappedValue(concat->getOperand(0)),
                   context.rewriter.getRemappedValue(concat->getOperand(1)));
}

// What a convolution needs to know for each output: its bias, and how to rescale its sums.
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
  const auto getTable = [&](DataType type) { return context.GetType({type, {result[3]}}); };

  ChannelTables tables;
  // With a zero point in the input, the addends make up for it.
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

Value LoadChannelTables(LoweringContext& context, const Convolution& convolution) {
  const ChannelTables tables = MakeChannelTables(context, convolution);
  if (!tables.add && !tables.mul) return nullptr;
  uint32_t outputs = convolution.result.getShape()[3];
  if (convolution.mode == ConvMode::TnpsConv &&
      IsAsymmetric(GetValueShape(convolution.input).type)) {
    // A row for each phase, filled up to 16 outputs.
    outputs = AlignTo(outputs, 16) * convolution.stride.width * convolution.stride.height;
  }
  auto configuration = context.Create<CfldCfgOp>(context.GetUI32Attr(outputs));
  return context.Create<CfldConvTablesOp>(configuration, tables.add, tables.mul, tables.rquMul,
                                          tables.rquShift);
}

// The engine computes up to eight rows of a fully connected layer at once.
uint32_t GetFcBatch(uint32_t rows) {
  if (rows <= 2) return rows;
  return rows <= 4 ? 4 : 8;
}

// Operands that all of these layers have. Nothing for a computed bias.
std::optional<Convolution> ReadOperands(const LoweringContext& context) {
  const auto bias = context.GetConstant(2);
  if (!bias) return std::nullopt;
  const auto weights = context.GetConstant(1);
  Convolution convolution;
  convolution.result = context.GetResultType();
  convolution.input = context.operands[0];
  convolution.filter = context.operands[1];
  convolution.filterType = mlir::cast<ShapeType>(convolution.filter.getType()).NormalizeTo4D();
  if (weights) convolution.weights = weights->data;
  convolution.bias = *bias;
  return convolution;
}

LogicalResult ReplaceByConvolution(LoweringContext& context, const Convolution& convolution) {
  const Value result = LowerConvolution(context, convolution);
  return result ? context.Replace(result) : mlir::failure();
}

void SetWindow(Convolution& convolution, NNSize stride, NNSize dilation, const NNPadding& padding) {
  const Shape& filter = convolution.filterType.getShape();
  const auto getExtent = [](uint32_t taps, uint32_t rate) { return rate * (taps - 1) + 1; };
  const NNSize window{getExtent(filter[2], dilation.width), getExtent(filter[1], dilation.height)};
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

// The layers of a body are pictures to the engine, and so are those of the filter.
LogicalResult LowerConvolution3D(mlir::qir::Conv3DLayerOp layer, LoweringContext& context) {
  auto convolution = ReadOperands(context);
  const Shape &input = GetValueShape(layer->getOperand(0)),
              &filter = GetValueShape(layer->getOperand(1));
  const NNPadding3D& padding = layer.getPadding();
  if (!convolution || input.GetRank() != 5 || input[0] != 1 || filter.GetRank() != 5 ||
      layer.getStride().depth != 1 || layer.getDilationRate().depth != 1) {
    return mlir::failure();
  }
  // The command has four bits for each of these.
  const uint32_t depths[] = {input[1], filter[1], padding.front, padding.back};
  if (*llvm::max_element(depths) > 15) return mlir::failure();
  convolution->mode = ConvMode::Conv3D;
  convolution->conv3DInfo =
      Conv3DInfo::get(context.GetContext(), depths[0], depths[1], depths[2], depths[3]);
  SetWindow(*convolution, {layer.getStride().width, layer.getStride().height},
            {layer.getDilationRate().width, layer.getDilationRate().height},
            {padding.top, padding.right, padding.bottom, padding.left});
  return ReplaceByConvolution(context, *convolution);
}

// Each row is a picture of one pixel.
LogicalResult LowerFullyConnected(LoweringContext& context) {
  auto convolution = ReadOperands(context);
  if (!convolution) return mlir::failure();
  const ShapeType result = convolution->result;
  const Shape &filter = GetValueShape(context.source->getOperand(1)),
              &input = GetValueShape(convolution->input);
  if (filter.GetRank() != 2 || filter[0] != result.getShape()[3]) return mlir::failure();
  const uint32_t outputs = filter[0], inputs = filter[1],
                 rows = result.getShape().GetNumElements() / outputs;
  if (uint64_t{rows} * inputs != input.GetNumElements64()) return mlir::failure();
  const auto toPixels = [&](Shape type, uint32_t channels) {
    type.SetDimensions({rows, 1, 1, channels});
    return context.GetType(type);
  };

  // A constant that other layers read, too, has their form.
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

// How far apart the store engine writes neighbouring pixels of a transposed or dilated convolution.
// Nothing for others.
std::optional<NNSize> GetSpread(const Convolution& convolution) {
  if (convolution.mode == ConvMode::TnpsConv) return convolution.stride;
  if (convolution.dilationRate == NNSize{1, 1}) return std::nullopt;
  return convolution.dilationRate;
}

Value Convolve(LoweringContext& context, Convolution convolution) {
  const auto concat =
      convolution.mode == ConvMode::Conv ? FindFusableConcat(context, convolution) : std::nullopt;
  context.StartLayerBlock();
  if (concat) {
    convolution.input = context.rewriter.create<FusedConcatOp>(
        context.source->getOperand(0).getLoc(), convolution.input.getType(), concat->first,
        concat->second);
  }
  const auto inputType = mlir::cast<ShapeType>(convolution.input.getType()).NormalizeTo4D();
  const Value tables = LoadChannelTables(context, convolution);
  auto configuration = context.Create<CbldCfgOp>();
  auto input = context.Create<CbldActOp>(configuration, convolution.input);
  if (convolution.mode == ConvMode::Fc) SuggestBufferCMode(input, 16);
  auto weights = context.Create<CbldWtOp>(
      configuration, convolution.filter,
      ConvWeightModeAttr::get(context.GetContext(), convolution.weightMode));
  RequireBufferCMode(weights, 16);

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
    params.Add(notes::FcBatch, GetFcBatch(result[0]));
  } else if (convolution.mode == ConvMode::Dw) {
    params.Add(notes::DwMultiplier, result[3] / inputType.getShape()[3]);
  }
  AddAttributes(engine, params.get());

  auto store = context.Store(convolution.result, context.Create<ConvToSbOp>(engine));
  const auto spread = GetSpread(convolution);
  if (!spread) return store;
  RequireBufferCMode(store, 16);
  return context.Create<TnpsConvInterleaveOp>(convolution.result, store, *spread);
}

}  // namespace

Value LowerConvolution(LoweringContext& context, Convolution convolution) {
  // A single tap isn't further apart from anything.
  const Shape& filter = convolution.filterType.getShape();
  if (filter[2] < 2) convolution.dilationRate.width = 1;
  if (filter[1] < 2) convolution.dilationRate.height = 1;
  const bool isDilated = convolution.dilationRate != NNSize{1, 1};
  // The command has one place for both.
  if (isDilated && convolution.stride != NNSize{1, 1}) return nullptr;

  if (!GetSpread(convolution)) return Convolve(context, convolution);
  // Pixels can be spread over one picture only, and layers of a body belong together.
  if (convolution.mode == ConvMode::Conv3D) return nullptr;
  return LowerPictures(context, convolution.result, convolution.input,
                       [&](ShapeType result, Value picture) {
                         convolution.result = result;
                         convolution.input = picture;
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
