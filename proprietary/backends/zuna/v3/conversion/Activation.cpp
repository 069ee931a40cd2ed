#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"
#include "proprietary/backends/zuna/weights/ChannelTables.h"
#include "qir/Float16.h"

// Functions of one number: bounds, slopes, or a table with a value for each code.

namespace quiren::zuna::V3_0 {
namespace {

struct Activation {
  ActiMode mode;
  std::optional<ActLutMode> table = std::nullopt;        // for integers; the engine computes halves
  std::optional<ConstantOperand> slopes = std::nullopt;  // one for each channel
};

// A slope for each channel: on integers a multiplier and a shift, else a half.
CfldPreluOp LoadSlopes(LoweringContext& context, CfldCfgOp configuration,
                       const ConstantOperand& slopes, ShapeType result) {
  const auto input = mlir::TypeAttr::get(context.operands[0].getType());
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

LogicalResult Activate(LoweringContext& context, const Activation& activation,
                       const EngineParams& params) {
  const ShapeType type = context.GetResultType();
  const qir::Shape& result = type.getShape();
  const Value input = context.operands[0];
  const auto inputType = context.GetDataType(GetValueShape(input));
  const auto resultType = context.GetDataType(result);

  context.StartLayerBlock();
  Value table, slopes;
  if (activation.slopes || (activation.table && IsInteger(result.type))) {
    auto configuration =
        context.Create<CfldCfgOp>(context.GetUI32Attr(result[3]), inputType, resultType);
    if (activation.slopes) {
      slopes = LoadSlopes(context, configuration, *activation.slopes, type);
    } else {
      auto values = context.Create<ActLutConstOp>(
          context.GetType({qir::DataType::Int32, {256}}), *activation.table,
          mlir::TypeAttr::get(input.getType()), mlir::TypeAttr::get(type));
      table = context.Create<CfldActLutOp>(configuration, values);
    }
  }
  auto first = context.Create<SbToEweAct1Op>(context.Load(input));
  auto engine = context.Create<EweActiOp>(
      context.GetNode(NodeKind::EweInternalResult), first, table, slopes, activation.mode,
      mlir::TypeAttr::get(resultType), mlir::TypeAttr::get(inputType));
  AddAttributes(engine, params.get());
  return context.Replace(context.Store(type, context.Create<EweToSbOp>(engine))->getResults());
}

Lowering Function(ActiMode mode, ActLutMode table) {
  return [=](LoweringContext& context) {
    return Activate(context, {mode, table}, EngineParams(context));
  };
}

LogicalResult Clamp(LoweringContext& context, ActiMode mode, float max, float min) {
  const qir::Shape& result = GetValueShape(context.source->getResult(0));
  const qir::Shape& input = GetValueShape(context.operands[0]);
  EngineParams params(context);
  params.Add(notes::realMax, max).Add(notes::realMin, min);
  if (IsInteger(result.type)) {
    params.AddRequant(result, input)
        .Add(notes::input1Scale, input.GetScale())
        .Add(notes::EnableActRqu);
  }
  return Activate(context, {mode}, params);
}

Lowering ClampTo(ActiMode mode, float max, float min) {
  return [=](LoweringContext& context) { return Clamp(context, mode, max, min); };
}

// Integers have an upper bound even so: what the largest code stands for.
LogicalResult LowerRelu(LoweringContext& context) {
  const qir::Shape& input = GetValueShape(context.operands[0]);
  float max = 0;
  if (IsInteger(GetValueShape(context.source->getResult(0)).type)) {
    const uint32_t bits = GetDataTypeBits(input.type) - IsSignedInteger(input.type);
    const auto largest = static_cast<float>((uint64_t{1} << bits) - 1);
    max = (largest - input.GetZeroPoint()) * input.GetScale();
  }
  return Clamp(context, ActiMode::Relu, max, 0);
}

LogicalResult LowerClip(mlir::qir::ClipLayerOp layer, LoweringContext& context) {
  return Clamp(context, ActiMode::Relu6, layer.getCeiling(), layer.getFloor());
}

LogicalResult LowerElu(mlir::qir::EluLayerOp layer, LoweringContext& context) {
  return Activate(context, {ActiMode::Elu, ActLutMode::Elu},
                  EngineParams(context).Add(notes::alpha, layer.getAlpha()));
}

// A single slope is a factor of the engine, several are a table.
LogicalResult LowerPRelu(LoweringContext& context) {
  const auto slopes = context.GetConstant(1);
  if (!slopes) return mlir::failure();
  const qir::Shape& result = GetValueShape(context.source->getResult(0));
  const qir::Shape& input = GetValueShape(context.operands[0]);
  EngineParams params(context);
  if (IsInteger(result.type)) params.AddRequant(result, input);
  if (!HasSingleElement(slopes->shape)) {
    if (slopes->shape.GetNumElements() != input.Back()) return mlir::failure();
    return Activate(context, {ActiMode::Prelu, std::nullopt, slopes}, params);
  }
  const std::vector<float> slope = GetSlopes(slopes->shape, slopes->data.getBytes());
  if (slope.empty()) return mlir::failure();
  if (IsInteger(result.type)) {
    params.Add(notes::realMultiplier2, slope[0] * (input.GetScale() / result.GetScale()));
  } else {
    params.Add(notes::negMulConst, Float16::FromFloat(slope[0]));
  }
  return Activate(context, {ActiMode::Prelu}, params);
}

}  // namespace

void AddActivationLowerings(LoweringTable& table) {
  using namespace mlir::qir;
  table.Add<ReLULayerOp>(LowerRelu);
  table.Add<ReLU1LayerOp>(ClampTo(ActiMode::Relu1, 1, -1));
  table.Add<ReLU6LayerOp>(ClampTo(ActiMode::Relu6, 6, 0));
  table.Add<ClipLayerOp>(LowerClip);
  table.Add<PReluLayerOp>(LowerPRelu);
  table.Add<SigmoidLayerOp>(Function(ActiMode::Sigmoid, ActLutMode::Sigmoid));
  table.Add<TanhLayerOp>(Function(ActiMode::Tanh, ActLutMode::Tanh));
  table.Add<EluLayerOp>(LowerElu);
  table.Add<ExpLayerOp>(Function(ActiMode::Exp, ActLutMode::Exp));
  table.Add<RecipLayerOp>(Function(ActiMode::Rcp, ActLutMode::Recip));
  table.Add<SqrtLayerOp>(Function(ActiMode::Sqrt, ActLutMode::Sqrt));
  table.Add<HardSwishLayerOp>(Function(ActiMode::HardSwish, ActLutMode::HardSwish));
}

}  // namespace quiren::zuna::V3_0
