#include "api/mapping/Mapping.h"
#include "api/mapping/OperandTensor.h"

// Element by element, activations, comparisons, quantisation, reductions, normalisation.

namespace quiren {
namespace {

using namespace qir;

template <typename Layer>
void MapElementWise(Operation& op) {
  const bool isFused = op.NumInputs() > 2;
  if (isFused) op.NeedConstants({2}, "Not supported weight as input for fusion code");
  const QuirenFuseCode fuseCode = isFused ? op.FuseCode(2) : QUIREN_FUSED_NONE;
  op.Emit<Layer>({op.In(0), op.In(1)});
  op.Activate(fuseCode);
}

void MapElu(Operation& op) { op.Emit<EluLayer>({op.In(0)}, op.Float(1)); }
void MapPlainElu(Operation& op) { op.Emit<EluLayer>({op.In(0)}, 1.0f); }

void DeclineScalesAlongInnerAxis(Operation& op) {
  const OperandRecord& input = op.Operand(0);
  if (input.type == QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL && input.channelDim != 0) {
    op.Decline(" does not support non-zero channel dim.");
  }
}

void MapDequantize(Operation& op) {
  DeclineScalesAlongInnerAxis(op);
  op.Emit<DequantizeLayer>({op.In(0)});
}

void MapQuantize(Operation& op) {
  DeclineScalesAlongInnerAxis(op);
  const bool isQuantized = ConvertOperandType(op.context, op.Operand(0)).IsQuantized();
  if (isQuantized || op.Operand(0).type == op.Output(0).type) {
    op.Emit<RequantizeLayer>({op.In(0)});
  } else {
    op.Emit<QuantizeLayer>({op.In(0)});
  }
}

template <typename Layer>
void MapSoftMax(Operation& op) {
  const int32_t axis = op.NumInputs() > 2 ? op.Int(2) : -1;
  op.Emit<Layer>({op.In(0)}, op.Float(1), static_cast<uint32_t>(axis));
}

template <typename Layer>
void MapArg(Operation& op) {
  op.Emit<Layer>({op.In(0)}, static_cast<uint32_t>(op.Int(1)));
}

template <typename Layer>
void MapReduce(Operation& op) {
  op.Emit<Layer>({op.In(0), op.In(1)}, op.Flag(2));
}

void MapSum(Operation& op) {
  op.NeedConstants({1}, "Axis as inputs not supported");
  MapReduce<SumLayer>(op);
}

void MapMean(Operation& op) {
  op.NeedConstants({1, 2}, "does not support axis/keepDim as inputs.");
  op.Emit<MeanLayer>({op.In(0), op.In(1)}, op.Int(2) != 0);
}

void MapL2Norm(Operation& op) {
  if (op.HasUnknownDimension()) op.Decline(" does not support dynamic shape.");
  const bool hasAxis = op.NumInputs() > 1;
  if (hasAxis) op.NeedConstants({1}, "Not supported axis as input now");
  op.Emit<L2NormLayer>({op.In(0), op.Constant({}, hasAxis ? op.Int(1) : -1)});
}

void MapInstanceNorm(Operation& op) {
  op.DeclineNchw(4);
  if (op.HasUnknownDimension()) op.Decline(" does not support dynamic shape.");
  const Shape type = ConvertOperandType(op.context, op.Operand(1));
  op.NeedType(1, {DataType::Float32, DataType::Float16});
  op.NeedType(2, {type.type});
  Tensor* gamma = CreateConstant(op.context, type, op.Operand(1));
  Tensor* beta = CreateConstant(op.context, type, op.Operand(2));
  if (!gamma || !beta) op.Decline(": gamma and beta should be constants of one type");
  const float epsilon = op.Float(3);
  op.Create<InstanceNormLayer>(op.Out(0, "InstanceNorm"), {op.In(0), gamma, beta}, epsilon);
}

constexpr int32_t kNone = Mapping::kNoCode;

constexpr Mapping kMappings[] = {
    {QUIREN_ADD, "", "MapElementWiseOp", In(3), MapElementWise<ElementWiseAddLayer>},
    {QUIREN_SUB, "", "MapElementWiseOp", In(3), MapElementWise<ElementWiseSubLayer>},
    {QUIREN_MUL, "", "MapElementWiseOp", In(3), MapElementWise<ElementWiseMulLayer>},
    {QUIREN_DIV, "VYKEXT_DIV", "MapElementWiseOp", In(3), MapElementWise<ElementWiseDivLayer>},
    {QUIREN_MAXIMUM, "", "MapElementWiseOp", In(2), MapPlain<ElementWiseMaxLayer>},
    {QUIREN_MINIMUM, "", "MapElementWiseOp", In(2), MapPlain<ElementWiseMinLayer>},
    {kNone, "VYKEXT_SQUARED_DIFFERENCE", "CreateSquaredDifference", In(2),
     MapPlain<SquaredDifferenceLayer>},

    {QUIREN_LOGISTIC, "", "MapActivation", In(1), MapPlain<SigmoidLayer>},
    {QUIREN_TANH, "", "MapActivation", In(1), MapPlain<TanhLayer>},
    {QUIREN_RELU, "VYKEXT_RELU", "MapActivation", In(1), MapPlain<ReLULayer>},
    {QUIREN_RELU1, "", "MapActivation", In(1), MapPlain<ReLU1Layer>},
    {QUIREN_RELU6, "VYKEXT_RELU6", "MapActivation", In(1), MapPlain<ReLU6Layer>},
    {QUIREN_ELU, "", "MapElu", In(2), MapUnlessDynamicVolume<MapElu>},
    {kNone, "VYKEXT_ELU", "MapElu", In(1), MapPlainElu},
    {QUIREN_HARD_SWISH, "VYKEXT_HARD_SWISH", "MapHardSwish", In(1),
     MapUnlessDynamicVolume<MapPlain<HardSwishLayer>>},
    {QUIREN_PRELU, "VYKEXT_PRELU", "MapPRelu", In(2), MapPlain<PReluLayer>},

    {QUIREN_ABS, "VYKEXT_ABS", "MapAbs", In(1), MapUnlessDynamicVolume<MapPlain<AbsLayer>>},
    {QUIREN_EXP, "VYKEXT_EXP", "MapExp", In(1), MapPlain<ExpLayer>},
    {kNone, "VYKEXT_LOG", "MapLog", In(1), MapPlain<LogLayer>},
    {QUIREN_NEG, "VYKEXT_NEG", "MapNeg", In(1), MapUnlessDynamicVolume<MapPlain<NegLayer>>},
    {QUIREN_FLOOR, "", "MapFloor", In(1), MapPlain<FloorLayer>},
    {QUIREN_SQRT, "VYKEXT_SQRT", "MapSqrtOps", In(1), MapUnlessDynamicVolume<MapPlain<SqrtLayer>>},
    {QUIREN_RSQRT, "VYKEXT_RSQRT", "MapSqrtOps", In(1),
     MapUnlessDynamicVolume<MapPlain<RSqrtLayer>>},
    {kNone, "VYKEXT_SQUARE", "MapSquare", In(1), MapPlain<SquareLayer>},
    {QUIREN_POW, "VYKEXT_POW", "MapPow", In(2), MapPlain<PowLayer>},

    {QUIREN_EQUAL, "VYKEXT_EQUAL", "MapComparisonOp", In(2), MapPlain<EqualLayer>},
    {QUIREN_NOT_EQUAL, "VYKEXT_NOT_EQUAL", "MapComparisonOp", In(2), MapPlain<NotEqualLayer>},
    {QUIREN_LESS, "VYKEXT_LESS", "MapComparisonOp", In(2), MapPlain<LessLayer>},
    {QUIREN_LESS_EQUAL, "VYKEXT_LESS_EQUAL", "MapComparisonOp", In(2), MapPlain<LessEqualLayer>},
    {QUIREN_GREATER, "VYKEXT_GREATER", "MapComparisonOp", In(2), MapPlain<GreaterLayer>},
    {QUIREN_GREATER_EQUAL, "VYKEXT_GREATER_EQUAL", "MapComparisonOp", In(2),
     MapPlain<GreaterEqualLayer>},
    {QUIREN_LOGICAL_AND, "", "MapLogicalOp", In(2), MapPlain<LogicalAndLayer>},
    {QUIREN_LOGICAL_OR, "", "MapLogicalOp", In(2), MapPlain<LogicalOrLayer>},
    {QUIREN_LOGICAL_NOT, "", "MapLogicalNot", In(1), MapPlain<LogicalNotLayer>},

    {QUIREN_CAST, "VYKEXT_CAST", "MapCast", In(1), MapPlain<CastLayer>},
    {QUIREN_QUANTIZE, "", "MapQuantizeOps", In(1), MapQuantize},
    {QUIREN_DEQUANTIZE, "", "MapQuantizeOps", In(1), MapDequantize},
    {kNone, "VYKEXT_REQUANTIZE", "MapRequantize", In(1), MapPlain<RequantizeLayer>},
    {kNone, "VYK_REQUANTIZE", "MapRequantize", In(1), MapPlain<RequantizeLayer>},
    {kNone, "requantizevyk", "MapRequantize", In(1), MapPlain<RequantizeLayer>},

    {QUIREN_SOFTMAX, "", "MapSoftMax", In(2, 3), MapSoftMax<SoftMaxLayer>},
    {QUIREN_LOG_SOFTMAX, "", "MapSoftMax", In(3), MapSoftMax<LogSoftMaxLayer>},
    {QUIREN_L2_NORMALIZATION, "VYKEXT_L2_NORMALIZATION", "MapL2Norm", In(1, 2), MapL2Norm},
    {QUIREN_INSTANCE_NORMALIZATION, "", "MapInstanceNorm", In(5), MapInstanceNorm},

    {QUIREN_ARGMAX, "VYKEXT_ARG_MAX", "MapArgOps", In(2), MapArg<ArgMaxLayer>},
    {QUIREN_ARGMIN, "VYKEXT_ARG_MIN", "MapArgOps", In(2), MapArg<ArgMinLayer>},
    {QUIREN_REDUCE_ANY, "", "MapReduceOps", In(3), MapReduce<ReduceAnyLayer>},
    {QUIREN_REDUCE_MAX, "VYKEXT_REDUCE_MAX", "MapReduceOps", In(3), MapReduce<ReduceMaxLayer>},
    {QUIREN_REDUCE_MIN, "VYKEXT_REDUCE_MIN", "MapReduceOps", In(3), MapReduce<ReduceMinLayer>},
    {QUIREN_REDUCE_SUM, "", "MapReduceOps", In(3), MapReduce<SumLayer>},
    {kNone, "VYKEXT_SUM", "MapSum", In(3), MapSum},
    {QUIREN_MEAN, "", "MapMean", In(3), MapMean},
};

}  // namespace

std::span<const Mapping> GetArithmeticMappings() { return kMappings; }

}  // namespace quiren
