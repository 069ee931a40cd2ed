#include "api/mapping/Mapping.h"
#include "api/mapping/OperandTensor.h"

// The functions that convert a model's element-wise operations, activations, comparisons,
// quantisations, reductions and normalisations into layers. Most of them name the inputs of their
// operation by an enum.

namespace quiren {
namespace {

using namespace qir;

// Creates a layer for an operation on two tensors, such as a sum. If a third input names an
// activation, creates a layer for that, too.
template <typename Layer>
void MapElementWise(Operation& op) {
  enum { kFirst, kSecond, kFuseCode };
  const bool isFused = op.NumInputs() > kFuseCode;
  if (isFused) op.RequireConstants({kFuseCode}, "Not supported weight as input for fusion code");
  const QuirenFuseCode fuseCode = isFused ? op.ReadFuseCode(kFuseCode) : QUIREN_FUSED_NONE;
  op.Emit<Layer>({op.Input(kFirst), op.Input(kSecond)});
  op.AppendActivation(fuseCode);
}

void MapElu(Operation& op) {
  enum { kTensor, kAlpha };
  op.Emit<EluLayer>({op.Input(kTensor)}, op.ReadFloat(kAlpha));
}

void MapEluWithoutAlpha(Operation& op) { op.Emit<EluLayer>({op.Input(0)}, /*alpha=*/1.0f); }

// Refuses an operation on a tensor that is quantised per channel, unless its channels are the first
// dimension.
void MarkUnsupportedIfScaledAlongInnerAxis(Operation& op) {
  const OperandRecord& input = op.InputRecord(0);
  if (input.type == QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL && input.channelDim != 0) {
    op.MarkUnsupported(" does not support non-zero channel dim.");
  }
}

void MapDequantize(Operation& op) {
  MarkUnsupportedIfScaledAlongInnerAxis(op);
  op.Emit<DequantizeLayer>({op.Input(0)});
}

// Creates a layer that quantises a tensor, or that gives a quantised one another scale or type.
void MapQuantize(Operation& op) {
  MarkUnsupportedIfScaledAlongInnerAxis(op);
  const bool isQuantized = ConvertOperandType(op.context, op.InputRecord(0)).IsQuantized();
  if (isQuantized || op.InputRecord(0).type == op.OutputRecord(0).type) {
    op.Emit<RequantizeLayer>({op.Input(0)});
  } else {
    op.Emit<QuantizeLayer>({op.Input(0)});
  }
}

template <typename Layer>
void MapSoftMax(Operation& op) {
  enum { kTensor, kBeta, kAxis };
  constexpr int32_t kLastAxis = -1;
  const int32_t axis = op.NumInputs() > kAxis ? op.ReadInt(kAxis) : kLastAxis;
  op.Emit<Layer>({op.Input(kTensor)}, op.ReadFloat(kBeta), static_cast<uint32_t>(axis));
}

// Creates a layer that finds the index of the largest or smallest element along an axis.
template <typename Layer>
void MapArgMinMax(Operation& op) {
  enum { kTensor, kAxis };
  op.Emit<Layer>({op.Input(kTensor)}, static_cast<uint32_t>(op.ReadInt(kAxis)));
}

template <typename Layer>
void MapReduce(Operation& op) {
  enum { kTensor, kAxes, kKeepDims };
  op.Emit<Layer>({op.Input(kTensor), op.Input(kAxes)}, op.ReadFlag(kKeepDims));
}

void MapSum(Operation& op) {
  constexpr uint32_t kAxes = 1;
  op.RequireConstants({kAxes}, "Axis as inputs not supported");
  MapReduce<SumLayer>(op);
}

// Creates a layer for the mean along some axes. Unlike other reductions, QUIREN_MEAN has a number
// as the input keepDims, and not a Boolean.
void MapMean(Operation& op) {
  enum { kTensor, kAxes, kKeepDims };
  op.RequireConstants({kAxes, kKeepDims}, "does not support axis/keepDim as inputs.");
  op.Emit<MeanLayer>({op.Input(kTensor), op.Input(kAxes)}, op.ReadInt(kKeepDims) != 0);
}

void MapL2Norm(Operation& op) {
  enum { kTensor, kAxis };
  constexpr int32_t kLastAxis = -1;
  if (op.HasUnknownDimension()) op.MarkUnsupported(" does not support dynamic shape.");
  const bool hasAxis = op.NumInputs() > kAxis;
  if (hasAxis) op.RequireConstants({kAxis}, "Not supported axis as input now");
  Tensor* tensor = op.Input(kTensor);
  const int32_t axis = hasAxis ? op.ReadInt(kAxis) : kLastAxis;
  op.Emit<L2NormLayer>({tensor, op.CreateInt32Constant({}, axis)});
}

// Creates a layer for an instance normalisation. If one of the checks marks the operation as
// unsupported, the function goes on, but Create then creates no layer.
void MapInstanceNorm(Operation& op) {
  enum { kImage, kGamma, kBeta, kEpsilon, kNchw };
  op.MarkUnsupportedIfNchw(kNchw);
  if (op.HasUnknownDimension()) op.MarkUnsupported(" does not support dynamic shape.");

  // Gamma and beta have to be constants of the same type, Float32 or Float16. Beta gets the shape
  // of gamma, too: CreateConstant returns nullptr if beta has too few values for that.
  const Shape gammaShape = ConvertOperandType(op.context, op.InputRecord(kGamma));
  op.RequireType(kGamma, {DataType::Float32, DataType::Float16});
  op.RequireType(kBeta, {gammaShape.type});
  Tensor* gamma = CreateConstant(op.context, gammaShape, op.InputRecord(kGamma));
  Tensor* beta = CreateConstant(op.context, gammaShape, op.InputRecord(kBeta));
  if (!gamma || !beta) op.MarkUnsupported(": gamma and beta should be constants of one type");

  const float epsilon = op.ReadFloat(kEpsilon);
  op.Create<InstanceNormLayer>(op.ResultShape(0, "InstanceNorm"), {op.Input(kImage), gamma, beta},
                               epsilon);
}

constexpr int32_t kNone = Mapping::kNoCode;

// A row for each operation: its code, its name in the general-operation extension, its name in the
// log, the accepted numbers of inputs, and the function that creates its layers. The number of
// inputs isn't checked if the caller has added the operation by its name.
constexpr Mapping kMappings[] = {
    {QUIREN_ADD, "", "MapElementWiseOp", Inputs(3), MapElementWise<ElementWiseAddLayer>},
    {QUIREN_SUB, "", "MapElementWiseOp", Inputs(3), MapElementWise<ElementWiseSubLayer>},
    {QUIREN_MUL, "", "MapElementWiseOp", Inputs(3), MapElementWise<ElementWiseMulLayer>},
    {QUIREN_DIV, "VYKEXT_DIV", "MapElementWiseOp", Inputs(3), MapElementWise<ElementWiseDivLayer>},
    {QUIREN_MAXIMUM, "", "MapElementWiseOp", Inputs(2), MapToLayer<ElementWiseMaxLayer>},
    {QUIREN_MINIMUM, "", "MapElementWiseOp", Inputs(2), MapToLayer<ElementWiseMinLayer>},
    {kNone, "VYKEXT_SQUARED_DIFFERENCE", "CreateSquaredDifference", Inputs(2),
     MapToLayer<SquaredDifferenceLayer>},

    {QUIREN_LOGISTIC, "", "MapActivation", Inputs(1), MapToLayer<SigmoidLayer>},
    {QUIREN_TANH, "", "MapActivation", Inputs(1), MapToLayer<TanhLayer>},
    {QUIREN_RELU, "VYKEXT_RELU", "MapActivation", Inputs(1), MapToLayer<ReLULayer>},
    {QUIREN_RELU1, "", "MapActivation", Inputs(1), MapToLayer<ReLU1Layer>},
    {QUIREN_RELU6, "VYKEXT_RELU6", "MapActivation", Inputs(1), MapToLayer<ReLU6Layer>},
    {QUIREN_ELU, "", "MapElu", Inputs(2), MapUnlessDynamicVolume<MapElu>},
    {kNone, "VYKEXT_ELU", "MapElu", Inputs(1), MapEluWithoutAlpha},
    {QUIREN_HARD_SWISH, "VYKEXT_HARD_SWISH", "MapHardSwish", Inputs(1),
     MapUnlessDynamicVolume<MapToLayer<HardSwishLayer>>},
    {QUIREN_PRELU, "VYKEXT_PRELU", "MapPRelu", Inputs(2), MapToLayer<PReluLayer>},

    {QUIREN_ABS, "VYKEXT_ABS", "MapAbs", Inputs(1), MapUnlessDynamicVolume<MapToLayer<AbsLayer>>},
    {QUIREN_EXP, "VYKEXT_EXP", "MapExp", Inputs(1), MapToLayer<ExpLayer>},
    {kNone, "VYKEXT_LOG", "MapLog", Inputs(1), MapToLayer<LogLayer>},
    {QUIREN_NEG, "VYKEXT_NEG", "MapNeg", Inputs(1), MapUnlessDynamicVolume<MapToLayer<NegLayer>>},
    {QUIREN_FLOOR, "", "MapFloor", Inputs(1), MapToLayer<FloorLayer>},
    {QUIREN_SQRT, "VYKEXT_SQRT", "MapSqrtOps", Inputs(1),
     MapUnlessDynamicVolume<MapToLayer<SqrtLayer>>},
    {QUIREN_RSQRT, "VYKEXT_RSQRT", "MapSqrtOps", Inputs(1),
     MapUnlessDynamicVolume<MapToLayer<RSqrtLayer>>},
    {kNone, "VYKEXT_SQUARE", "MapSquare", Inputs(1), MapToLayer<SquareLayer>},
    {QUIREN_POW, "VYKEXT_POW", "MapPow", Inputs(2), MapToLayer<PowLayer>},

    {QUIREN_EQUAL, "VYKEXT_EQUAL", "MapComparisonOp", Inputs(2), MapToLayer<EqualLayer>},
    {QUIREN_NOT_EQUAL, "VYKEXT_NOT_EQUAL", "MapComparisonOp", Inputs(2), MapToLayer<NotEqualLayer>},
    {QUIREN_LESS, "VYKEXT_LESS", "MapComparisonOp", Inputs(2), MapToLayer<LessLayer>},
    {QUIREN_LESS_EQUAL, "VYKEXT_LESS_EQUAL", "MapComparisonOp", Inputs(2),
     MapToLayer<LessEqualLayer>},
    {QUIREN_GREATER, "VYKEXT_GREATER", "MapComparisonOp", Inputs(2), MapToLayer<GreaterLayer>},
    {QUIREN_GREATER_EQUAL, "VYKEXT_GREATER_EQUAL", "MapComparisonOp", Inputs(2),
     MapToLayer<GreaterEqualLayer>},
    {QUIREN_LOGICAL_AND, "", "MapLogicalOp", Inputs(2), MapToLayer<LogicalAndLayer>},
    {QUIREN_LOGICAL_OR, "", "MapLogicalOp", Inputs(2), MapToLayer<LogicalOrLayer>},
    {QUIREN_LOGICAL_NOT, "", "MapLogicalNot", Inputs(1), MapToLayer<LogicalNotLayer>},

    {QUIREN_CAST, "VYKEXT_CAST", "MapCast", Inputs(1), MapToLayer<CastLayer>},
    {QUIREN_QUANTIZE, "", "MapQuantizeOps", Inputs(1), MapQuantize},
    {QUIREN_DEQUANTIZE, "", "MapQuantizeOps", Inputs(1), MapDequantize},
    {kNone, "VYKEXT_REQUANTIZE", "MapRequantize", Inputs(1), MapToLayer<RequantizeLayer>},
    {kNone, "VYK_REQUANTIZE", "MapRequantize", Inputs(1), MapToLayer<RequantizeLayer>},
    {kNone, "requantizevyk", "MapRequantize", Inputs(1), MapToLayer<RequantizeLayer>},

    {QUIREN_SOFTMAX, "", "MapSoftMax", Inputs(2, 3), MapSoftMax<SoftMaxLayer>},
    {QUIREN_LOG_SOFTMAX, "", "MapSoftMax", Inputs(3), MapSoftMax<LogSoftMaxLayer>},
    {QUIREN_L2_NORMALIZATION, "VYKEXT_L2_NORMALIZATION", "MapL2Norm", Inputs(1, 2), MapL2Norm},
    {QUIREN_INSTANCE_NORMALIZATION, "", "MapInstanceNorm", Inputs(5), MapInstanceNorm},

    {QUIREN_ARGMAX, "VYKEXT_ARG_MAX", "MapArgOps", Inputs(2), MapArgMinMax<ArgMaxLayer>},
    {QUIREN_ARGMIN, "VYKEXT_ARG_MIN", "MapArgOps", Inputs(2), MapArgMinMax<ArgMinLayer>},
    {QUIREN_REDUCE_ANY, "", "MapReduceOps", Inputs(3), MapReduce<ReduceAnyLayer>},
    {QUIREN_REDUCE_MAX, "VYKEXT_REDUCE_MAX", "MapReduceOps", Inputs(3), MapReduce<ReduceMaxLayer>},
    {QUIREN_REDUCE_MIN, "VYKEXT_REDUCE_MIN", "MapReduceOps", Inputs(3), MapReduce<ReduceMinLayer>},
    {QUIREN_REDUCE_SUM, "", "MapReduceOps", Inputs(3), MapReduce<SumLayer>},
    {kNone, "VYKEXT_SUM", "MapSum", Inputs(3), MapSum},
    {QUIREN_MEAN, "", "MapMean", Inputs(3), MapMean},
};

}  // namespace

std::span<const Mapping> GetArithmeticMappings() { return kMappings; }

}  // namespace quiren
