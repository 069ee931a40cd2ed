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

// With more channels, the weights from every one to every other take megabytes: they are counted as
// columns of fewer channels then. Below five the accelerator would keep them differently.
constexpr uint32_t kMaxChannels = 256, kMaxExtent = 65535;
// Where that can't be, so many take some 30 MB.
constexpr uint32_t kMostChannels = 4095;

uint32_t GetFewChannels(uint32_t channels) {
  for (uint32_t divisor = 16; divisor > 4; --divisor) {
    if (channels % divisor == 0) return divisor;
  }
  return channels;
}

// The weights of `input` and the bias that goes with them.
template <typename T>
Tensor* Convolve(qir::GraphBuilder& builder, const Shape& result, Tensor* input, Constant* weights,
                 const DummyWeight& weight) {
  Tensor* bias = MakeBiasTensor(builder.context, result, input, weights, nullptr);
  qir::Layer* layer = builder.Create<T>(result, {input, weights, bias}, kOne, NNPadding{}, kOne);
  const float factor = weight.value * (input->shape.IsQuantized() ? weight.scale : 1);
  if (std::abs(factor - 1) < 0x1p-20f) {
    layer->annotations.Set(builder.context.InternString("IsDummyConv"),
                           builder.context.CreateBoolAnnotation());
  }
  return layer->GetOutput();
}

Shape MakeWeightType(const Tensor* input, const Dimensions& dims, const DummyWeight& weight) {
  const Shape& type = input->shape;
  return {type.type, dims, type.IsQuantized() ? weight.scale : 1.0f};
}

Constant* Fill(qir::Context& context, const Shape& type, const DummyWeight& weight) {
  return IsFloat(type.type)
             ? WriteNumbers(context, type, weight.value)
             : context.CreateFilledConstant(type, static_cast<int32_t>(weight.value));
}

// Whether a command can convert pictures of so many channels. The weights stay unwritten: they take
// far longer than the answer.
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

// Null when it fails.
Tensor* Convert(Rewriter& rewriter, Tensor* input, const Shape& result,
                const DummyWeight& weight = {}) {
  // Commands know no numbers of 32 bits. Only constants can have them.
  const Constant* constant = AsConstant(input);
  if (constant && GetDataTypeSize(constant->shape.type) == 4) {
    const auto numbers = ReadNumbers(*constant);
    if (!numbers) return nullptr;
    qir::GraphBuilder builder = rewriter.Builder();
    return Add<qir::ReshapeLayer>(builder, result, WriteNumbers(builder.context, result, *numbers));
  }

  const Shape& from = input->shape;
  Dimensions picture =
      from.GetRank() == 2 ? Dimensions{from[0], 1, 1, from[1]} : NormalizeTo4D(from);
  const bool isDepthwise = rewriter.target >= compiler::TargetId::ZUNA_3_0 ||
                           GetDataTypeSize(from.type) == GetDataTypeSize(result.type);
  if (!isDepthwise && picture[3] > kMaxChannels) {
    const uint32_t channels = GetFewChannels(picture[3]);
    const uint64_t columns = uint64_t{picture[2]} * (picture[3] / channels);
    if (columns <= kMaxExtent) picture = {picture[0], picture[1], uint32_t(columns), channels};
    if (picture[3] > kMostChannels) {
      rewriter.Fail(
          fmt::format("it converts {} channels, more than {}", picture[3], kMostChannels));
      return nullptr;
    }
    // Else it would be made in parts. Their sum has 16 bits, and would have to be converted again.
    Dimensions part = picture;
    if (!picture.IsDynamic()) part[0] = std::min(picture[0], kMaxBatch);
    if (picture[3] > kMaxChannels && GetDataTypeSize(result.type) == 1 &&
        !FitsBuffers(rewriter, WithDims(result, part), WithDims(from, part))) {
      rewriter.Fail(
          fmt::format("it converts {} channels, which don't fit the buffers", picture[3]));
      return nullptr;
    }
  }

  qir::GraphBuilder builder = rewriter.Builder();
  input = Reshape(builder, input, picture);
  const Shape converted(result.type, picture, result.quant);
  Tensor* output;
  if (isDepthwise) {
    const Shape type = MakeWeightType(input, {1, 1, 1, picture[3]}, weight);
    output = Convolve<qir::DepthwiseConv2DLayer>(builder, converted, input,
                                                 Fill(builder.context, type, weight), weight);
  } else {
    output = CreateDummyConv2D(builder, converted, input, weight);
  }
  return Reshape(builder, output, result);
}

}  // namespace

Tensor* CreateDummyConv2D(qir::GraphBuilder& builder, const Shape& result, Tensor* input,
                          const DummyWeight& weight) {
  const uint32_t channels = input->shape.Back();
  const Shape type = MakeWeightType(input, {channels, 1, 1, channels}, weight);
  const Constant* one = Fill(builder.context, {type.type, {1}}, weight);
  const size_t size = GetDataTypeSize(type.type);
  auto data = builder.context.AllocateArray<char>(type.GetByteSize());
  std::memset(data.data(), 0, data.size());
  for (size_t i = 0; i < channels; ++i) {
    std::memcpy(&data[i * (channels + 1) * size], one->data, size);
  }
  return Convolve<qir::Conv2DLayer>(builder, result, input,
                                    builder.context.CreateConstant(type, data.data()), weight);
}

// The first generations need a weight with more digits to get floats right.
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

void RewriteRequantize(Rewriter& rewriter, const qir::RequantizeLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  if (GetDataTypeSize(layer.GetInput(0)->shape.type) != GetDataTypeSize(result.type)) {
    Convert(rewriter, layer.GetInput(0), result);
    return;
  }
  const auto requantize = [](qir::GraphBuilder& builder, const Shape& part, Tensor* input) {
    return Add<qir::RequantizeLayer>(builder, part, input);
  };
  const bool hasPictures = result.GetRank() == 4;
  if (hasPictures && SplitBatch(rewriter, layer.GetInput(0), result, requantize)) {
    return;
  }
  AddZeros(rewriter, layer);
}

void AddZeros(Rewriter& rewriter, const qir::Layer& layer) {
  Tensor* input = layer.GetInput(0);
  const Shape& from = input->shape;
  const Shape channels(from.type, {from.Back()}, from.quant);
  Constant* zeros = rewriter.context.CreateFilledConstant(
      channels, IsAsymmetric(from.type) ? from.GetZeroPoint() : 0);
  if (!zeros) return;
  rewriter.Builder().Create<qir::ChannelWiseAddLayer>(layer.GetOutput()->shape, {input, zeros});
}

}  // namespace quiren::zuna
