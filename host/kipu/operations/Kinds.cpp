// The operations of networks, and where each finds what its kernel has to know.

#include "host/kipu/Kinds.h"

#include "common/Arithmetic.h"

namespace quiren::host::kipu {
namespace {

namespace op = quiren::kipu::op;

using kernels::Attributes;
using kernels::Op;

kernels::Size ToSize(const quiren::kipu::Size2D& size) {
  Require(std::max(size.width, size.height) <= kMostOfWindows, "its window is too large");
  return {static_cast<int32_t>(size.width), static_cast<int32_t>(size.height)};
}

kernels::Padding ToPadding(const quiren::kipu::Borders& borders) {
  if (borders.empty()) return {};
  Require(borders.size() == 4, "its border isn't that of a picture");
  for (const auto& [before, after] : borders) {
    const auto most = static_cast<int32_t>(kMostOfWindows);
    Require(std::min(before, after) >= 0 && std::max(before, after) <= most,
            "its border is too large");
  }
  return {borders[1].first, borders[1].second, borders[2].first, borders[2].second};
}

void Convolution(Call& call) {
  const auto& params = call.Get<quiren::kipu::ConvolutionParams>({1, 2, 49});
  Attributes& attributes = call.operation.attributes;
  attributes.padding = ToPadding(params.padding);
  attributes.stride = ToSize(params.stride);
  attributes.dilation = ToSize(params.dilation);
  SetActivation(call, params.activation);
}

void Pool(Call& call) {
  const auto& params = call.Get<quiren::kipu::PoolParams>({5});
  Attributes& attributes = call.operation.attributes;
  attributes.padding = ToPadding(params.padding);
  attributes.stride = ToSize(params.stride);
  attributes.window = ToSize(params.window);
  SetActivation(call, params.activation);
  if (params.stride.width > 0 || params.stride.height > 0) return;
  // One window over all of it.
  const kernels::Shape picture = call.GetShape(0);
  Require(picture.rank() == 4, "it works on no pictures");
  attributes.padding = {};
  attributes.stride = {};
  attributes.window = {picture[2], picture[1]};
}

void Activation(Call& call) {
  SetActivation(call, call.Get<quiren::kipu::ActivationParams>({8, 11, 21, 28, 29}).activation);
}

void Concat(Call& call) {
  const auto& params = call.Get<quiren::kipu::ConcatParams>({10});
  Require(params.activation == quiren::kipu::FusedActivation::kNone,
          "its activation can't be fused");
  call.operation.attributes.axis = static_cast<int32_t>(params.axis);
}

void SoftMax(Call& call) {
  const auto& params = call.Get<quiren::kipu::SoftMaxParams>({9, 36});
  call.operation.attributes.beta = params.beta;
  call.operation.attributes.axis = static_cast<int32_t>(params.axis);
}

void Resize(Call& call) {
  call.operation.attributes.sampling.alignCorners =
      call.Get<quiren::kipu::ResizeParams>({15}).alignCorners;
}

void Block(Call& call) {
  const int32_t size = call.Get<quiren::kipu::BlockParams>({19, 94}).blockSize;
  call.operation.attributes.block = {size, size};
}

// [height, width] of a block, then [[top, bottom], [left, right]].
void BlockOfBatches(Call& call) {
  const std::vector<int32_t> block = call.GetIntegers(1), around = call.GetIntegers(2);
  Require(block.size() == 2 && around.size() == 4, "its block isn't that of a picture");
  call.operation.attributes.block = {block[1], block[0]};
  call.operation.attributes.padding = {around[0], around[1], around[2], around[3]};
}

void Gather(Call& call) {
  const auto axis = call.Get<quiren::kipu::GatherParams>({23}).axis;
  call.operation.attributes.axis = static_cast<int32_t>(axis);
}

void Dimensions(Call& call) { call.operation.attributes.dimensions = call.GetIntegers(1); }

// The input that has the axis.
template <size_t input>
void Axis(Call& call) {
  const std::vector<int32_t> axes = call.GetIntegers(input);
  Require(axes.size() == 1, "it works along one axis");
  call.operation.attributes.axis = axes[0];
}

void Slice(Call& call) {
  Dimensions(call);
  call.operation.attributes.steps.assign(call.operation.attributes.dimensions.size(), 1);
}

void StridedSlice(Call& call) {
  Dimensions(call);
  call.operation.attributes.steps = call.GetIntegers(3);
}

// The real number that a constant holds.
float ReadNumber(const quiren::kipu::KipuTensorDesc& tensor) {
  Require(tensor.role == quiren::kipu::Role::kConstant && tensor.data, "its value isn't constant");
  const auto& [perChannel, scales, zeroPoints] = tensor.quantisation;
  kernels::Tensor value = {ToType(tensor.type), {1}, const_cast<void*>(tensor.data)};
  float stored = 0;
  const kernels::Tensor number = {kernels::Type::kFloat32, {1}, &stored};
  Require(tensor.size >= value.Bytes(), "its value is missing");
  kernels::Compute({Op::kCast}, {&value}, {&number});
  Require(value.type != kernels::Type::kInt32 ||
              SaturatingCast<int32_t>(stored) == *value.As<int32_t>(),
          "no float holds its value");
  return (stored - static_cast<float>(zeroPoints.at(0))) * scales.at(0);
}

void Pad(Call& call) {
  const std::vector<int32_t> pairs = call.GetIntegers(1);
  for (size_t i = 0; i < pairs.size(); i += 2) {
    call.operation.attributes.dimensions.push_back(pairs[i]);
  }
  const auto& inputs = call.description.inputs;
  if (inputs.size() > 2 && inputs[2].type != quiren::kipu::DataType::kInvalid) {
    call.operation.attributes.padValue = ReadNumber(inputs[2]);
  }
}

// The condition is the last operand of the layer, but the kernel's first.
void Select(Call& call) { call.data = {2, 0, 1}; }

void Fill(Call& call) { call.data = {1}; }  // behind the extents of the result

void ChannelShuffle(Call& call) {
  const auto& params = call.Get<quiren::kipu::ChannelShuffleParams>({20000});
  call.operation.attributes.groups = static_cast<int32_t>(params.numGroups);
  call.operation.attributes.axis = static_cast<int32_t>(params.axis);
}

void RoiAlign(Call& call) {
  const auto& params = call.Get<quiren::kipu::RoiAlignParams>({20002});
  call.operation.attributes.window = {params.samplingWidth, params.samplingHeight};
  call.operation.attributes.sampling.widthRatio = params.widthRatio;
  call.operation.attributes.sampling.heightRatio = params.heightRatio;
}

void HeatmapMax(Call& call) { call.operation.attributes.epsilon = 1e-5f; }

constexpr Cut kNever = Cut::kNever, kElements = Cut::kElements, kWindow = Cut::kWindow;

constexpr Kind kKinds[] = {
    {op::kConv2D, "", Op::kConv2D, kWindow, 3, Convolution},
    {op::kDepthwiseConv2D, "", Op::kDepthwiseConv2D, kWindow, 3, Convolution},
    {op::kAvgPool2D, "", Op::kAveragePool, kWindow, 1, Pool},
    {op::kL2Pool2D, "", Op::kL2Pool, kWindow, 1, Pool},
    {op::kMaxPool2D, "", Op::kMaxPool, kWindow, 1, Pool},

    {op::kAdd, "", Op::kAdd, kElements, 2, Activation},
    {op::kMul, "", Op::kMul, kElements, 2, Activation},
    {op::kSub, "", Op::kSub, kElements, 2, Activation},
    {op::kDiv, "", Op::kDiv, kElements, 2, Activation},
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

    {op::kConcat, "", Op::kConcat, kNever, kAll, Concat},
    {op::kDepthToSpace, "", Op::kDepthToSpace, kNever, 1, Block},
    {op::kSpaceToDepth, "", Op::kSpaceToDepth, kNever, 1, Block},
    {op::kFullyConnected, "", Op::kFullyConnected, kNever, 3, Activation},
    {op::kL2Norm, "", Op::kL2Norm, kNever, 1, Axis<1>},
    {op::kQLSTM, "", Op::kQuantizedLstm, kNever, kAll},
    {op::kReshape, "", Op::kReshape, kNever, 1},
    {op::kResize, "", Op::kResizeBilinear, kNever, 1, Resize},
    {op::kSoftMax, "", Op::kSoftmax, kNever, 1, SoftMax},
    {op::kLogSoftMax, "", Op::kLogSoftmax, kNever, 1, SoftMax},
    {op::kPad, "", Op::kPad, kNever, 1, Pad},
    {op::kGather, "", Op::kGather, kNever, 2, Gather},
    {op::kBatchToSpace, "", Op::kBatchToSpace, kNever, 1, BlockOfBatches},
    {op::kSpaceToBatch, "", Op::kSpaceToBatch, kNever, 1, BlockOfBatches},
    {op::kTranspose, "", Op::kTranspose, kNever, 1, Dimensions},
    {op::kMean, "", Op::kMean, kNever, 1, Dimensions},
    {op::kSum, "", Op::kReduceSum, kNever, 1, Dimensions},
    {op::kReduceMax, "", Op::kReduceMax, kNever, 1, Dimensions},
    {op::kReduceMin, "", Op::kReduceMin, kNever, 1, Dimensions},
    {op::kReduceAny, "", Op::kReduceMax, kNever, 1, Dimensions},
    {op::kStridedSlice, "", Op::kStridedSlice, kNever, 1, StridedSlice},
    {op::kSlice, "", Op::kStridedSlice, kNever, 1, Slice},
    {op::kTopK, "", Op::kTopK, kNever, 1},
    {op::kSplit, "", Op::kSplit, kNever, 1, Axis<1>},
    {op::kArgMax, "", Op::kArgMax, kNever, 1, Axis<1>},
    {op::kArgMin, "", Op::kArgMin, kNever, 1, Axis<1>},
    {op::kSelect, "", Op::kSelect, kNever, 3, Select},
    {op::kTransposeConv2D, "", Op::kTransposeConv2D, kNever, 3, Convolution},
    {op::kTile, "", Op::kTile, kNever, 1},
    {op::kFill, "", Op::kFill, kNever, 0, Fill},
    {op::kChannelShuffle, "", Op::kChannelShuffle, kNever, 1, ChannelShuffle},
    {op::kRoiAlign, "", Op::kRoiAlign, kNever, 3, RoiAlign},
    {op::kHeatmapMaxKey, "", Op::kHeatmapMax, kNever, 2, HeatmapMax},
};

}  // namespace

std::span<const Kind> GetKinds() { return kKinds; }

}  // namespace quiren::host::kipu
