#include "proprietary/backends/zuna/legalization/DummyConvolution.h"

#include <cmath>
#include <cstring>

#include "qir/GraphBuilder.h"
#include "qir/Numbers.h"

namespace quiren::zuna {

using qir::Constant;
using qir::Dimensions;
using qir::Shape;
using qir::Tensor;

namespace {

// A dummy convolution has a weight from each channel to every channel, which can take megabytes. A
// tensor with more than kManyChannels is therefore reshaped, so that it has fewer channels and more
// columns, but at most kMaxExtent columns.
constexpr uint32_t kManyChannels = 256, kMaxExtent = 65535;
// The largest number of channels that is converted if the tensor can't be reshaped. The weights
// then take some 30 MB.
constexpr uint32_t kMaxChannels = 4095;

// Returns a small divisor of `channels`, or `channels` if there is none. The divisor isn't below 5,
// since the accelerator stores tensors with up to 4 channels differently.
uint32_t GetFewChannels(uint32_t channels) {
  for (uint32_t divisor = 16; divisor > 4; --divisor) {
    if (channels % divisor == 0) return divisor;
  }
  return channels;
}

// Adds a convolution of kind T that only converts its input to the type of `result`, and multiplies
// it by `weight`. If that is 1, the layer gets the annotation "IsDummyConv", by which later passes
// know that it only converts.
template <typename T>
Tensor* AddDummyConvolution(qir::GraphBuilder& builder, const Shape& result, Tensor* input,
                            Constant* weights, const DummyWeight& weight) {
  Tensor* bias = MakeBiasTensor(builder.context, result, input, weights, nullptr);
  qir::Layer* layer = builder.Create<T>(result, {input, weights, bias}, kOne, NNPadding{}, kOne);
  const float factor = weight.value * (input->shape.IsQuantized() ? weight.scale : 1);
  const bool isOne = std::abs(factor - 1) < 0x1p-20f;  // includes DummyWeight's default scale
  if (isOne) {
    layer->annotations.Set(builder.context.InternString("IsDummyConv"),
                           builder.context.CreateBoolAnnotation());
  }
  return layer->GetOutput();
}

Shape MakeWeightType(const Tensor* input, const Dimensions& dims, const DummyWeight& weight) {
  const Shape& type = input->shape;
  return {type.type, dims, type.IsQuantized() ? weight.scale : 1.0f};
}

// Returns a constant of which every element is the weight.
Constant* FillWithWeight(qir::Context& context, const Shape& type, const DummyWeight& weight) {
  return IsFloat(type.type)
             ? WriteNumbers(context, type, weight.value)
             : context.CreateFilledConstant(type, static_cast<int32_t>(weight.value));
}

// Returns whether a single command can convert a tensor of type `from` to type `result`. Leaves the
// weights of the convolution uninitialised, since the answer doesn't depend on them.
bool FitsBuffers(Rewriter& rewriter, const Shape& result, const Shape& from) {
  qir::Context& context = rewriter.context;
  const uint32_t channels = from.Back();
  const Shape type(from.type, {channels, 1, 1, channels}, 1.0f);
  Tensor* input = context.CreateTensor(from);
  Constant* weights = context.CreateConstant(type, context.Allocate(type.GetByteSize()));
  Tensor* bias = MakeBiasTensor(context, result, input, weights, nullptr);
  return rewriter.questions.fitsBuffers(*context.CreateLayer<qir::Conv2DLayer>(
      result, {input, weights, bias}, kOne, NNPadding{}, kOne));
}

// Returns the extents (batch, height, width, channels) with which a convolution converts a tensor
// of type `from` to another element type. `given` are the extents that the tensor has. The
// convolution has a weight from each channel to every channel. To keep these few, tensors with many
// channels get fewer channels and more columns. Reports a failure and returns std::nullopt if there
// are still too many channels.
std::optional<Dimensions> FindExtentsToConvert(Rewriter& rewriter, const Shape& from,
                                               const Shape& result, const Dimensions& given) {
  const uint32_t givenChannels = given.Back();
  if (givenChannels <= kManyChannels) return given;

  // Cut the channels of each pixel into groups of equal size, and make each group a pixel.
  Dimensions dims = given;
  const uint32_t channels = GetFewChannels(givenChannels);
  const uint64_t columns = uint64_t{given[Dimensions::W]} * (givenChannels / channels);
  if (columns <= kMaxExtent) {
    dims = {given[Dimensions::N], given[Dimensions::H], uint32_t(columns), channels};
  }
  if (dims[Dimensions::C] > kMaxChannels) {
    rewriter.Fail(
        fmt::format("it converts {} channels, more than {}", dims[Dimensions::C], kMaxChannels));
    return std::nullopt;
  }

  // A convolution that doesn't fit the buffers is cut into parts, whose sum has 16 bits. For an
  // 8-bit result, that sum would have to be converted in turn, so the layer is refused.
  Dimensions part = dims;
  if (!dims.IsDynamic()) part[Dimensions::N] = std::min(dims[Dimensions::N], kMaxBatch);
  if (dims[Dimensions::C] > kManyChannels && GetDataTypeSize(result.type) == 1 &&
      !FitsBuffers(rewriter, WithDims(result, part), WithDims(from, part))) {
    rewriter.Fail(
        fmt::format("it converts {} channels, which don't fit the buffers", dims[Dimensions::C]));
    return std::nullopt;
  }
  return dims;
}

// Adds the layers that convert `input` to the type and the extents of `result`, and multiply it by
// `weight`. A convolution does that, since it can write another type than it reads. Returns nullptr
// if the conversion isn't possible.
Tensor* Convert(Rewriter& rewriter, Tensor* input, const Shape& result,
                const DummyWeight& weight = {}) {
  // The accelerator doesn't read 32-bit elements. Only constants can have them, and are converted
  // here.
  qir::GraphBuilder builder = rewriter.Builder();
  const Constant* constant = AsConstant(input);
  if (constant && GetDataTypeSize(constant->shape.type) == 4) {
    const auto numbers = ReadNumbers(*constant);
    if (!numbers) return nullptr;
    return Add<qir::ReshapeLayer>(builder, result, WriteNumbers(builder.context, result, *numbers));
  }

  // Use a depthwise convolution where possible, since it only needs one weight for each channel.
  // Before ZUNA 3.0, it can't write elements of another size than it reads.
  const Shape& from = input->shape;
  const Dimensions dims =
      from.GetRank() == 2 ? Dimensions{from[0], 1, 1, from[1]} : NormalizeTo4D(from);
  const bool canBeDepthwise = rewriter.target >= compiler::TargetId::ZUNA_3_0 ||
                              GetDataTypeSize(from.type) == GetDataTypeSize(result.type);
  if (canBeDepthwise) {
    input = Reshape(builder, input, dims);
    const Shape type = MakeWeightType(input, {1, 1, 1, dims[Dimensions::C]}, weight);
    Tensor* output = AddDummyConvolution<qir::DepthwiseConv2DLayer>(
        builder, WithDims(result, dims), input, FillWithWeight(builder.context, type, weight),
        weight);
    return Reshape(builder, output, result);
  }

  // Otherwise use a plain convolution, which needs a weight from each channel to every channel.
  const auto plainDims = FindExtentsToConvert(rewriter, from, result, dims);
  if (!plainDims) return nullptr;
  input = Reshape(builder, input, *plainDims);
  return Reshape(builder, CreateDummyConv2D(builder, WithDims(result, *plainDims), input, weight),
                 result);
}

}  // namespace

// Adds a convolution that computes nothing new: each output channel is an input channel times
// `weight`. It serves to convert elements to another type, or to another layout in memory.
Tensor* CreateDummyConv2D(qir::GraphBuilder& builder, const Shape& result, Tensor* input,
                          const DummyWeight& weight) {
  const uint32_t channels = input->shape.Back();
  const Shape type = MakeWeightType(input, {channels, 1, 1, channels}, weight);
  const Constant* storedWeight = FillWithWeight(builder.context, {type.type, {1}}, weight);

  // The weight from each channel to itself is `weight`, and all others are 0.
  const size_t size = GetDataTypeSize(type.type);
  auto data = builder.context.AllocateArray<char>(type.GetByteSize());
  std::memset(data.data(), 0, data.size());
  for (size_t i = 0; i < channels; ++i) {
    const size_t diagonal = i * channels + i;
    std::memcpy(&data[diagonal * size], storedWeight->data, size);
  }
  return AddDummyConvolution<qir::Conv2DLayer>(
      builder, result, input, builder.context.CreateConstant(type, data.data()), weight);
}

// Converts integers to floats by a convolution. ZUNA 1.5 and 1.7 only compute precise floats if its
// weight is stored as a larger number than 1.
void RewriteDequantize(Rewriter& rewriter, const qir::DequantizeLayer& layer) {
  const bool isOld = rewriter.target < compiler::TargetId::ZUNA_2_0;
  Convert(rewriter, layer.GetInput(0), layer.GetOutput()->shape,
          isOld ? DummyWeight{64, 1.0f / 64} : DummyWeight{});
}

void RewriteQuantize(Rewriter& rewriter, const qir::QuantizeLayer& layer) {
  Convert(rewriter, layer.GetInput(0), layer.GetOutput()->shape);
}

Tensor* DequantizeTimes(Rewriter& rewriter, Tensor* input, const Shape& result, float factor) {
  return Convert(rewriter, input, result, {64, factor / 64});
}

void QuantizeTimes(Rewriter& rewriter, Tensor* input, const Shape& result, float factor) {
  Convert(rewriter, input, result, {factor});
}

// Replaces a conversion of integers to another scale, zero point or number of bits, for which the
// accelerator has no command. An addition of 0 does it if the number of bits stays the same, and a
// convolution by 1 otherwise.
void RewriteRequantize(Rewriter& rewriter, const qir::RequantizeLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  const bool changesSize =
      GetDataTypeSize(layer.GetInput(0)->shape.type) != GetDataTypeSize(result.type);
  if (changesSize) {
    Convert(rewriter, layer.GetInput(0), result);
    return;
  }

  // Convert a batch that is too large for a command part by part.
  const auto requantize = [](qir::GraphBuilder& builder, const Shape& part, Tensor* input) {
    return Add<qir::RequantizeLayer>(builder, part, input);
  };
  if (result.GetRank() == 4 && SplitBatch(rewriter, layer.GetInput(0), result, requantize)) return;
  ConvertByAddingZero(rewriter, layer);
}

// Converts the layer's operand to the type of its result by adding 0 to it, since an addition can
// write another scale and zero point than it reads. There is a 0 for each channel.
void ConvertByAddingZero(Rewriter& rewriter, const qir::Layer& layer) {
  Tensor* input = layer.GetInput(0);
  const Shape& from = input->shape;
  const Shape channels(from.type, {from.Back()}, from.quant);
  Constant* zeros = rewriter.context.CreateFilledConstant(
      channels, IsAsymmetric(from.type) ? from.GetZeroPoint() : 0);
  if (!zeros) return;
  rewriter.Builder().Create<qir::ChannelWiseAddLayer>(layer.GetOutput()->shape, {input, zeros});
}

}  // namespace quiren::zuna
