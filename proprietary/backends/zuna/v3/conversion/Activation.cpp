#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"
#include "proprietary/backends/zuna/weights/ChannelTables.h"
#include "qir/Float16.h"

// Converts activation functions. The element-wise engine computes some of them from bounds or
// slopes. For integers, it looks up the others in a table.

namespace quiren::zuna::V3_0 {
namespace {

enum PReluOperand : uint32_t { kTensor, kSlopes };

// An activation function as the engine knows it.
struct Activation {
  ActiMode mode;
  std::optional<ActLutMode> table = std::nullopt;        // the table that integers need, if any
  std::optional<ConstantOperand> slopes = std::nullopt;  // of a PReLU with one for each channel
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

// Creates the operations by which the element-wise engine applies an activation to the layer's
// input, and returns its result. `loadedInput` is this input after it has been loaded onto the
// chip. `tables` are the tables that the activation needs.
Value ApplyActivation(LoweringContext& context, ActiMode mode, Value loadedInput,
                      const ActivationTables& tables, const EngineParams& params) {
  // `loadedInput` doesn't tell the type of its elements, so take it from the layer's operand.
  const qir::Shape& input = GetValueShape(context.operands[kTensor]);
  const qir::Shape& result = context.GetResultType().getShape();
  const auto inputType = mlir::TypeAttr::get(context.GetDataType(input));
  const auto resultType = mlir::TypeAttr::get(context.GetDataType(result));

  // `loadedInput` lies in the share buffer (SB), the memory between the engines. Let the
  // element-wise engine (EWE) read it from there, and write the result there.
  auto engineInput = context.Create<SbToEweAct1Op>(loadedInput);
  auto activation = context.Create<EweActiOp>(engineInput, tables.lookup, tables.slopes,
                                              ActiModeAttr::get(context.GetContext(), mode),
                                              resultType, inputType);
  AddAttributes(activation, params.get());
  return context.Create<EweToSbOp>(activation);
}

// Replaces the layer by operations that load its input, apply the activation to it, and store the
// result. `params` are parameters of the element-wise engine, such as bounds or factors.
LogicalResult LowerToActivation(LoweringContext& context, const Activation& activation,
                                const EngineParams& params) {
  const ShapeType resultType = context.GetResultType();
  context.StartLayerBlock();  // the operations from here to context.Store run together
  const ActivationTables tables = LoadTables(context, activation, resultType);
  const Value input = context.Load(context.operands[kTensor]);
  const Value result = ApplyActivation(context, activation.mode, input, tables, params);
  SteOp stored = context.Store(resultType, result);
  return context.Replace(stored->getResults());
}

// Returns a function that converts layers without parameters, such as sigmoids, to the activation
// `mode`. For integers, the engine looks up the results in the table that `table` selects.
Lowering LowerFunction(ActiMode mode, ActLutMode table) {
  return [=](LoweringContext& context) {
    return LowerToActivation(context, {mode, table}, EngineParams(context));
  };
}

// Replaces the layer, such as a ReLU6, by operations that limit its input to the range from `min`
// to `max`. These are real numbers, even if the tensors have quantized integers. `mode` is the
// engine's function for that. With ActiMode::Relu, floats have no upper bound, whatever `max` is.
LogicalResult LowerToClamp(LoweringContext& context, ActiMode mode, float min, float max) {
  const qir::Shape& result = GetValueShape(context.source->getResult(0));
  const qir::Shape& input = GetValueShape(context.operands[kTensor]);
  EngineParams params(context);
  params.Add(annotations::realMax, max).Add(annotations::realMin, min);

  if (IsInteger(result.type)) {
    // Let the engine convert numbers from the scale of the input to that of the result.
    params.AddRequant(result, input).Add(annotations::EnableActRqu);
    // The engine compares the bounds with the input. So the encoder of the command will convert
    // them to integers with the scale of the input, not of the result.
    params.Add(annotations::input1Scale, input.GetScale());
  }
  return LowerToActivation(context, {mode}, params);
}

// Returns a function that converts layers with fixed bounds, such as ReLU6 with the bounds 0 and 6.
Lowering LowerClamp(ActiMode mode, float min, float max) {
  return [=](LoweringContext& context) { return LowerToClamp(context, mode, min, max); };
}

// Converts a ReLU to a clamp. A ReLU has no upper bound, but for integers, the engine needs one.
// This is the largest number that the input can have, e.g. 12.7 for signed 8-bit integers with a
// scale of 0.1 and a zero point of 0.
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

// Adds a parameter to `params`: the factor by which the engine multiplies negative numbers. For
// integers, the factor also converts the numbers to the scale of the result.
void AddSlope(EngineParams& params, float slope, const qir::Shape& input,
              const qir::Shape& result) {
  if (IsInteger(result.type)) {
    params.Add(annotations::realMultiplier2, slope * (input.GetScale() / result.GetScale()));
  } else {
    params.Add(annotations::negMulConst, Float16::FromFloat(slope));
  }
}

// Returns the only slope of a PReLU that has the same slope for all channels. Returns std::nullopt
// if the type of the constant isn't supported.
std::optional<float> ReadSingleSlope(const ConstantOperand& constant) {
  const std::vector<float> slopes = GetSlopes(constant.shape, constant.data.getBytes());
  if (slopes.empty()) return std::nullopt;
  return slopes[0];
}

// Converts a PReLU, which multiplies negative numbers by a slope. There can be one slope for all
// channels, which becomes a parameter of the engine, or one for each, which it reads from a table.
LogicalResult LowerPRelu(LoweringContext& context) {
  const std::optional<ConstantOperand> slopes = context.GetConstant(kSlopes);
  if (!slopes) return mlir::failure();
  const qir::Shape& result = GetValueShape(context.source->getResult(0));
  const qir::Shape& input = GetValueShape(context.operands[kTensor]);
  EngineParams params(context);
  if (IsInteger(result.type)) params.AddRequant(result, input);

  const bool isSameForAllChannels = HasSingleElement(slopes->shape);
  if (isSameForAllChannels) {
    const std::optional<float> singleSlope = ReadSingleSlope(*slopes);
    if (!singleSlope) return mlir::failure();
    AddSlope(params, *singleSlope, input, result);
    return LowerToActivation(context, {ActiMode::Prelu}, params);
  }

  const uint32_t numChannels = input.Back();
  if (slopes->shape.GetNumElements() != numChannels) return mlir::failure();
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
