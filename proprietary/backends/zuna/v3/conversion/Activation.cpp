#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"
#include "proprietary/backends/zuna/weights/ChannelTables.h"
#include "qir/Float16.h"

// Converts activation functions. The element-wise engine computes some of them from bounds or
// slopes. For integers, it looks up most others in a table.

namespace quiren::zuna::V3_0 {
namespace {

enum PReluOperand : uint32_t { kTensor, kSlopes };

// An activation function as the engine knows it.
struct Activation {
  ActiMode mode;
  std::optional<ActLutMode> table = std::nullopt;        // the function's table, for integers only
  std::optional<ConstantOperand> slopes = std::nullopt;  // of a PReLU, one for each channel
};

// Creates the operations that load the slopes of a PReLU, one for each channel. For integers, a
// slope consists of a multiplier and a shift, which also convert from the scale of the input to
// that of the result. So the constants for them need the types of both. For floats, a slope is a
// half-precision number.
CfldPreluOp LoadSlopes(LoweringContext& context, CfldCfgOp configuration,
                       const ConstantOperand& slopes, ShapeType result) {
  const auto input = mlir::TypeAttr::get(context.operands[kTensor].getType());
  const auto slopeType = mlir::TypeAttr::get(context.GetType(slopes.shape));
  const auto output = mlir::TypeAttr::get(result);
  // Returns the type of a table that has a value of the type `type` for each slope.
  const auto getTableType = [&](qir::DataType type) {
    return context.GetType(qir::Shape(type, slopes.shape.dims()));
  };

  const bool isInteger = IsInteger(result.getShape().type);
  const auto factorType = getTableType(isInteger ? qir::DataType::Int32 : qir::DataType::Float16);
  Value factors =
      context.Create<PreluMulConstOp>(factorType, input, slopeType, slopes.data, output);
  Value shifts;  // stays null for floats
  if (isInteger) {
    shifts = context.Create<PreluShiftConstOp>(getTableType(qir::DataType::UInt8), input, slopeType,
                                               slopes.data, output);
  }
  return context.Create<CfldPreluOp>(configuration, factors, shifts);
}

// Replaces the layer by a flow that computes this activation: a chain of operations that load the
// input, compute, and store the result. `params` are annotations for the element-wise engine, such
// as bounds or factors.
LogicalResult LowerToActivation(LoweringContext& context, const Activation& activation,
                                const EngineParams& params) {
  const ShapeType type = context.GetResultType();
  const qir::Shape& result = type.getShape();
  const Value input = context.operands[kTensor];
  const auto inputType = context.GetDataType(GetValueShape(input));
  const auto resultType = context.GetDataType(result);

  context.StartLayerBlock();  // begins the flow, which context.Store ends

  // Load a table, if the activation needs one: the slopes of a PReLU, or the lookup table of a
  // function.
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

// Returns a lowering, which converts a layer, for an activation function without parameters.
Lowering LowerFunction(ActiMode mode, ActLutMode table) {
  return [=](LoweringContext& context) {
    return LowerToActivation(context, {mode, table}, EngineParams(context));
  };
}

// Replaces the layer, such as a ReLU6, by operations that limit its input to the range from `min`
// to `max`. These are real numbers, also if the tensors have quantized integers.
LogicalResult LowerToClamp(LoweringContext& context, ActiMode mode, float max, float min) {
  const qir::Shape& result = GetValueShape(context.source->getResult(0));
  const qir::Shape& input = GetValueShape(context.operands[kTensor]);
  EngineParams params(context);
  params.Add(annotations::realMax, max).Add(annotations::realMin, min);

  // For integers, the engine also needs the scale and the zero points, to convert the bounds and
  // its result.
  if (IsInteger(result.type)) {
    params.AddRequant(result, input)
        .Add(annotations::input1Scale, input.GetScale())
        .Add(annotations::EnableActRqu);
  }
  return LowerToActivation(context, {mode}, params);
}

// Returns a lowering, which converts a layer, for a clamp whose bounds are always the same.
Lowering LowerClamp(ActiMode mode, float max, float min) {
  return [=](LoweringContext& context) { return LowerToClamp(context, mode, max, min); };
}

// Converts a ReLU to a clamp. A ReLU has no upper bound, but for integers, the engine needs one:
// the real number for which the largest integer of the type stands.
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
                           EngineParams(context).Add(annotations::alpha, layer.getAlpha()));
}

// Converts a PReLU, which multiplies negative numbers by a slope, into operations of the
// element-wise engine. Fails if the slopes aren't constant. There can be one for all channels, or
// one for each.
LogicalResult LowerPRelu(LoweringContext& context) {
  const auto slopes = context.GetConstant(kSlopes);
  if (!slopes) return mlir::failure();
  const qir::Shape& result = GetValueShape(context.source->getResult(0));
  const qir::Shape& input = GetValueShape(context.operands[kTensor]);
  EngineParams params(context);
  if (IsInteger(result.type)) params.AddRequant(result, input);

  // If each channel has its own slope, they are loaded as a table.
  if (!HasSingleElement(slopes->shape)) {
    if (slopes->shape.GetNumElements() != input.Back()) return mlir::failure();
    return LowerToActivation(context, {ActiMode::Prelu, /*table=*/std::nullopt, slopes}, params);
  }

  // A single slope needs no table, since the engine's command has room for it. For integers, it is
  // a factor that also converts to the scale of the result.
  const std::vector<float> slope = GetSlopes(slopes->shape, slopes->data.getBytes());
  if (slope.empty()) return mlir::failure();
  if (IsInteger(result.type)) {
    params.Add(annotations::realMultiplier2, slope[0] * (input.GetScale() / result.GetScale()));
  } else {
    params.Add(annotations::negMulConst, Float16::FromFloat(slope[0]));
  }
  return LowerToActivation(context, {ActiMode::Prelu}, params);
}

}  // namespace

// Registers, for each kind of activation layer, the function that converts such a layer into
// operations of the element-wise engine. `ActLutMode` is the table in which the engine looks up the
// results of a function of integers.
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
