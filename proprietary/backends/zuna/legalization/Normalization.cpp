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

// The largest element that can be normalised in half precision, which ends at 65504. The difference
// between an element and the mean can be twice as large, and is squared: (2 * 127)^2 = 64516.
constexpr float kMaxElement = 127;
// Returns the largest factor by which elements can be multiplied before they are normalised.
// `epsilon`, which is added to their squares, is then multiplied by the square of the factor, and
// must stay in the range of half precision, too.
float GetMaxFactor(float epsilon) { return std::sqrt(0x1p15f / epsilon); }

// Adds layers that compute in Float16, or in another 16-bit float type.
class HalfBuilder {
 public:
  explicit HalfBuilder(Rewriter& rewriter, DataType half = DataType::Float16)
      : builder(rewriter.Builder()), type(half) {}

  template <typename T, typename... Parameters>
  Tensor* Add(const Dimensions& dims, llvm::ArrayRef<Tensor*> inputs, Parameters&&... parameters) {
    return zuna::Add<T>(builder, Shape(type, dims), inputs,
                        std::forward<Parameters>(parameters)...);
  }
  // Returns a constant with a single element.
  Tensor* MakeScalar(float value) { return WriteNumbers(builder.context, {type, {1}}, value); }
  Tensor* MakeInts(llvm::ArrayRef<int32_t> values) {
    return builder.context.CreateConstant({DataType::Int32, {uint32_t(values.size())}}, values);
  }

  // Divides `x` by the mean of its absolute values, if that is above 1, so that half precision can
  // hold the squares of its elements. Divides `epsilon`, which is added to the squares and can be
  // nullptr, by the square of that mean. `getMean` returns a mean for each row or channel that is
  // normalised.
  //
  // Does nothing if `operand`, from which `x` was computed, is quantised: ToHalfPrecisionUpTo has
  // scaled `x` then.
  template <typename F>
  void ScaleForSquares(const Shape& operand, Tensor*& x, Tensor*& epsilon, F getMean) {
    if (operand.IsQuantized()) return;
    Tensor* mean = getMean(Add<qir::AbsLayer>(x->shape, x));
    mean = Add<qir::ElementWiseMaxLayer>(mean->shape, {mean, MakeScalar(1)});
    Tensor* factor = Add<qir::RecipLayer>(mean->shape, mean);
    x = Add<qir::ElementWiseMulLayer>(x->shape, {x, factor});
    if (!epsilon) return;
    epsilon = Add<qir::ElementWiseMulLayer>(mean->shape,
                                            {Add<qir::SquareLayer>(mean->shape, factor), epsilon});
  }

  qir::GraphBuilder builder;
  const DataType type;
};

// The accelerator can pool the pixels of a channel, but not the channels of a pixel. To compute the
// sum or the maximum of each row of a tensor, this class turns each row into a channel, whose
// elements lie along the width.
class Columns : public HalfBuilder {
 public:
  Columns(Rewriter& rewriter, uint32_t rows, uint32_t length, DataType half = DataType::Float16)
      : HalfBuilder(rewriter, half), rows_(rows), length_(length) {}

  // Returns a feature map with a channel for each row of `tensor`, in half precision.
  Tensor* FromRows(Tensor* tensor) {
    tensor = ToHalfPrecision(builder, Reshape(builder, tensor, {1, 1, rows_, length_}), type);
    return Transpose(builder, tensor, {0, 1, 3, 2});
  }
  Tensor* ToRows(Tensor* tensor) { return Transpose(builder, tensor, {0, 1, 3, 2}); }

  // Returns one element for each row: the result of a pool T, or of the custom pooling `name`.
  template <typename T>
  Tensor* Pool(Tensor* tensor) {
    return Add<T>(onePerRow, tensor, NNSize{length_, 1}, kOne, NNPadding{});
  }
  Tensor* CustomPool(Tensor* tensor, const char* name) {
    return Add<qir::BackendCustomLayer>(onePerRow, tensor, std::string(name), std::string("vyk"),
                                        std::string("zuna"), std::vector<uint8_t>());
  }

 private:
  const uint32_t rows_, length_;

 public:
  const Dimensions dims{1, 1, length_, rows_}, onePerRow{1, 1, 1, rows_};
};

}  // namespace

// Replaces a softmax by layers that the accelerator has commands for. They compute
//   exp(beta * (x - max)) / sum(exp(beta * (x - max)))
// for each row. Subtracting the maximum doesn't change the result, but keeps the exponentials from
// overflowing.
void RewriteSoftMax(Rewriter& rewriter, const qir::SoftMaxLayer& layer) {
  const Shape &input = layer.GetInput(kInput)->shape, &result = layer.GetOutput()->shape;
  if (input.IsDynamic()) return;
  if (layer.axis + 1 != input.GetRank()) return rewriter.Fail("it isn't over the last axis");
  const bool isPrecise =
      rewriter.target >= compiler::TargetId::ZUNA_3_0 && rewriter.options.parsed.Given("use-dlf16");

  // The accelerator can only add up the pixels of a channel. So each row becomes a channel.
  const uint32_t length = input.Back(), rows = input.GetNumElements() / length;
  Columns columns(rewriter, rows, length, isPrecise ? DataType::DLFloat16 : DataType::Float16);
  const Dimensions& dims = columns.dims;
  Tensor* x = columns.FromRows(layer.GetInput(kInput));

  // Compute exp(beta * (x - max)).
  x = columns.Add<qir::ElementWiseSubLayer>(dims, {x, columns.Pool<qir::MaxPool2DLayer>(x)});
  if (layer.beta != 1) {
    x = columns.Add<qir::ElementWiseMulLayer>(dims, {x, columns.MakeScalar(layer.beta)});
  }
  x = columns.Add<qir::ExpLayer>(dims, x);

  // "Recip2DSum" is a pooling of this backend, which computes 1 / sum.
  Tensor* reciprocalSum = columns.CustomPool(x, "Recip2DSum");
  x = columns.Add<qir::ElementWiseMulLayer>(dims, {x, reciprocalSum});
  FromHalfPrecision(columns.builder, columns.ToRows(x), result);
}

// Replaces a layer normalisation by layers that the accelerator has commands for. They compute
//   (x - mean) / sqrt(variance + epsilon) * scale + offset
// for each row, in half precision.
void RewriteLayerNorm(Rewriter& rewriter, const qir::LayerNormLayer& layer) {
  const Shape &input = layer.GetInput(kInput)->shape, &result = layer.GetOutput()->shape;
  if (input.IsDynamic()) return;

  // A row holds all elements along the axes from beginNormAxis on.
  const uint32_t outerAxes = layer.beginNormAxis + (layer.beginNormAxis < 0 ? input.GetRank() : 0);
  uint32_t rows = 1;
  for (uint32_t extent : input.extents().take_front(outerAxes)) rows *= extent;
  Columns columns(rewriter, rows, input.GetNumElements() / rows);
  const Dimensions& dims = columns.dims;
  Tensor* x = Reshape(columns.builder, layer.GetInput(kInput),
                      {1, 1, dims[Dimensions::C], dims[Dimensions::W]});

  // Convert the rows to half precision. Quantised ones are multiplied by `factor` on the way, so
  // epsilon must be multiplied by its square.
  const float layerEpsilon = GetEpsilon(layer);
  float factor;
  std::tie(x, factor) = ToHalfPrecisionUpTo(rewriter, x, kMaxElement, GetMaxFactor(layerEpsilon));
  if (!x) return;
  x = columns.FromRows(x);

  const auto getMean = [&](Tensor* tensor) { return columns.Pool<qir::AvgPool2DLayer>(tensor); };
  x = columns.Add<qir::ElementWiseSubLayer>(dims, {x, getMean(x)});
  Tensor* epsilon =
      layerEpsilon == 0 ? nullptr : columns.MakeScalar(factor * factor * layerEpsilon);
  // Keep the squares of x in the range of half precision.
  columns.ScaleForSquares(input, x, epsilon, getMean);
  Tensor* squares = columns.Add<qir::SquareLayer>(dims, x);
  if (epsilon) squares = columns.Add<qir::ElementWiseAddLayer>(dims, {squares, epsilon});
  // "RecipSqrtOf2DMean" is a pooling of this backend, which computes 1 / sqrt(mean).
  Tensor* reciprocalDeviation = columns.CustomPool(squares, "RecipSqrtOf2DMean");
  x = columns.ToRows(columns.Add<qir::ElementWiseMulLayer>(dims, {x, reciprocalDeviation}));

  // Scale and offset should have -beginParamsAxis axes. If they have fewer, append axes with a
  // single element.
  x = Reshape(columns.builder, x, result);
  const auto getParameter = [&](uint32_t i) {
    Tensor* parameter = ToHalfPrecision(columns.builder, layer.GetInput(i));
    Dimensions parameterDims = parameter->shape;
    while (int32_t(parameterDims.size()) < -layer.beginParamsAxis) parameterDims.push_back(1);
    return Reshape(columns.builder, parameter, parameterDims);
  };
  x = columns.Add<qir::ElementWiseMulLayer>(result, {x, getParameter(kScale)});
  x = columns.Add<qir::ElementWiseAddLayer>(result, {x, getParameter(kOffset)});
  FromHalfPrecision(columns.builder, x, result);
}

// Replaces an instance normalisation by layers that the accelerator has commands for. They compute
//   (x - mean) / sqrt(variance + epsilon) * scale + offset
// for each channel of each image, in half precision.
void RewriteInstanceNorm(Rewriter& rewriter, const qir::InstanceNormLayer& layer) {
  const Shape &input = layer.GetInput(kInput)->shape, &result = layer.GetOutput()->shape;
  if (input.IsDynamic()) return;
  HalfBuilder half(rewriter);
  const Dimensions dims = NormalizeTo4D(input);
  const Dimensions onePerChannel{dims[Dimensions::N], 1, 1, dims[Dimensions::C]};
  Tensor* axes = half.MakeInts({Dimensions::H, Dimensions::W});
  const auto getMean = [&](Tensor* tensor) {
    return half.Add<qir::MeanLayer>(onePerChannel, {tensor, axes}, /*keepDims=*/true);
  };
  const auto getParameter = [&](uint32_t i) {
    return ToHalfPrecision(half.builder, layer.GetInput(i));
  };

  // Convert the image to half precision. Quantised images are multiplied by `factor` on the way, so
  // epsilon must be multiplied by its square.
  auto [x, factor] =
      ToHalfPrecisionUpTo(rewriter, Reshape(half.builder, layer.GetInput(kInput), dims),
                          kMaxElement, GetMaxFactor(layer.epsilon));
  if (!x) return;

  x = half.Add<qir::ElementWiseSubLayer>(dims, {x, getMean(x)});
  Tensor* epsilon = half.MakeScalar(factor * factor * layer.epsilon);
  // Keep the squares of x in the range of half precision.
  half.ScaleForSquares(input, x, epsilon, getMean);

  // Multiply by scale / sqrt(variance + epsilon), and add the offset.
  Tensor* variance = getMean(half.Add<qir::SquareLayer>(dims, x));
  variance = half.Add<qir::ElementWiseAddLayer>(onePerChannel, {variance, epsilon});
  Tensor* scale = half.Add<qir::RSqrtLayer>(onePerChannel, variance);
  scale = half.Add<qir::ElementWiseMulLayer>(onePerChannel, {scale, getParameter(kScale)});
  x = half.Add<qir::ElementWiseMulLayer>(dims, {x, scale});
  x = half.Add<qir::ElementWiseAddLayer>(dims, {x, getParameter(kOffset)});
  FromHalfPrecision(half.builder, x, result);
}

}  // namespace quiren::zuna
