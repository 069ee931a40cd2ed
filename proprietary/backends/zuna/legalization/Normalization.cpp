#include "proprietary/backends/zuna/legalization/Normalization.h"

#include <cmath>

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/legalization/HalfPrecision.h"
#include "qir/LayerQueries.h"
#include "qir/Numbers.h"

namespace quiren::zuna {

using qir::DataType;
using qir::Dimensions;
using qir::Shape;
using qir::Tensor;

namespace {

// Operands of layer and instance normalisations.
enum Operand : uint32_t { kInput, kScale, kOffset };

// Integers are scaled so that no element exceeds this number, since half precision ends at 65504.
// The difference between an element and the mean can be twice as large, and is squared:
// (2 * 127)^2 = 64516.
constexpr float kMaxElement = 127;

// Adds layers that compute with images in Float16, or in another 16-bit float type. In each image,
// a channel holds the elements that are normalised together.
class HalfBuilder {
 public:
  HalfBuilder(Rewriter& rewriter, const Dimensions& imageDims,
              DataType halfType = DataType::Float16)
      : graphBuilder(rewriter.Builder()),
        type(halfType),
        dims(imageDims),
        onePerChannel{imageDims[Dimensions::N], 1, 1, imageDims[Dimensions::C]} {}
  virtual ~HalfBuilder() = default;

  // Returns the elements of `input` as images. Their extents are the member `dims`. In each image,
  // a channel holds the elements that are normalised together.
  virtual Tensor* ToChannels(Tensor* input) = 0;
  // Returns the mean of each channel, for each image.
  virtual Tensor* GetMean(Tensor* images) = 0;

  // Adds a layer of the kind T, and returns its result, which has the extents `result`.
  template <typename T, typename... Parameters>
  Tensor* Add(const Dimensions& result, llvm::ArrayRef<Tensor*> inputs,
              Parameters&&... parameters) {
    return zuna::Add<T>(graphBuilder, Shape(type, result), inputs,
                        std::forward<Parameters>(parameters)...);
  }
  // Add layers that compute x + y, x - y and x * y. If `y` has fewer elements than `x`, such as one
  // for each channel, they are repeated.
  Tensor* Add(Tensor* x, Tensor* y) { return Add<qir::ElementWiseAddLayer>(x->shape, {x, y}); }
  Tensor* Subtract(Tensor* x, Tensor* y) { return Add<qir::ElementWiseSubLayer>(x->shape, {x, y}); }
  Tensor* Multiply(Tensor* x, Tensor* y) { return Add<qir::ElementWiseMulLayer>(x->shape, {x, y}); }

  // Returns a constant with a single element.
  Tensor* MakeScalar(float value) { return WriteNumbers(graphBuilder.context, {type, {1}}, value); }

  // Returns x - mean and epsilon, scaled so that half precision can normally hold the squares of
  // x - mean. That doesn't change (x - mean) / sqrt(variance + epsilon). The returned epsilon is
  // nullptr if `epsilon` is std::nullopt. Both results are nullptr if the accelerator can't convert
  // `x`.
  std::pair<Tensor*, Tensor*> SubtractMeanWithoutOverflow(Rewriter& rewriter, Tensor* x,
                                                          std::optional<float> epsilon) {
    // Integers are scaled while they are converted. For other types, `factor` is 1.
    const bool isInteger = x->shape.IsQuantized();
    constexpr float kMaxEpsilon = 0x1p15f;  // half precision must hold the scaled epsilon, too
    const float maxFactor = epsilon ? std::sqrt(kMaxEpsilon / *epsilon) : HUGE_VALF;
    const auto [converted, factor] = ToHalfPrecisionUpTo(rewriter, x, kMaxElement, maxFactor);
    if (!converted) return {nullptr, nullptr};

    Tensor* channels = ToChannels(converted);
    Tensor* difference = Add<qir::ElementWiseSubLayer>(dims, {channels, GetMean(channels)});
    // ToHalfPrecisionUpTo has multiplied `x` by `factor`. That makes the variance factor^2 times as
    // large, so multiply epsilon by factor^2, too.
    Tensor* scaledEpsilon = epsilon ? MakeScalar(factor * factor * *epsilon) : nullptr;
    if (isInteger) return {difference, scaledEpsilon};
    // For floats, `factor` is 1, so `difference` can still be too large to be squared in half
    // precision. Divide each of its channels by the mean of the channel's absolute values, if this
    // mean is above 1.
    return DivideByMeanSize(difference, scaledEpsilon);
  }

  // Converts a tensor from half precision to the type and the extents of the layer's result.
  void ConvertToResult(Tensor* tensor, const qir::Layer& layer) {
    FromHalfPrecision(graphBuilder, tensor, layer.GetOutput()->shape);
  }

  qir::GraphBuilder graphBuilder;
  const DataType type;
  // The extents (batch, height, width, channels) of the images, and of a result with a single
  // element for each channel.
  const Dimensions dims, onePerChannel;

 private:
  // Divides each channel of `x` by the mean of its absolute values, and `epsilon` by the square of
  // this mean. Means below 1 count as 1. `epsilon` can be nullptr.
  std::pair<Tensor*, Tensor*> DivideByMeanSize(Tensor* x, Tensor* epsilon) {
    Tensor* meanSize = GetMean(Add<qir::AbsLayer>(dims, x));
    Tensor* divisor = Add<qir::ElementWiseMaxLayer>(onePerChannel, {meanSize, MakeScalar(1)});
    Tensor* factor = Add<qir::RecipLayer>(onePerChannel, divisor);
    x = Multiply(x, factor);
    if (!epsilon) return {x, nullptr};
    Tensor* squaredFactor = Add<qir::SquareLayer>(onePerChannel, factor);
    return {x, Multiply(squaredFactor, epsilon)};
  }
};

// Adds the layers of an instance normalisation, which normalises each channel of an image by
// itself. ToChannels must return a tensor in which each channel has the elements that are
// normalised together. The input is such a tensor already, so ToChannels returns it unchanged.
class ImageBuilder : public HalfBuilder {
 public:
  ImageBuilder(Rewriter& rewriter, const Dimensions& dims)
      : HalfBuilder(rewriter, dims),
        axes_(graphBuilder.context.CreateConstant<int32_t>({DataType::Int32, {2}},
                                                           {Dimensions::H, Dimensions::W})) {}

  Tensor* ToChannels(Tensor* input) override { return input; }
  Tensor* GetMean(Tensor* images) override {
    return Add<qir::MeanLayer>(onePerChannel, {images, axes_}, /*keepDims=*/true);
  }

 private:
  Tensor* axes_;
};

// The accelerator can pool the pixels of a channel, but not the channels of a pixel. To compute the
// sum or the maximum of each row of a tensor, this class turns each row into a channel, whose
// elements lie along the width.
class RowBuilder : public HalfBuilder {
 public:
  RowBuilder(Rewriter& rewriter, uint32_t rows, uint32_t length,
             DataType halfType = DataType::Float16)
      : HalfBuilder(rewriter, {1, 1, length, rows}, halfType), rows_(rows), length_(length) {}

  // Returns the elements of `input` in rows of `length` elements.
  Tensor* CutIntoRows(Tensor* input) {
    return Reshape(graphBuilder, input, {1, 1, rows_, length_});
  }
  // Returns an image of the element type `type`, with a channel for each row of `input`.
  Tensor* ToChannels(Tensor* input) override {
    return SwapRowsAndChannels(ToHalfPrecision(graphBuilder, CutIntoRows(input), type));
  }
  // Returns a tensor with a row for each channel of the image.
  Tensor* TurnChannelsIntoRows(Tensor* image) { return SwapRowsAndChannels(image); }

  // The public functions below return one number for each channel of `tensor`, such as its largest
  // element. `tensor` must have the extents that ToChannels returns: a channel for each row of the
  // original tensor.

  Tensor* GetMaximum(Tensor* tensor) { return Pool<qir::MaxPool2DLayer>(tensor); }
  Tensor* GetMean(Tensor* tensor) override { return Pool<qir::AvgPool2DLayer>(tensor); }
  // For each channel, returns 1 / sum of its elements.
  Tensor* GetReciprocalSum(Tensor* tensor) { return CustomPool(tensor, "Recip2DSum"); }
  // For each channel, returns 1 / sqrt(mean of its elements).
  Tensor* GetReciprocalRootOfMean(Tensor* tensor) {
    return CustomPool(tensor, "RecipSqrtOf2DMean");
  }

 private:
  Tensor* SwapRowsAndChannels(Tensor* tensor) {
    return Transpose(graphBuilder, tensor, {0, 1, 3, 2});
  }
  template <typename T>
  Tensor* Pool(Tensor* tensor) {
    return Add<T>(onePerChannel, tensor, NNSize{length_, 1}, kOne, NNPadding{});
  }
  // Adds the accelerator's own pooling `name`, as a custom layer.
  Tensor* CustomPool(Tensor* tensor, const char* name) {
    return Add<qir::BackendCustomLayer>(onePerChannel, tensor, std::string(name),
                                        std::string("vyk"), std::string("zuna"),
                                        std::vector<uint8_t>());
  }

  const uint32_t rows_, length_;
};

// Returns the 16-bit float type in which a softmax is computed: Float16 or DLFloat16.
DataType Choose16BitFloat(const Rewriter& rewriter) {
  const bool canUseDLFloat = rewriter.target >= compiler::TargetId::ZUNA_3_0;
  return canUseDLFloat && rewriter.options.parsed.Given("use-dlf16") ? DataType::DLFloat16
                                                                     : DataType::Float16;
}

}  // namespace

// Replaces a softmax by simpler layers. They compute
//   exp(beta * (x - max)) / sum(exp(beta * (x - max)))
// for each row, in 16-bit floats. Subtracting the maximum keeps the exponentials from overflowing.
void RewriteSoftMax(Rewriter& rewriter, const qir::SoftMaxLayer& layer) {
  const Shape& input = layer.GetInput(kInput)->shape;
  if (input.IsDynamic()) return;
  if (layer.axis + 1 != input.GetRank()) return rewriter.Fail("it isn't over the last axis");

  // The maximum and the sum are computed by pools, which only combine the pixels of a channel. So
  // the builder turns each row into a channel.
  const uint32_t length = input.Back(), rows = input.GetNumElements() / length;
  RowBuilder builder(rewriter, rows, length, Choose16BitFloat(rewriter));
  Tensor* x = builder.ToChannels(layer.GetInput(kInput));

  // With a negative `beta`, the smallest element has the largest exponential. So the sign is
  // applied before the maximum is subtracted.
  if (layer.beta < 0) x = builder.Multiply(x, builder.MakeScalar(-1));
  x = builder.Subtract(x, builder.GetMaximum(x));
  // A larger factor would become infinite in half precision, and 0 * infinity isn't a number.
  constexpr float kMaxFactor = 65504;
  const float factor = std::min(std::abs(layer.beta), kMaxFactor);
  if (factor != 1) x = builder.Multiply(x, builder.MakeScalar(factor));
  Tensor* exponentials = builder.Add<qir::ExpLayer>(x->shape, x);
  Tensor* softMax = builder.Multiply(exponentials, builder.GetReciprocalSum(exponentials));
  builder.ConvertToResult(builder.TurnChannelsIntoRows(softMax), layer);
}

// Returns how many rows the layer normalises. A row holds all elements along the axes from
// `beginNormAxis` on. If that is negative, it counts from the last axis.
static uint32_t CountRows(const qir::LayerNormLayer& layer) {
  const Shape& input = layer.GetInput(kInput)->shape;
  const uint32_t outerAxes = layer.beginNormAxis + (layer.beginNormAxis < 0 ? input.GetRank() : 0);
  uint32_t rows = 1;
  for (uint32_t extent : input.extents().take_front(outerAxes)) rows *= extent;
  return rows;
}

// Returns the scale or the offset of the layer in half precision, depending on `operand`. Appends
// axes with a single element, so that the last axis belongs to the last axis of the layer's input.
// For example, if there is a scale for each row of an NHWC image, `beginParamsAxis` is -3, the axis
// H. The extents of the scale are then changed from {H} to {H, 1, 1}.
static Tensor* GetParameter(qir::GraphBuilder& graphBuilder, const qir::LayerNormLayer& layer,
                            uint32_t operand) {
  Tensor* parameter = ToHalfPrecision(graphBuilder, layer.GetInput(operand));
  Dimensions dims = parameter->shape;
  while (int32_t(dims.size()) < -layer.beginParamsAxis) dims.push_back(1);
  return Reshape(graphBuilder, parameter, dims);
}

// Returns the number that the layer adds to the variance, or std::nullopt if that is 0.
static std::optional<float> FindEpsilon(const qir::LayerNormLayer& layer) {
  const float epsilon = GetEpsilon(layer);
  return epsilon == 0 ? std::nullopt : std::optional(epsilon);
}

// Returns 1 / sqrt(variance + epsilon) for each row. `difference` is x - mean, and `epsilon` can be
// nullptr.
static Tensor* GetReciprocalDeviation(RowBuilder& builder, Tensor* difference, Tensor* epsilon) {
  // The variance is the mean of the squares, so epsilon can be added to each square.
  Tensor* squares = builder.Add<qir::SquareLayer>(builder.dims, difference);
  if (epsilon) squares = builder.Add(squares, epsilon);
  return builder.GetReciprocalRootOfMean(squares);
}

// Returns (x - mean) / sqrt(variance + epsilon) for each row of `x`, in half precision. Returns
// nullptr if the accelerator can't convert `x` to half precision.
static Tensor* NormalizeRows(Rewriter& rewriter, RowBuilder& builder, Tensor* x,
                             std::optional<float> epsilon) {
  Tensor* rows = builder.CutIntoRows(x);
  // This turns each row into a channel, since the accelerator can only compute the mean of a
  // channel. It also scales x - mean by a factor f, and epsilon by f^2, since (x - mean)^2
  // could overflow half precision.
  const auto [scaledDifference, scaledEpsilon] =
      builder.SubtractMeanWithoutOverflow(rewriter, rows, epsilon);
  if (!scaledDifference) return nullptr;

  // Divide f * (x - mean) by f * sqrt(variance + epsilon). The factor f cancels out.
  Tensor* reciprocalDeviation = GetReciprocalDeviation(builder, scaledDifference, scaledEpsilon);
  Tensor* normalizedChannels = builder.Multiply(scaledDifference, reciprocalDeviation);
  return builder.TurnChannelsIntoRows(normalizedChannels);
}

// Replaces a layer normalisation by simpler layers. They compute
//   (x - mean) / sqrt(variance + epsilon) * scale + offset
// in half precision, for each row of elements that are normalised together.
void RewriteLayerNorm(Rewriter& rewriter, const qir::LayerNormLayer& layer) {
  const Shape& input = layer.GetInput(kInput)->shape;
  if (input.IsDynamic()) return;

  const uint32_t rows = CountRows(layer), length = input.GetNumElements() / rows;
  RowBuilder builder(rewriter, rows, length);
  Tensor* normalized = NormalizeRows(rewriter, builder, layer.GetInput(kInput), FindEpsilon(layer));
  if (!normalized) return;  // the accelerator can't convert the input to half precision

  Tensor* result = Reshape(builder.graphBuilder, normalized, layer.GetOutput()->shape);
  result = builder.Multiply(result, GetParameter(builder.graphBuilder, layer, kScale));
  result = builder.Add(result, GetParameter(builder.graphBuilder, layer, kOffset));
  builder.ConvertToResult(result, layer);
}

// Returns scale / sqrt(variance + epsilon) for each channel of `x`, whose mean is 0.
static Tensor* DivideScaleByDeviation(HalfBuilder& builder, Tensor* scale, Tensor* x,
                                      Tensor* epsilon) {
  Tensor* variance = builder.GetMean(builder.Add<qir::SquareLayer>(builder.dims, x));
  variance = builder.Add(variance, epsilon);
  Tensor* reciprocalDeviation = builder.Add<qir::RSqrtLayer>(builder.onePerChannel, variance);
  return builder.Multiply(reciprocalDeviation, ToHalfPrecision(builder.graphBuilder, scale));
}

// Replaces an instance normalisation by simpler layers. They compute
//   (x - mean) / sqrt(variance + epsilon) * scale + offset
// for each channel of each image, in half precision.
void RewriteInstanceNorm(Rewriter& rewriter, const qir::InstanceNormLayer& layer) {
  const Shape& input = layer.GetInput(kInput)->shape;
  if (input.IsDynamic()) return;

  ImageBuilder builder(rewriter, NormalizeTo4D(input));
  Tensor* x = Reshape(builder.graphBuilder, layer.GetInput(kInput), builder.dims);
  // The squares of x - mean could overflow half precision. So `difference` is f * (x - mean), and
  // `epsilon` is f^2 * layer.epsilon. The factor f cancels out when `difference` is divided by
  // f * sqrt(variance + layer.epsilon).
  const auto [difference, epsilon] =
      builder.SubtractMeanWithoutOverflow(rewriter, x, layer.epsilon);
  if (!difference) return;  // the accelerator can't convert x to half precision

  // Multiply by scale / sqrt(variance + epsilon), which is a single number for each channel.
  Tensor* factor = DivideScaleByDeviation(builder, layer.GetInput(kScale), difference, epsilon);
  Tensor* result = builder.Multiply(difference, factor);
  result = builder.Add(result, ToHalfPrecision(builder.graphBuilder, layer.GetInput(kOffset)));
  builder.ConvertToResult(result, layer);
}

}  // namespace quiren::zuna
