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

// Creates a table with an element of `elementType` for each slope of a PReLU. Its values are
// computed from the slopes and from the types of the tensors.
template <typename TableOp>
Value MakeSlopeTable(LoweringContext& context, const ConstantOperand& slopes, ShapeType result,
                     qir::DataType elementType) {
  const auto tableType = context.GetType(qir::Shape(elementType, slopes.shape.dims()));
  const auto inputType = mlir::TypeAttr::get(context.operands[kTensor].getType());
  const auto slopesType = mlir::TypeAttr::get(context.GetType(slopes.shape));
  return context.Create<TableOp>(tableType, inputType, slopesType, slopes.data,
                                 mlir::TypeAttr::get(result));
}

// Creates the operations that load the slopes of a PReLU. For floats, each slope becomes a
// half-precision number, and for integers a multiplier and a shift.
CfldPreluOp LoadSlopes(LoweringContext& context, CfldCfgOp configuration,
                       const ConstantOperand& slopes, ShapeType result) {
  using qir::DataType;
  const bool isInteger = IsInteger(result.getShape().type);
  const Value factors = MakeSlopeTable<PreluMulConstOp>(
      context, slopes, result, isInteger ? DataType::Int32 : DataType::Float16);
  Value shifts;
  if (isInteger) {
    shifts = MakeSlopeTable<PreluShiftConstOp>(context, slopes, result, DataType::UInt8);
  }
  return context.Create<CfldPreluOp>(configuration, factors, shifts);
}

// Creates the operations that load the table in which the engine looks up the results of a function
// of integers, such as a sigmoid. `function` selects the function.
Value LoadLookupTable(LoweringContext& context, CfldCfgOp configuration, ActLutMode function,
                      ShapeType result) {
  constexpr uint32_t kEntries = 256;
  const auto tableType = context.GetType({qir::DataType::Int32, {kEntries}});
  const auto inputType = mlir::TypeAttr::get(context.operands[kTensor].getType());
  auto values =
      context.Create<ActLutConstOp>(tableType, function, inputType, mlir::TypeAttr::get(result));
  return context.Create<CfldActLutOp>(configuration, values);
}

// The operations that load the tables of an activation onto the chip. Each is null if the
// activation doesn't need its table.
struct ActivationTables {
  Value lookup = {};  // the results of a function of integers
  Value slopes = {};  // of a PReLU
};

// Creates the configuration for loading a table that the element-wise engine needs.
CfldCfgOp ConfigureTableLoader(LoweringContext& context, ShapeType result) {
  const auto channels = context.GetUI32Attr(result.getShape()[kChannels]);
  const auto inputData = context.GetDataType(GetValueShape(context.operands[kTensor]));
  const auto resultData = context.GetDataType(result.getShape());
  return context.Create<CfldCfgOp>(channels, inputData, resultData);
}

// Creates the operations that load the table that an activation needs, if it needs one: the slopes
// of a PReLU, or the results of a function such as a sigmoid.
ActivationTables LoadTables(LoweringContext& context, const Activation& activation,
                            ShapeType result) {
  if (activation.slopes) {
    CfldCfgOp configuration = ConfigureTableLoader(context, result);
    return {.slopes = LoadSlopes(context, configuration, *activation.slopes, result)};
  }
  // The engine only looks up the results of a function if they are integers.
  if (activation.table && IsInteger(result.getShape().type)) {
    CfldCfgOp configuration = ConfigureTableLoader(context, result);
    return {.lookup = LoadLookupTable(context, configuration, *activation.table, result)};
  }
  return {};
}

// Replaces the layer by a flow that computes this activation. `params` are annotations for the
// element-wise engine, such as bounds or factors.
LogicalResult LowerToActivation(LoweringContext& context, const Activation& activation,
                                const EngineParams& params) {
  const ShapeType result = context.GetResultType();
  const Value input = context.operands[kTensor];
  context.StartLayerBlock();  // begins the flow, which context.Store ends
  const ActivationTables tables = LoadTables(context, activation, result);
  auto loadedInput = context.Create<SbToEweAct1Op>(context.Load(input));

  // The engine keeps its result inside until EweToSbOp passes it on.
  const auto internalType = context.GetNode(NodeKind::EweInternalResult);
  const auto resultData = mlir::TypeAttr::get(context.GetDataType(result.getShape()));
  const auto inputData = mlir::TypeAttr::get(context.GetDataType(GetValueShape(input)));
  auto engine = context.Create<EweActiOp>(internalType, loadedInput, tables.lookup, tables.slopes,
                                          activation.mode, resultData, inputData);
  AddAttributes(engine, params.get());
  auto engineResult = context.Create<EweToSbOp>(engine);
  return context.Replace(context.Store(result, engineResult)->getResults());
}

// Returns a lowering, which converts a layer, for an activation function without parameters.
Lowering LowerFunction(ActiMode mode, ActLutMode table) {
  return [=](LoweringContext& context) {
    return LowerToActivation(context, {mode, table}, EngineParams(context));
  };
}

// Replaces the layer, such as a ReLU6, by operations that limit its input to the range from `min`
// to `max`. These are real numbers, even if the tensors have quantized integers.
LogicalResult LowerToClamp(LoweringContext& context, ActiMode mode, float min, float max) {
  const qir::Shape& result = GetValueShape(context.source->getResult(0));
  const qir::Shape& input = GetValueShape(context.operands[kTensor]);
  EngineParams params(context);
  params.Add(annotations::realMax, max).Add(annotations::realMin, min);

  if (IsInteger(result.type)) {
    // The input and the result can have different scales. Let the engine convert the numbers.
    params.AddRequant(result, input).Add(annotations::EnableActRqu);
    // The bounds are compared with the input, so they will be converted to integers of its scale.
    params.Add(annotations::input1Scale, input.GetScale());
  }
  return LowerToActivation(context, {mode}, params);
}

// Returns a lowering, which converts a layer, for a clamp whose bounds are always the same.
Lowering LowerClamp(ActiMode mode, float min, float max) {
  return [=](LoweringContext& context) { return LowerToClamp(context, mode, min, max); };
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
  return LowerToClamp(context, ActiMode::Relu, /*min=*/0, max);
}

LogicalResult LowerClip(mlir::qir::ClipLayerOp layer, LoweringContext& context) {
  return LowerToClamp(context, ActiMode::Relu6, layer.getFloor(), layer.getCeiling());
}

LogicalResult LowerElu(mlir::qir::EluLayerOp layer, LoweringContext& context) {
  return LowerToActivation(context, {ActiMode::Elu, ActLutMode::Elu},
                           EngineParams(context).Add(annotations::alpha, layer.getAlpha()));
}

// Adds the factor by which the engine multiplies negative numbers to `params`. For integers, the
// factor also converts the numbers to the scale of the result.
void AddSlope(EngineParams& params, float slope, const qir::Shape& input,
              const qir::Shape& result) {
  if (IsInteger(result.type)) {
    params.Add(annotations::realMultiplier2, slope * (input.GetScale() / result.GetScale()));
  } else {
    params.Add(annotations::negMulConst, Float16::FromFloat(slope));
  }
}

// Converts a PReLU, which multiplies negative numbers by a slope. There can be one slope for all
// channels, which becomes a parameter of the engine, or one for each, which it reads from a table.
LogicalResult LowerPRelu(LoweringContext& context) {
  const auto slopes = context.GetConstant(kSlopes);
  if (!slopes) return mlir::failure();
  const qir::Shape& result = GetValueShape(context.source->getResult(0));
  const qir::Shape& input = GetValueShape(context.operands[kTensor]);
  EngineParams params(context);
  if (IsInteger(result.type)) params.AddRequant(result, input);

  const bool isSameForAllChannels = HasSingleElement(slopes->shape);
  if (isSameForAllChannels) {
    const std::vector<float> slope = GetSlopes(slopes->shape, slopes->data.getBytes());
    if (slope.empty()) return mlir::failure();  // the type of the constant isn't supported
    AddSlope(params, slope[0], input, result);
    return LowerToActivation(context, {ActiMode::Prelu}, params);
  }

  const uint32_t channels = input.Back();
  if (slopes->shape.GetNumElements() != channels) return mlir::failure();
  return LowerToActivation(context, {ActiMode::Prelu, /*table=*/std::nullopt, slopes}, params);
}

}  // namespace

// Registers the functions that convert activation layers. ActLutMode selects the table in which the
// engine looks up the results of a function of integers.
void AddActivationLowerings(LoweringTable& table) {
  using namespace mlir::qir;
  table.Add<ReLULayerOp>(LowerRelu);
  table.Add<ReLU1LayerOp>(LowerClamp(ActiMode::Relu1, /*min=*/-1, /*max=*/1));
  table.Add<ReLU6LayerOp>(LowerClamp(ActiMode::Relu6, /*min=*/0, /*max=*/6));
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
