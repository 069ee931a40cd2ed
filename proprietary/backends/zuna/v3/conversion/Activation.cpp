#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"
#include "proprietary/backends/zuna/weights/ChannelTables.h"
#include "qir/Float16.h"

// Activations. The element-wise engine computes them with bounds or slopes. For integers it looks
// most functions up in a table.

namespace quiren::zuna::V3_0 {
namespace {

enum PReluOperand : uint32_t { kTensor, kSlopes };

struct Activation {
  ActiMode mode;
  std::optional<ActLutMode> table = std::nullopt;        // the function's table, for integers only
  std::optional<ConstantOperand> slopes = std::nullopt;  // of a PReLU, one for each channel
};

// Creates the operations that load the slopes of a PReLU. For integers, the engine takes a
// multiplier and a shift for each channel; for floats, a slope in half precision.
CfldPreluOp LoadSlopes(LoweringContext& context, CfldCfgOp configuration,
                       const ConstantOperand& slopes, ShapeType result) {
  const auto input = mlir::TypeAttr::get(context.operands[kTensor].getType());
  const auto slopeType = mlir::TypeAttr::get(context.GetType(slopes.shape));
  const auto output = mlir::TypeAttr::get(result);
  const auto getType = [&](qir::DataType type) {
    return context.GetType(qir::Shape(type, slopes.shape.dims()));
  };
  const bool isInteger = IsInteger(result.getShape().type);
  Value factors = context.Create<PreluMulConstOp>(
      getType(isInteger ? qir::DataType::Int32 : qir::DataType::Float16), input, slopeType,
      slopes.data, output);
  Value shifts;
  if (isInteger) {
    shifts = context.Create<PreluShiftConstOp>(getType(qir::DataType::UInt8), input, slopeType,
                                               slopes.data, output);
  }
  return context.Create<CfldPreluOp>(configuration, factors, shifts);
}

// Replaces the layer by a flow that computes this activation.
LogicalResult LowerToActivation(LoweringContext& context, const Activation& activation,
                                const EngineParams& params) {
  const ShapeType type = context.GetResultType();
  const qir::Shape& result = type.getShape();
  const Value input = context.operands[kTensor];
  const auto inputType = context.GetDataType(GetValueShape(input));
  const auto resultType = context.GetDataType(result);

  context.StartLayerBlock();

  // Load the table of slopes, or the lookup table.
  Value table, slopes;
  if (activation.slopes || (activation.table && IsInteger(result.type))) {
    auto configuration =
        context.Create<CfldCfgOp>(context.GetUI32Attr(result[kChannels]), inputType, resultType);
    if (activation.slopes) {
      slopes = LoadSlopes(context, configuration, *activation.slopes, type);
    } else {
      constexpr uint32_t kEntries = 256;
      auto values = context.Create<ActLutConstOp>(
          context.GetType({qir::DataType::Int32, {kEntries}}), *activation.table,
          mlir::TypeAttr::get(input.getType()), mlir::TypeAttr::get(type));
      table = context.Create<CfldActLutOp>(configuration, values);
    }
  }

  // Load the input, compute, and store the result.
  auto first = context.Create<SbToEweAct1Op>(context.Load(input));
  auto engine = context.Create<EweActiOp>(
      context.GetNode(NodeKind::EweInternalResult), first, table, slopes, activation.mode,
      mlir::TypeAttr::get(resultType), mlir::TypeAttr::get(inputType));
  AddAttributes(engine, params.get());
  return context.Replace(context.Store(type, context.Create<EweToSbOp>(engine))->getResults());
}

// Returns the lowering of a function without parameters.
Lowering LowerFunction(ActiMode mode, ActLutMode table) {
  return [=](LoweringContext& context) {
    return LowerToActivation(context, {mode, table}, EngineParams(context));
  };
}

// Replaces the layer by a flow that clamps its input to `min` and `max`.
LogicalResult LowerToClamp(LoweringContext& context, ActiMode mode, float max, float min) {
  const qir::Shape& result = GetValueShape(context.source->getResult(0));
  const qir::Shape& input = GetValueShape(context.operands[kTensor]);
  EngineParams params(context);
  params.Add(notes::realMax, max).Add(notes::realMin, min);
  if (IsInteger(result.type)) {
    params.AddRequant(result, input)
        .Add(notes::input1Scale, input.GetScale())
        .Add(notes::EnableActRqu);
  }
  return LowerToActivation(context, {mode}, params);
}

// Returns the lowering of a clamp with constant bounds.
Lowering LowerClamp(ActiMode mode, float max, float min) {
  return [=](LoweringContext& context) { return LowerToClamp(context, mode, max, min); };
}

// A ReLU has no upper bound, but for integers the engine needs one. It gets the number that the
// largest integer of the type stands for.
LogicalResult LowerRelu(LoweringContext& context) {
  const qir::Shape& input = GetValueShape(context.operands[kTensor]);
  float max = 0;
  if (IsInteger(GetValueShape(context.source->getResult(0)).type)) {
    const uint32_t bits = GetDataTypeBits(input.type) - IsSignedInteger(input.type);
    const auto largest = static_cast<float>((uint64_t{1} << bits) - 1);
    max = (largest - input.GetZeroPoint()) * input.GetScale();
  }
  return LowerToClamp(context, ActiMode::Relu, max, /*min=*/0);
}

LogicalResult LowerClip(mlir::qir::ClipLayerOp layer, LoweringContext& context) {
  return LowerToClamp(context, ActiMode::Relu6, layer.getCeiling(), layer.getFloor());
}

LogicalResult LowerElu(mlir::qir::EluLayerOp layer, LoweringContext& context) {
  return LowerToActivation(context, {ActiMode::Elu, ActLutMode::Elu},
                           EngineParams(context).Add(notes::alpha, layer.getAlpha()));
}

LogicalResult LowerPRelu(LoweringContext& context) {
  const auto slopes = context.GetConstant(kSlopes);
  if (!slopes) return mlir::failure();
  const qir::Shape& result = GetValueShape(context.source->getResult(0));
  const qir::Shape& input = GetValueShape(context.operands[kTensor]);
  EngineParams params(context);
  if (IsInteger(result.type)) params.AddRequant(result, input);

  // Slopes for all channels are loaded as a table.
  if (!HasSingleElement(slopes->shape)) {
    if (slopes->shape.GetNumElements() != input.Back()) return mlir::failure();
    return LowerToActivation(context, {ActiMode::Prelu, /*table=*/std::nullopt, slopes}, params);
  }

  // A single slope stands in the engine's command.
  const std::vector<float> slope = GetSlopes(slopes->shape, slopes->data.getBytes());
  if (slope.empty()) return mlir::failure();
  if (IsInteger(result.type)) {
    params.Add(notes::realMultiplier2, slope[0] * (input.GetScale() / result.GetScale()));
  } else {
    params.Add(notes::negMulConst, Float16::FromFloat(slope[0]));
  }
  return LowerToActivation(context, {ActiMode::Prelu}, params);
}

}  // namespace

void AddActivationLowerings(LoweringTable& table) {
  using namespace mlir::qir;
  table.Add<ReLULayerOp>(LowerRelu);
  table.Add<ReLU1LayerOp>(LowerClamp(ActiMode::Relu1, /*max=*/1, /*min=*/-1));
  table.Add<ReLU6LayerOp>(LowerClamp(ActiMode::Relu6, /*max=*/6, /*min=*/0));
  table.Add<ClipLayerOp>(LowerClip);
  table.Add<PReluLayerOp>(LowerPRelu);
  table.Add<SigmoidLayerOp>(LowerFunction(ActiMode::Sigmoid, ActLutMode::Sigmoid));
  table.Add<TanhLayerOp>(LowerFunction(ActiMode::Tanh, ActLutMode::Tanh));
  table.Add<EluLayerOp>(LowerElu);
  table.Add<ExpLayerOp>(LowerFunction(ActiMode::Exp, ActLutMode::Exp));
  table.Add<RecipLayerOp>(LowerFunction(ActiMode::Rcp, ActLutMode::Recip));
  table.Add<SqrtLayerOp>(LowerFunction(ActiMode::Sqrt, ActLutMode::Sqrt));
  table.Add<HardSwishLayerOp>(LowerFunction(ActiMode::HardSwish, ActLutMode::HardSwish));
}

}  // namespace quiren::zuna::V3_0
