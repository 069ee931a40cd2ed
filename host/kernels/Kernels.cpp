#include "host/kernels/Kernels.h"

#include <algorithm>
#include <cmath>

#include "host/kernels/Call.h"

namespace quiren::kernels {
namespace {

constexpr size_t kAnyCount = ~size_t{0};

struct Kernel {
  Op op;
  const char* name;
  size_t inputs, outputs;  // how many there must be, or kAnyCount
  CheckFunction check;
  ComputeFunction compute;
};

// In the order of Op, so that an operation's value is the index of its row.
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

constexpr bool AreKernelsInOrder() {
  size_t i = 0;
  for (const Kernel& kernel : kKernels) {
    if (static_cast<size_t>(kernel.op) != i++) return false;
  }
  return i == static_cast<size_t>(kLastOp) + 1;
}
static_assert(AreKernelsInOrder());

const Kernel& KernelOf(Op op) { return kKernels[static_cast<size_t>(op)]; }

// The largest tensor. Its size fits 32 bits, so that it is the same on every machine.
constexpr int64_t kMaxBytes = std::numeric_limits<int32_t>::max();

// Returns what is wrong with the tensor's shape, scale or zero point, or nullptr.
const char* CheckTensor(const Tensor& tensor) {
  int64_t count = 1;
  for (int32_t extent : tensor.shape) {
    if (extent <= 0) return "an operand has an empty dimension";
    if ((count *= extent) > kMaxBytes) return "an operand is too large";
  }
  if (count * static_cast<int64_t>(SizeOf(tensor.type)) > kMaxBytes)
    return "an operand is too large";
  if (IsFloat(tensor.type)) return nullptr;

  // A zero point must be a value that an element can have.
  const bool isSymmetric = tensor.type == Type::kInt32 || tensor.type == Type::kBool;
  const int32_t low = tensor.type == Type::kUInt8 ? 0 : tensor.type == Type::kInt8 ? -128 : -32768;
  const int32_t high = tensor.type == Type::kUInt8 ? 255 : tensor.type == Type::kInt8 ? 127 : 32767;
  const bool isValid =
      std::isnormal(tensor.scale) && tensor.scale > 0 &&
      (isSymmetric ? tensor.zeroPoint == 0 : tensor.zeroPoint >= low && tensor.zeroPoint <= high);
  return isValid ? nullptr : "an operand has an impossible scale or zero point";
}

}  // namespace

const char* Check(const Operation& operation, Operands inputs, Operands outputs) {
  const Kernel& kernel = KernelOf(operation.op);
  if ((kernel.inputs != kAnyCount && inputs.size() != kernel.inputs) ||
      (kernel.outputs != kAnyCount && outputs.size() != kernel.outputs) || outputs.empty()) {
    return "it has a wrong number of operands";
  }

  for (Operands operands : {outputs, inputs}) {
    for (const Tensor* tensor : operands) {
      // Only inputs of kLstm can be absent. It has another number of outputs.
      const bool isOptional = operation.op == Op::kLstm && operands.size() == kernel.inputs;
      if (tensor == nullptr && !isOptional) return "an operand is absent";
      if (tensor == nullptr) continue;
      if (const char* problem = CheckTensor(*tensor)) return problem;
    }
  }

  // Only filters can have a scale for each channel.
  const bool hasFilter = kernel.check == CheckConvolution || kernel.check == CheckFullyConnected;
  const auto hasScales = [](const Tensor* tensor) { return tensor && !tensor->scales.empty(); };
  bool isMisplaced = std::ranges::any_of(outputs, hasScales);
  for (size_t i = 0; i < inputs.size(); ++i) {
    isMisplaced |= hasScales(inputs[i]) && !(hasFilter && i == kFilter);
  }
  if (isMisplaced) return "an operand that is no filter has a scale for each channel";

  return kernel.check({operation.op, operation.attributes, inputs, outputs});
}

void Compute(const Operation& operation, Operands inputs, Operands outputs) {
  KernelOf(operation.op).compute({operation.op, operation.attributes, inputs, outputs});
}

int64_t Work(const Operation& operation, Operands inputs, Operands outputs) {
  const int64_t results = outputs[0]->Count();
  switch (operation.op) {
    case Op::kConv2D:
    case Op::kDepthwiseConv2D:
    case Op::kFullyConnected:
      // The bias has one element for each output channel.
      return results * (inputs[kFilter]->Count() / inputs[kBias]->Count());
    case Op::kTransposeConv2D: {
      // For each result the kernel goes through all rows of the filter, but only one row in a
      // stride meets a pixel. Of these rows it goes through all columns, and again only one column
      // in a stride meets a pixel and is multiplied. Any of the three loops can be the longest.
      const Shape& filter = inputs[kFilter]->shape;
      const Size& stride = operation.attributes.stride;
      const int64_t rows = (filter[kHeight] - 1) / stride.height + 1;
      const int64_t columns = (filter[kWidth] - 1) / stride.width + 1;
      return results * std::max({int64_t{filter[kHeight]}, rows * filter[kWidth],
                                 rows * columns * filter[kChannel]});
    }
    case Op::kRoiAlign: {
      const Size samples =
          MaxSamplesInCell(operation.attributes, inputs[0]->shape, outputs[0]->shape);
      return results * samples.width * samples.height;
    }
    case Op::kLstm:
    case Op::kQuantizedLstm: {
      // Inputs 1 to 8 are the weights of four gates, for the input and for the output state.
      int64_t weights = 0;
      for (const Tensor* gate : inputs.subspan(1, 8)) weights += gate ? gate->Count() : 0;
      // They are used once for each row of the input. The forget gate's weights, which are never
      // absent, have rows of the same length.
      constexpr size_t kForgetWeights = 2;
      return weights * (inputs[0]->Count() / inputs[kForgetWeights]->shape[1]);
    }
    case Op::kBoxNms:  // compares each box of a class with every other
      return inputs[0]->Count() * inputs[0]->shape[0];
    default:
      return inputs.empty() ? results : std::max(results, inputs[0]->Count());
  }
}

const char* NameOf(Op op) { return KernelOf(op).name; }

}  // namespace quiren::kernels
