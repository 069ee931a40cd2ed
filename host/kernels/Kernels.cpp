#include "host/kernels/Kernels.h"

#include <algorithm>
#include <cmath>

#include "host/kernels/Call.h"

namespace quiren::kernels {
namespace {

constexpr size_t kAnyCount = ~size_t{0};

// What is needed to run an operation.
struct Kernel {
  Op op;
  const char* name;
  size_t inputs, outputs;  // how many there must be, or kAnyCount
  CheckFunction check;
  ComputeFunction compute;
};

// The kernels of all operations, in the order of Op: an operation's value is the index of its row.
constexpr Kernel kKernels[] = {
    {Op::kConv2D, "Conv2D", 3, 1, CheckConvolution, Convolution},
    {Op::kDepthwiseConv2D, "DepthwiseConv2D", 3, 1, CheckConvolution, Convolution},
    {Op::kTransposeConv2D, "TransposeConv2D", 3, 1, CheckConvolution, Convolution},
    {Op::kAveragePool, "AveragePool", 1, 1, CheckPool, Pool},
    {Op::kL2Pool, "L2Pool", 1, 1, CheckPool, Pool},
    {Op::kMaxPool, "MaxPool", 1, 1, CheckPool, Pool},
    {Op::kMinPool, "MinPool", 1, 1, CheckPool, Pool},
    {Op::kRecipSumPool, "RecipSumPool", 1, 1, CheckPool, Pool},
    {Op::kRecipRootPool, "RecipRootPool", 1, 1, CheckPool, Pool},
    {Op::kResizeBilinear, "ResizeBilinear", 1, 1, CheckResize, Resize},
    {Op::kResizeNearest, "ResizeNearest", 1, 1, CheckResize, Resize},
    {Op::kInstanceNorm, "InstanceNorm", 3, 1, CheckInstanceNorm, InstanceNorm},
    {Op::kFullyConnected, "FullyConnected", 3, 1, CheckFullyConnected, FullyConnected},
    {Op::kAdd, "Add", 2, 1, CheckBinary, Binary},
    {Op::kSub, "Sub", 2, 1, CheckBinary, Binary},
    {Op::kMul, "Mul", 2, 1, CheckBinary, Binary},
    {Op::kDiv, "Div", 2, 1, CheckBinary, Binary},
    {Op::kMaximum, "Maximum", 2, 1, CheckBinary, Binary},
    {Op::kMinimum, "Minimum", 2, 1, CheckBinary, Binary},
    {Op::kPRelu, "PRelu", 2, 1, CheckBinary, Binary},
    {Op::kEqual, "Equal", 2, 1, CheckBinary, Binary},
    {Op::kNotEqual, "NotEqual", 2, 1, CheckBinary, Binary},
    {Op::kLess, "Less", 2, 1, CheckBinary, Binary},
    {Op::kLessEqual, "LessEqual", 2, 1, CheckBinary, Binary},
    {Op::kGreater, "Greater", 2, 1, CheckBinary, Binary},
    {Op::kGreaterEqual, "GreaterEqual", 2, 1, CheckBinary, Binary},
    {Op::kLogicalAnd, "LogicalAnd", 2, 1, CheckBinary, Binary},
    {Op::kLogicalOr, "LogicalOr", 2, 1, CheckBinary, Binary},
    {Op::kConvert, "Convert", 1, 1, CheckUnary, Unary},
    {Op::kRelu, "Relu", 1, 1, CheckUnary, Unary},
    {Op::kRelu1, "Relu1", 1, 1, CheckUnary, Unary},
    {Op::kRelu6, "Relu6", 1, 1, CheckUnary, Unary},
    {Op::kSigmoid, "Sigmoid", 1, 1, CheckUnary, Unary},
    {Op::kTanh, "Tanh", 1, 1, CheckUnary, Unary},
    {Op::kElu, "Elu", 1, 1, CheckUnary, Unary},
    {Op::kHardSwish, "HardSwish", 1, 1, CheckUnary, Unary},
    {Op::kAbs, "Abs", 1, 1, CheckUnary, Unary},
    {Op::kNeg, "Neg", 1, 1, CheckUnary, Unary},
    {Op::kSqrt, "Sqrt", 1, 1, CheckUnary, Unary},
    {Op::kRsqrt, "Rsqrt", 1, 1, CheckUnary, Unary},
    {Op::kFloor, "Floor", 1, 1, CheckUnary, Unary},
    {Op::kExp, "Exp", 1, 1, CheckUnary, Unary},
    {Op::kRecip, "Recip", 1, 1, CheckUnary, Unary},
    {Op::kLogicalNot, "LogicalNot", 1, 1, CheckUnary, Unary},
    {Op::kSoftmax, "Softmax", 1, 1, CheckSoftmax, Softmax},
    {Op::kL2Norm, "L2Norm", 1, 1, CheckSoftmax, L2Norm},
    {Op::kMean, "Mean", 1, 1, CheckReduce, Reduce},
    {Op::kArgMax, "ArgMax", 1, 1, CheckArgMaxOrMin, ArgMaxOrMin},
    {Op::kArgMin, "ArgMin", 1, 1, CheckArgMaxOrMin, ArgMaxOrMin},
    {Op::kReshape, "Reshape", 1, 1, CheckReshape, Reshape},
    {Op::kTranspose, "Transpose", 1, 1, CheckTranspose, Transpose},
    {Op::kConcat, "Concat", kAnyCount, 1, CheckConcat, Concat},
    {Op::kSplit, "Split", 1, kAnyCount, CheckConcat, Split},
    {Op::kPad, "Pad", 1, 1, CheckPad, Pad},
    {Op::kStridedSlice, "StridedSlice", 1, 1, CheckStridedSlice, StridedSlice},
    {Op::kDepthToSpace, "DepthToSpace", 1, 1, CheckBlocks, RearrangeBlocks},
    {Op::kSpaceToDepth, "SpaceToDepth", 1, 1, CheckBlocks, RearrangeBlocks},
    {Op::kBatchToSpace, "BatchToSpace", 1, 1, CheckBlocks, RearrangeBlocks},
    {Op::kSpaceToBatch, "SpaceToBatch", 1, 1, CheckBlocks, RearrangeBlocks},
    {Op::kLstm, "Lstm", 26, 4, CheckLstm, Lstm},
    {Op::kQuantizedLstm, "QuantizedLstm", 15, 2, CheckQuantizedLstm, QuantizedLstm},
    {Op::kCast, "Cast", 1, 1, CheckCast, Cast},
    {Op::kLayerNorm, "LayerNorm", 3, 1, CheckLayerNorm, LayerNorm},
    {Op::kChannelShuffle, "ChannelShuffle", 1, 1, CheckChannelShuffle, ChannelShuffle},
    {Op::kGather, "Gather", 2, 1, CheckGather, Gather},
    {Op::kFill, "Fill", 1, 1, CheckFill, Fill},
    {Op::kTile, "Tile", 1, 1, CheckTile, Tile},
    {Op::kReduceSum, "ReduceSum", 1, 1, CheckReduce, Reduce},
    {Op::kReduceMax, "ReduceMax", 1, 1, CheckReduce, Reduce},
    {Op::kReduceMin, "ReduceMin", 1, 1, CheckReduce, Reduce},
    {Op::kTopK, "TopK", 1, 2, CheckTopK, TopK},
    {Op::kSelect, "Select", 3, 1, CheckSelect, Select},
    {Op::kRoiAlign, "RoiAlign", 3, 1, CheckRoiAlign, RoiAlign},
    {Op::kBoxTransform, "BoxTransform", 4, 1, CheckBoxTransform, BoxTransform},
    {Op::kBoxNms, "BoxNms", 3, 4, CheckBoxNms, BoxNms},
    {Op::kHeatmapMax, "HeatmapMax", 2, 2, CheckHeatmapMax, HeatmapMax},
    {Op::kLookup, "Lookup", 2, 1, CheckLookup, Lookup},
    {Op::kAbsoluteDifference, "AbsoluteDifference", 2, 1, CheckBinary, Binary},
    {Op::kLogSoftmax, "LogSoftmax", 1, 1, CheckSoftmax, Softmax},
};

// Returns whether kKernels has a row for each operation up to kLastOp, in the order of Op.
constexpr bool AreKernelsInOrder() {
  size_t i = 0;
  for (const Kernel& kernel : kKernels) {
    if (static_cast<size_t>(kernel.op) != i++) return false;
  }
  return i == static_cast<size_t>(kLastOp) + 1;
}
static_assert(AreKernelsInOrder());

const Kernel& KernelOf(Op op) { return kKernels[static_cast<size_t>(op)]; }

// The size of the largest tensor that is accepted. It fits 32 bits, so that 32-bit machines accept
// the same tensors as 64-bit ones.
constexpr int64_t kMaxBytes = std::numeric_limits<int32_t>::max();

// Returns the lowest and the highest zero point that a tensor of this type can have. The zero point
// of a quantised tensor must be a value that an element can have.
std::pair<int32_t, int32_t> GetZeroPointRange(Type type) {
  switch (type) {
    case Type::kUInt8:
      return {0, 255};
    case Type::kInt8:
      return {-128, 127};
    case Type::kInt16:
      return {-32768, 32767};
    default:
      return {0, 0};  // other types have no zero point
  }
}

// Returns what is wrong with the tensor's shape, scale or zero point, or nullptr if they are valid.
// They can be wrong if they come out of a damaged file.
const char* CheckTensor(const Tensor& tensor) {
  int64_t count = 1;
  for (int32_t extent : tensor.shape) {
    if (extent <= 0) return "an operand has an empty dimension";
    if ((count *= extent) > kMaxBytes) return "an operand is too large";
  }
  if (count * static_cast<int64_t>(SizeOf(tensor.type)) > kMaxBytes)
    return "an operand is too large";
  if (IsFloat(tensor.type)) return nullptr;

  const auto [low, high] = GetZeroPointRange(tensor.type);
  const bool isValid = std::isnormal(tensor.scale) && tensor.scale > 0 && tensor.zeroPoint >= low &&
                       tensor.zeroPoint <= high;
  return isValid ? nullptr : "an operand has an impossible scale or zero point";
}

// Returns what is wrong with one of the tensors, or nullptr if all are valid. Absent tensors are
// nullptr.
const char* CheckTensors(Operands tensors, bool canBeAbsent) {
  for (const Tensor* tensor : tensors) {
    if (tensor == nullptr && !canBeAbsent) return "an operand is absent";
    if (tensor == nullptr) continue;
    if (const char* problem = CheckTensor(*tensor)) return problem;
  }
  return nullptr;
}

// Returns whether input kFilter of the operation is a filter. That is so for all operations that
// CheckConvolution or CheckFullyConnected checks, and for no others.
bool HasFilter(const Kernel& kernel) {
  return kernel.check == CheckConvolution || kernel.check == CheckFullyConnected;
}

// Returns whether an operand other than a filter has a scale for each channel. The kernels would
// ignore these scales.
bool HasMisplacedScales(const Kernel& kernel, Operands inputs, Operands outputs) {
  const auto hasScales = [](const Tensor* tensor) { return tensor && !tensor->scales.empty(); };
  if (std::ranges::any_of(outputs, hasScales)) return true;
  for (size_t i = 0; i < inputs.size(); ++i) {
    const bool isFilter = i == kFilter && HasFilter(kernel);
    if (!isFilter && hasScales(inputs[i])) return true;
  }
  return false;
}

}  // namespace

// Checks what all operations have in common, and then calls the check function of this one.
const char* Check(const Operation& operation, Operands inputs, Operands outputs) {
  const Kernel& kernel = KernelOf(operation.op);
  if ((kernel.inputs != kAnyCount && inputs.size() != kernel.inputs) ||
      (kernel.outputs != kAnyCount && outputs.size() != kernel.outputs) || outputs.empty()) {
    return "it has a wrong number of operands";
  }

  // Only kLstm has optional inputs.
  const bool canLackInputs = operation.op == Op::kLstm;
  if (const char* problem = CheckTensors(outputs, /*canBeAbsent=*/false)) return problem;
  if (const char* problem = CheckTensors(inputs, /*canBeAbsent=*/canLackInputs)) return problem;

  if (HasMisplacedScales(kernel, inputs, outputs)) {
    return "an operand that is no filter has a scale for each channel";
  }

  return kernel.check({operation.op, operation.attributes, inputs, outputs});
}

void Compute(const Operation& operation, Operands inputs, Operands outputs) {
  KernelOf(operation.op).compute({operation.op, operation.attributes, inputs, outputs});
}

// Estimates how often the innermost loop of the operation's kernel runs. RunOnce refuses operations
// whose estimate is too high, and a Network gives only large ones to several threads.
int64_t EstimateIterations(const Operation& operation, Operands inputs, Operands outputs) {
  const int64_t results = outputs[0]->Count();
  switch (operation.op) {
    case Op::kConv2D:
    case Op::kDepthwiseConv2D:
    case Op::kFullyConnected:
      // Each result takes a multiplication for each weight of its output channel. To count these
      // weights, divide the size of the filter by the number of output channels, which is also the
      // size of the bias.
      return results * (inputs[kFilter]->Count() / inputs[kBias]->Count());
    case Op::kTransposeConv2D: {
      // A transposed convolution spreads the pixels of the input: they lie a stride apart, with
      // gaps in between. With a stride of 3, only about each third row of the filter meets pixels,
      // and in such a row about each third column. For each result, the kernel tries all rows of
      // the filter, and all columns of the rows that meet pixels. Trying can take longer than
      // multiplying.
      const Shape& filter = inputs[kFilter]->shape;
      const Size& stride = operation.attributes.stride;
      const int64_t usedRows = (filter[kHeight] - 1) / stride.height + 1;
      const int64_t usedColumns = (filter[kWidth] - 1) / stride.width + 1;
      const int64_t triedRows = filter[kHeight], triedColumns = usedRows * filter[kWidth];
      const int64_t multiplications = usedRows * usedColumns * filter[kChannel];
      return results * std::max({triedRows, triedColumns, multiplications});
    }
    case Op::kRoiAlign: {
      const Size samples =
          MaxSamplesInCell(operation.attributes, inputs[0]->shape, outputs[0]->shape);
      return results * samples.width * samples.height;
    }
    case Op::kLstm:
    case Op::kQuantizedLstm: {
      // Four gates have weights for the input and for the output state.
      constexpr size_t kFirstWeights = 1, kForgetGateWeights = 2, kWeightTensors = 8;
      int64_t weights = 0;
      for (const Tensor* tensor : inputs.subspan(kFirstWeights, kWeightTensors)) {
        weights += tensor ? tensor->Count() : 0;
      }
      // All these weights are used once for each row of the input. To count these rows, divide the
      // input's elements by the length of a row. A row of the forget gate's weights has the same
      // length, and these weights are never absent.
      const int64_t inputRows = inputs[0]->Count() / inputs[kForgetGateWeights]->shape[1];
      return weights * inputRows;
    }
    case Op::kBoxNms:  // compares each box of a class with every other
      return inputs[0]->Count() * inputs[0]->shape[0];
    default:
      return inputs.empty() ? results : std::max(results, inputs[0]->Count());
  }
}

const char* NameOf(Op op) { return KernelOf(op).name; }

}  // namespace quiren::kernels
