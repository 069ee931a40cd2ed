// The simulated KIPU's operations for neural networks, such as convolutions and pools. Many of
// these operations have a function here that reads the attributes of their kernel from the
// description that the compiler gives.

#include "host/kipu/Kinds.h"

#include "common/Arithmetic.h"

namespace quiren::host::kipu {
namespace {

namespace op = quiren::kipu::op;

using kernels::Attributes;
using kernels::Op;

// The values of KipuOpParams::kind that are needed here. They tell which operations the parameters
// are for, and so which type these have.
enum ParamsKind : uint32_t {
  kOfConv2D = 1,
  kOfDepthwiseConv2D = 2,
  kOfPools = 5,
  kOfFullyConnected = 8,
  kOfSoftMax = 9,
  kOfConcat = 10,
  kOfAdd = 11,
  kOfResize = 15,
  kOfSpaceToDepth = 19,
  kOfMul = 21,
  kOfGather = 23,
  kOfSub = 28,
  kOfDiv = 29,
  kOfLogSoftMax = 36,
  kOfTransposeConv2D = 49,
  kOfDepthToSpace = 94,
  kOfChannelShuffle = 20000,
  kOfRoiAlign = 20002,
};

kernels::Size ToSize(const quiren::kipu::Size2D& size) {
  Require(std::max(size.width, size.height) <= kMaxWindow, "its window is too large");
  return {static_cast<int32_t>(size.width), static_cast<int32_t>(size.height)};
}

kernels::Padding ToPadding(const quiren::kipu::Borders& borders) {
  if (borders.empty()) return {};
  constexpr size_t kImageRank = 4;
  Require(borders.size() == kImageRank, "its border isn't that of a picture");
  for (const auto& [before, after] : borders) {
    const auto max = static_cast<int32_t>(kMaxWindow);
    Require(std::min(before, after) >= 0 && std::max(before, after) <= max,
            "its border is too large");
  }
  return {borders[kH].first, borders[kH].second, borders[kW].first, borders[kW].second};
}

void ReadConvolution(Call& call) {
  const auto& params = call.Get<quiren::kipu::ConvolutionParams>(
      {kOfConv2D, kOfDepthwiseConv2D, kOfTransposeConv2D});
  Attributes& attributes = call.operation.attributes;
  attributes.padding = ToPadding(params.padding);
  attributes.stride = ToSize(params.stride);
  attributes.dilation = ToSize(params.dilation);
  SetActivation(call, params.activation);
}

// Reads the attributes of a pool: its window, strides and padding, and a fused activation.
void ReadPool(Call& call) {
  // Get throws if the parameters are of another kind than kOfPools.
  const auto& params = call.Get<quiren::kipu::PoolParams>({kOfPools});
  Attributes& attributes = call.operation.attributes;
  attributes.padding = ToPadding(params.padding);
  attributes.stride = ToSize(params.stride);
  attributes.window = ToSize(params.window);
  SetActivation(call, params.activation);

  // A pool without strides has a single window, which covers the whole image.
  const bool hasStrides = params.stride.width > 0 || params.stride.height > 0;
  if (!hasStrides) {
    const kernels::Shape image = call.GetShape(0);
    const bool isImage = image.rank() == 4;  // batch, height, width and channels
    Require(isImage, "it works on no pictures");
    attributes.padding = {};
    attributes.stride = {};
    attributes.window = {image[kW], image[kH]};
  }
}

void ReadActivation(Call& call) {
  SetActivation(call, call.Get<quiren::kipu::ActivationParams>(
                              {kOfFullyConnected, kOfAdd, kOfMul, kOfSub, kOfDiv})
                          .activation);
}

void ReadConcat(Call& call) {
  const auto& params = call.Get<quiren::kipu::ConcatParams>({kOfConcat});
  Require(params.activation == quiren::kipu::FusedActivation::kNone,
          "its activation can't be fused");
  call.operation.attributes.axis = static_cast<int32_t>(params.axis);
}

void ReadSoftMax(Call& call) {
  const auto& params = call.Get<quiren::kipu::SoftMaxParams>({kOfSoftMax, kOfLogSoftMax});
  call.operation.attributes.beta = params.beta;
  call.operation.attributes.axis = static_cast<int32_t>(params.axis);
}

void ReadResize(Call& call) {
  call.operation.attributes.sampling.alignCorners =
      call.Get<quiren::kipu::ResizeParams>({kOfResize}).alignCorners;
}

void ReadBlock(Call& call) {
  const int32_t size =
      call.Get<quiren::kipu::BlockParams>({kOfSpaceToDepth, kOfDepthToSpace}).blockSize;
  call.operation.attributes.block = {size, size};
}

// Reads the attributes of BatchToSpace and SpaceToBatch. Input 1 has the height and the width of a
// block. Input 2 has what is cut off or padded at the edges: top, bottom, left and right.
void ReadBlockOfBatches(Call& call) {
  const std::vector<int32_t> block = call.GetIntegers(1), padding = call.GetIntegers(2);
  Require(block.size() == 2 && padding.size() == 4, "its block isn't that of a picture");
  call.operation.attributes.block = {block[1], block[0]};
  call.operation.attributes.padding = {padding[0], padding[1], padding[2], padding[3]};
}

void ReadGather(Call& call) {
  const auto axis = call.Get<quiren::kipu::GatherParams>({kOfGather}).axis;
  call.operation.attributes.axis = static_cast<int32_t>(axis);
}

// Copies the integers of input 1 to the attribute `dimensions`. They are the new order of the
// dimensions for a transpose, the first index along each dimension for a slice, and the dimensions
// to reduce for a reduction such as a mean.
void ReadDimensions(Call& call) { call.operation.attributes.dimensions = call.GetIntegers(1); }

// Reads the axis along which an operation works. `input` is the index of the input that has it.
template <size_t input>
void ReadAxis(Call& call) {
  const std::vector<int32_t> axes = call.GetIntegers(input);
  Require(axes.size() == 1, "it works along one axis");
  call.operation.attributes.axis = axes[0];
}

void ReadSlice(Call& call) {
  ReadDimensions(call);
  call.operation.attributes.steps.assign(call.operation.attributes.dimensions.size(), 1);
}

void ReadStridedSlice(Call& call) {
  ReadDimensions(call);
  constexpr size_t kStrides = 3;  // behind the data, the begin and the end
  call.operation.attributes.steps = call.GetIntegers(kStrides);
}

// Returns the number that a constant with a single element stands for. The element may be
// quantised.
float ReadNumber(const quiren::kipu::KipuTensorDesc& tensor) {
  Require(IsConstant(tensor) && tensor.data, "its value isn't constant");

  // Convert the stored element to a float. The kernel kCast reads every type that ToType returns.
  const kernels::Tensor stored = {ToType(tensor.type), {1}, const_cast<void*>(tensor.data)};
  Require(tensor.size >= stored.Bytes(), "its value is missing");
  float element = 0;
  const kernels::Tensor converted = {kernels::Type::kFloat32, {1}, &element};
  kernels::Compute({Op::kCast}, {&stored}, {&converted});

  // A float can't hold every Int32 exactly. Refuse the number if the conversion has changed it.
  const bool isExact = stored.type != kernels::Type::kInt32 ||
                       SaturatingCast<int32_t>(element) == *stored.As<int32_t>();
  Require(isExact, "no float holds its value");

  // A constant that isn't quantised has the zero point 0 and the scale 1.
  const int32_t zeroPoint = tensor.quantisation.zeroPoints.at(0);
  const float scale = tensor.quantisation.scales.at(0);
  return (element - static_cast<float>(zeroPoint)) * scale;
}

// Reads the padding and its value. Input 1 has two numbers for each dimension: the padding before
// and behind the tensor. The kernel only needs the first one, because it knows the extents of the
// result.
void ReadPad(Call& call) {
  constexpr size_t kPaddings = 1, kValue = 2;
  const std::vector<int32_t> paddings = call.GetIntegers(kPaddings);
  for (size_t i = 0; i < paddings.size(); i += 2) {
    call.operation.attributes.dimensions.push_back(paddings[i]);
  }
  const auto& inputs = call.description.inputs;
  if (inputs.size() > kValue && inputs[kValue].type != quiren::kipu::DataType::kInvalid) {
    call.operation.attributes.padValue = ReadNumber(inputs[kValue]);
  }
}

// Changes the order of the inputs: the condition is the last input of the operation, but the first
// one of the kernel.
void ReadSelect(Call& call) { call.kernelInputs = {2, 0, 1}; }

// Gives the kernel only input 1, the value. Input 0 has the extents of the result, which the kernel
// already knows.
void ReadFill(Call& call) { call.kernelInputs = {1}; }

void ReadChannelShuffle(Call& call) {
  const auto& params = call.Get<quiren::kipu::ChannelShuffleParams>({kOfChannelShuffle});
  call.operation.attributes.groups = static_cast<int32_t>(params.numGroups);
  call.operation.attributes.axis = static_cast<int32_t>(params.axis);
}

void ReadRoiAlign(Call& call) {
  const auto& params = call.Get<quiren::kipu::RoiAlignParams>({kOfRoiAlign});
  call.operation.attributes.window = {params.samplingWidth, params.samplingHeight};
  call.operation.attributes.sampling.widthRatio = params.widthRatio;
  call.operation.attributes.sampling.heightRatio = params.heightRatio;
}

// Sets `epsilon`, by which the kernel decides whether a heat map curves in all directions around
// its greatest element. If so, the map's peak can lie between elements. Otherwise, for example on a
// straight ridge, the greatest element itself counts as the peak.
void ReadHeatmapMax(Call& call) { call.operation.attributes.epsilon = 1e-5f; }

constexpr Cut kNever = Cut::kNever, kElements = Cut::kElements, kWindow = Cut::kWindow;

// All operations of this library. The columns are: type, name, kernel, how the operation can be cut
// into tiles, the largest number of inputs that the kernel normally gets, and the function that
// reads the attributes of the kernel.
constexpr Kind kKinds[] = {
    {op::kConv2D, "", Op::kConv2D, kWindow, 3, ReadConvolution},
    {op::kDepthwiseConv2D, "", Op::kDepthwiseConv2D, kWindow, 3, ReadConvolution},
    {op::kAvgPool2D, "", Op::kAveragePool, kWindow, 1, ReadPool},
    {op::kL2Pool2D, "", Op::kL2Pool, kWindow, 1, ReadPool},
    {op::kMaxPool2D, "", Op::kMaxPool, kWindow, 1, ReadPool},

    {op::kAdd, "", Op::kAdd, kElements, 2, ReadActivation},
    {op::kMul, "", Op::kMul, kElements, 2, ReadActivation},
    {op::kSub, "", Op::kSub, kElements, 2, ReadActivation},
    {op::kDiv, "", Op::kDiv, kElements, 2, ReadActivation},
    {op::kMax, "", Op::kMaximum, kElements, 2},
    {op::kMin, "", Op::kMinimum, kElements, 2},
    {op::kLess, "", Op::kLess, kElements, 2},
    {op::kLessEqual, "", Op::kLessEqual, kElements, 2},
    {op::kGreater, "", Op::kGreater, kElements, 2},
    {op::kGreaterEqual, "", Op::kGreaterEqual, kElements, 2},
    {op::kEqual, "", Op::kEqual, kElements, 2},
    {op::kNotEqual, "", Op::kNotEqual, kElements, 2},
    {op::kLogicalOr, "", Op::kLogicalOr, kElements, 2},
    {op::kLogicalAnd, "", Op::kLogicalAnd, kElements, 2},
    {op::kPReLU, "", Op::kPRelu, kElements, 2},

    {op::kDequantize, "", Op::kConvert, kElements, 1},
    {op::kFloor, "", Op::kFloor, kElements, 1},
    {op::kSigmoid, "", Op::kSigmoid, kElements, 1},
    {op::kReLU, "", Op::kRelu, kElements, 1},
    {op::kReLU1, "", Op::kRelu1, kElements, 1},
    {op::kReLU6, "", Op::kRelu6, kElements, 1},
    {op::kTanh, "", Op::kTanh, kElements, 1},
    {op::kExp, "", Op::kExp, kElements, 1},
    {op::kCast, "", Op::kCast, kElements, 1},
    {op::kNeg, "", Op::kNeg, kElements, 1},
    {op::kSqrt, "", Op::kSqrt, kElements, 1},
    {op::kRSqrt, "", Op::kRsqrt, kElements, 1},
    {op::kLogicalNot, "", Op::kLogicalNot, kElements, 1},
    {op::kAbs, "", Op::kAbs, kElements, 1},
    {op::kQuantize, "", Op::kConvert, kElements, 1},
    {op::kNamed, "VYK_REQUANTIZE", Op::kConvert, kElements, 1},

    {op::kConcat, "", Op::kConcat, kNever, kAllInputs, ReadConcat},
    {op::kDepthToSpace, "", Op::kDepthToSpace, kNever, 1, ReadBlock},
    {op::kSpaceToDepth, "", Op::kSpaceToDepth, kNever, 1, ReadBlock},
    {op::kFullyConnected, "", Op::kFullyConnected, kNever, 3, ReadActivation},
    {op::kL2Norm, "", Op::kL2Norm, kNever, 1, ReadAxis<1>},
    {op::kQLSTM, "", Op::kQuantizedLstm, kNever, kAllInputs},
    {op::kReshape, "", Op::kReshape, kNever, 1},
    {op::kResize, "", Op::kResizeBilinear, kNever, 1, ReadResize},
    {op::kSoftMax, "", Op::kSoftmax, kNever, 1, ReadSoftMax},
    {op::kLogSoftMax, "", Op::kLogSoftmax, kNever, 1, ReadSoftMax},
    {op::kPad, "", Op::kPad, kNever, 1, ReadPad},
    {op::kGather, "", Op::kGather, kNever, 2, ReadGather},
    {op::kBatchToSpace, "", Op::kBatchToSpace, kNever, 1, ReadBlockOfBatches},
    {op::kSpaceToBatch, "", Op::kSpaceToBatch, kNever, 1, ReadBlockOfBatches},
    {op::kTranspose, "", Op::kTranspose, kNever, 1, ReadDimensions},
    {op::kMean, "", Op::kMean, kNever, 1, ReadDimensions},
    {op::kSum, "", Op::kReduceSum, kNever, 1, ReadDimensions},
    {op::kReduceMax, "", Op::kReduceMax, kNever, 1, ReadDimensions},
    {op::kReduceMin, "", Op::kReduceMin, kNever, 1, ReadDimensions},
    {op::kReduceAny, "", Op::kReduceMax, kNever, 1, ReadDimensions},
    {op::kStridedSlice, "", Op::kStridedSlice, kNever, 1, ReadStridedSlice},
    {op::kSlice, "", Op::kStridedSlice, kNever, 1, ReadSlice},
    {op::kTopK, "", Op::kTopK, kNever, 1},
    {op::kSplit, "", Op::kSplit, kNever, 1, ReadAxis<1>},
    {op::kArgMax, "", Op::kArgMax, kNever, 1, ReadAxis<1>},
    {op::kArgMin, "", Op::kArgMin, kNever, 1, ReadAxis<1>},
    {op::kSelect, "", Op::kSelect, kNever, 3, ReadSelect},
    {op::kTransposeConv2D, "", Op::kTransposeConv2D, kNever, 3, ReadConvolution},
    {op::kTile, "", Op::kTile, kNever, 1},
    {op::kFill, "", Op::kFill, kNever, 0, ReadFill},
    {op::kChannelShuffle, "", Op::kChannelShuffle, kNever, 1, ReadChannelShuffle},
    {op::kRoiAlign, "", Op::kRoiAlign, kNever, 3, ReadRoiAlign},
    {op::kHeatmapMaxKey, "", Op::kHeatmapMax, kNever, 2, ReadHeatmapMax},
};

}  // namespace

std::span<const Kind> GetKinds() { return kKinds; }

}  // namespace quiren::host::kipu
