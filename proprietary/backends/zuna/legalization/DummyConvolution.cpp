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

// A plain convolution has a weight from each channel to every channel, which can take megabytes.
// ConvertByPlainConvolution therefore reshapes a tensor with more than kFewChannels, if possible.
// The tensor then has fewer channels and more columns, but at most kMaxExtent columns.
constexpr uint32_t kFewChannels = 256, kMaxExtent = 65535;
// The largest number of channels with which a plain convolution converts a tensor to another type.
// The weights of this convolution can take some 30 MB.
constexpr uint32_t kMaxChannels = 4095;

// Returns a small divisor of `channels`, or `channels` if there is none. The divisor isn't below 5,
// since the accelerator stores tensors with up to 4 channels differently.
uint32_t GetFewChannels(uint32_t channels) {
  for (uint32_t divisor = 16; divisor > 4; --divisor) {
    if (channels % divisor == 0) return divisor;
  }
  return channels;
}

// Returns whether multiplying by `factor` counts as a copy. The usual factor for quantised elements
// is slightly below 1, since ZUNA 1.5 and 1.7 have no room for 1 itself.
bool IsAboutOne(float factor) {
  constexpr float kTolerance = 0x1p-20f;
  return std::abs(factor - 1) < kTolerance;
}

// Adds a convolution of kind T that converts its input to the type of `result`. The weights in
// `filter` multiply each element by `factor`, which is about 1 if the layer should only convert.
template <typename T>
Tensor* AddConvertingConvolution(qir::GraphBuilder& builder, const Shape& result, Tensor* input,
                                 Constant* filter, float factor) {
  Tensor* bias = MakeBiasTensor(builder.context, result, input, filter, nullptr);
  qir::Layer* layer = builder.Create<T>(result, {input, filter, bias}, /*stride=*/kOne, NNPadding{},
                                        /*dilation=*/kOne);

  // Passes that merge conversions into convolutions recognise by this annotation that the layer
  // only converts.
  const bool onlyConverts = IsAboutOne(factor);
  if (onlyConverts) {
    layer->annotations.Set(builder.context.InternString("IsDummyConv"),
                           builder.context.CreateBoolAnnotation());
  }
  return layer->GetOutput();
}

Shape MakeWeightType(const Tensor* input, const Dimensions& dims, const UniformWeight& weight) {
  const Shape& type = input->shape;
  return {type.type, dims, type.IsQuantized() ? weight.scale : 1.0f};
}

// Returns a constant of which every element is the weight.
Constant* FillWithWeight(qir::Context& context, const Shape& type, const UniformWeight& weight) {
  return IsFloat(type.type)
             ? WriteNumbers(context, type, weight.value)
             : context.CreateFilledConstant(type, static_cast<int32_t>(weight.value));
}

// Returns whether a single command can convert a tensor of type `from` to type `result`, by a
// convolution. Leaves the weights of this convolution uninitialised, since the answer doesn't
// depend on them.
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

// Returns the extents of the largest part of a batch that a single command computes.
Dimensions GetPartOfBatch(Dimensions dims) {
  if (!dims.IsDynamic()) dims[Dimensions::N] = std::min(dims[Dimensions::N], kMaxBatch);
  return dims;
}

// Returns the extents to which a tensor is reshaped before a plain convolution converts it to
// another type. A tensor with many channels gets fewer channels and more columns, if possible. That
// saves weights, since their number is the square of the number of channels.
Dimensions TurnChannelsIntoColumns(const Dimensions& dims) {
  const uint32_t oldChannels = dims.Back();
  if (oldChannels <= kFewChannels) return dims;

  // Cut the channels of each pixel into groups of equal size, and make each group a pixel.
  const uint32_t channels = GetFewChannels(oldChannels);
  const uint64_t columns = uint64_t{dims[Dimensions::W]} * (oldChannels / channels);
  if (columns > kMaxExtent) return dims;
  return {dims[Dimensions::N], dims[Dimensions::H], uint32_t(columns), channels};
}

// Returns whether a plain convolution can't convert `image` to `converted`, because its weights
// don't fit the accelerator's buffers. Both tensors have the same extents.
//
// Always returns false if the elements of `converted` have more than 8 bits. SplitInputChannels can
// then cut the convolution into smaller ones, and add up their results. For 8 bits, that doesn't
// help: the sum has 16 bits, and its conversion to 8 bits would need as many weights again.
bool HasTooManyWeights(Rewriter& rewriter, const Shape& image, const Shape& converted) {
  const bool hasFewWeights = image[Dimensions::C] <= kFewChannels;
  const bool canBeCut = GetDataTypeSize(converted.type) != 1;
  if (hasFewWeights || canBeCut) return false;
  const Dimensions part = GetPartOfBatch(image);
  return !FitsBuffers(rewriter, WithDims(converted, part), WithDims(image, part));
}

// Returns whether `image` has few enough channels for a plain convolution that converts it to
// `converted`, which has the same extents. Reports a failure if there are too many.
bool CheckChannels(Rewriter& rewriter, const Shape& image, const Shape& converted) {
  const uint32_t channels = image[Dimensions::C];
  if (channels > kMaxChannels) {
    rewriter.Fail(fmt::format("it converts {} channels, more than {}", channels, kMaxChannels));
    return false;
  }

  if (HasTooManyWeights(rewriter, image, converted)) {
    rewriter.Fail(fmt::format("it converts {} channels, which don't fit the buffers", channels));
    return false;
  }
  return true;
}

// Returns a tensor with the numbers of the constant, in the type and the extents of `result`, or
// nullptr if the constant can't be read.
Tensor* ConvertConstant(qir::GraphBuilder& builder, const Constant& constant, const Shape& result) {
  const auto numbers = ReadNumbers(constant);
  if (!numbers) return nullptr;
  return Add<qir::ReshapeLayer>(builder, result, WriteNumbers(builder.context, result, *numbers));
}

// Converts `input` by a depthwise convolution. `dims` are its extents (batch, height, width,
// channels). See ConvertByConvolution for the other parameters.
Tensor* ConvertByDepthwise(qir::GraphBuilder& builder, Tensor* input, const Dimensions& dims,
                           const Shape& result, const UniformWeight& weight) {
  input = Reshape(builder, input, dims);
  const Shape filterType = MakeWeightType(input, {1, 1, 1, dims[Dimensions::C]}, weight);
  Constant* filter = FillWithWeight(builder.context, filterType, weight);
  Tensor* converted = AddConvertingConvolution<qir::DepthwiseConv2DLayer>(
      builder, WithDims(result, dims), input, filter, weight.GetFactor(input->shape));
  return Reshape(builder, converted, result);
}

// Converts `input` to the type and the extents of `result` by a plain convolution. `dims` are the
// extents of `input` (batch, height, width, channels). Returns nullptr if `input` has too many
// channels.
Tensor* ConvertByPlainConvolution(Rewriter& rewriter, Tensor* input, const Dimensions& dims,
                                  const Shape& result, const UniformWeight& weight) {
  // There are channels * channels weights, so reduce the number of channels if possible.
  const Dimensions newDims = TurnChannelsIntoColumns(dims);
  const Shape image = WithDims(input->shape, newDims), converted = WithDims(result, newDims);
  if (!CheckChannels(rewriter, image, converted)) return nullptr;

  qir::GraphBuilder builder = rewriter.Builder();
  input = Reshape(builder, input, newDims);
  Tensor* output = CreateDummyConv2D(builder, converted, input, weight);
  return Reshape(builder, output, result);
}

// Returns whether a depthwise convolution can read type `from` and write type `result`. Before ZUNA
// 3.0, both must have the same number of bits.
bool CanConvertByDepthwise(const Rewriter& rewriter, const Shape& from, const Shape& result) {
  return rewriter.target >= compiler::TargetId::ZUNA_3_0 ||
         GetDataTypeSize(from.type) == GetDataTypeSize(result.type);
}

// Converts `input` to the type and the extents of `result` by a convolution, which can write
// another type than it reads. The convolution also multiplies every element by `weight`. Returns
// nullptr if there are too many channels.
Tensor* ConvertByConvolution(Rewriter& rewriter, Tensor* input, const Shape& result,
                             const UniformWeight& weight) {
  // Convolutions read images. Each row of a matrix becomes an image with a single pixel.
  const Shape& from = input->shape;
  const bool isMatrix = from.GetRank() == 2;
  const Dimensions dims = isMatrix ? Dimensions{from[0], 1, 1, from[1]} : NormalizeTo4D(from);

  // Prefer a depthwise convolution. It has one weight for each channel, while a plain one has a
  // weight from each channel to every channel.
  if (CanConvertByDepthwise(rewriter, from, result)) {
    qir::GraphBuilder builder = rewriter.Builder();
    return ConvertByDepthwise(builder, input, dims, result, weight);
  }
  return ConvertByPlainConvolution(rewriter, input, dims, result, weight);
}

// Converts `input` to the type and the extents of `result`. A constant with 32-bit elements is
// converted at compile time, and isn't multiplied by `weight`. Any other input is converted by a
// convolution, which also multiplies it by `weight`. Returns nullptr if the conversion isn't
// possible.
Tensor* Convert(Rewriter& rewriter, Tensor* input, const Shape& result,
                const UniformWeight& weight) {
  const Constant* constant = AsConstant(input);
  const bool has32Bits = GetDataTypeSize(input->shape.type) == 4;
  if (constant && has32Bits) {
    // Ignore `weight`: callers that want to multiply a constant do so themselves.
    qir::GraphBuilder builder = rewriter.Builder();
    return ConvertConstant(builder, *constant, result);
  }
  return ConvertByConvolution(rewriter, input, result, weight);
}

}  // namespace

// Returns the filter of a convolution that multiplies each channel of its input by `weight`. It is
// a square matrix with the weight on its diagonal, and 0 elsewhere.
static Constant* MakeDiagonalFilter(qir::Context& context, const Tensor* input,
                                    const UniformWeight& weight) {
  const uint32_t channels = input->shape.Back();
  const Shape type = MakeWeightType(input, {channels, 1, 1, channels}, weight);

  // A single element with the weight, which is copied to each place on the diagonal.
  const Constant* element = FillWithWeight(context, {type.type, {1}}, weight);
  const size_t elementSize = GetDataTypeSize(type.type);

  auto filter = context.AllocateArray<char>(type.GetByteSize());
  std::memset(filter.data(), 0, filter.size());
  for (size_t row = 0; row < channels; ++row) {
    const size_t indexOnDiagonal = row * channels + row;
    std::memcpy(&filter[indexOnDiagonal * elementSize], element->data, elementSize);
  }
  return context.CreateConstant(type, filter.data());
}

Tensor* CreateDummyConv2D(qir::GraphBuilder& builder, const Shape& result, Tensor* input,
                          const UniformWeight& weight) {
  Constant* filter = MakeDiagonalFilter(builder.context, input, weight);
  return AddConvertingConvolution<qir::Conv2DLayer>(builder, result, input, filter,
                                                    weight.GetFactor(input->shape));
}

// Converts integers to floats by a convolution that multiplies them by a weight. For ZUNA 1.5 and
// 1.7, the weight is exactly 1, and is stored as 64 with a scale of 1 / 64. For later versions, it
// is just below 1, see UniformWeight.
void RewriteDequantize(Rewriter& rewriter, const qir::DequantizeLayer& layer) {
  const bool isOld = rewriter.target < compiler::TargetId::ZUNA_2_0;
  Convert(rewriter, layer.GetInput(0), layer.GetOutput()->shape,
          isOld ? UniformWeight{64, 1.0f / 64} : UniformWeight{});
}

void RewriteQuantize(Rewriter& rewriter, const qir::QuantizeLayer& layer) {
  Convert(rewriter, layer.GetInput(0), layer.GetOutput()->shape, UniformWeight{});
}

Tensor* DequantizeTimes(Rewriter& rewriter, Tensor* input, const Shape& result, float factor) {
  return Convert(rewriter, input, result, {64, factor / 64});
}

void QuantizeTimes(Rewriter& rewriter, Tensor* input, const Shape& result, float factor) {
  Convert(rewriter, input, result, {factor});
}

// If the batch of the layer is too large for a command, cuts it into parts, with a new
// RequantizeLayer for each, and returns true. Otherwise adds no layers, and returns false.
static bool SplitRequantizedBatch(Rewriter& rewriter, const qir::RequantizeLayer& layer) {
  const auto requantize = [](qir::GraphBuilder& builder, const Shape& part, Tensor* images) {
    return Add<qir::RequantizeLayer>(builder, part, images);
  };
  const Shape& result = layer.GetOutput()->shape;
  const bool hasBatch = result.GetRank() == 4;
  return hasBatch && SplitBatch(rewriter, layer.GetInput(0), result, requantize);
}

// Replaces a conversion of integers to another scale, zero point or number of bits. An addition of
// 0 does it if the number of bits stays the same, and a convolution by 1 otherwise.
void RewriteRequantize(Rewriter& rewriter, const qir::RequantizeLayer& layer) {
  Tensor* input = layer.GetInput(0);
  const Shape& result = layer.GetOutput()->shape;
  const bool keepsSize = GetDataTypeSize(input->shape.type) == GetDataTypeSize(result.type);
  if (!keepsSize) {
    Convert(rewriter, input, result, UniformWeight{});
    return;
  }

  // A batch that is too large for a command is split into several new RequantizeLayers. The
  // rewriter then calls this function for each of them.
  const bool isSplit = SplitRequantizedBatch(rewriter, layer);
  if (!isSplit) ConvertByAddingZero(rewriter, layer);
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
