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

// Squares end at 65504, and differences can be twice as large as numbers.
constexpr float kLargestRoot = 127;
// What is added to the squares has to stay a half, too.
float GetMostFactor(float epsilon) { return std::sqrt(0x1p15f / epsilon); }

// Makes layers in Float16, or in another type of 16 bits.
class HalfBuilder {
 public:
  explicit HalfBuilder(Rewriter& rewriter, DataType half = DataType::Float16)
      : builder(rewriter.Builder()), type(half) {}

  template <typename T, typename... Parameters>
  Tensor* Add(const Dimensions& dims, llvm::ArrayRef<Tensor*> inputs, Parameters&&... parameters) {
    return zuna::Add<T>(builder, Shape(type, dims), inputs,
                        std::forward<Parameters>(parameters)...);
  }
  Tensor* Fill(float value) { return WriteNumbers(builder.context, {type, {1}}, value); }
  Tensor* MakeInts(llvm::ArrayRef<int32_t> values) {
    return builder.context.CreateConstant({DataType::Int32, {uint32_t(values.size())}}, values);
  }

  // Brings numbers down to where halves hold their squares, and along with them what is added to
  // these, if anything. Those of a quantised operand have been brought there. `getMean` answers one
  // number for each that is normalised.
  template <typename F>
  void BringDown(const Shape& operand, Tensor*& x, Tensor*& epsilon, F getMean) {
    if (operand.IsQuantized()) return;
    Tensor* size = getMean(Add<qir::AbsLayer>(x->shape, x));
    size = Add<qir::ElementWiseMaxLayer>(size->shape, {size, Fill(1)});
    Tensor* factor = Add<qir::RecipLayer>(size->shape, size);
    x = Add<qir::ElementWiseMulLayer>(x->shape, {x, factor});
    if (!epsilon) return;
    epsilon = Add<qir::ElementWiseMulLayer>(size->shape,
                                            {Add<qir::SquareLayer>(size->shape, factor), epsilon});
  }

  qir::GraphBuilder builder;
  const DataType type;
};

// The rows of a tensor as columns of a picture: the accelerator pools pixels, not channels.
class Columns : public HalfBuilder {
 public:
  Columns(Rewriter& rewriter, uint32_t rows, uint32_t length, DataType half = DataType::Float16)
      : HalfBuilder(rewriter, half), rows_(rows), length_(length) {}

  Tensor* FromRows(Tensor* tensor) {
    tensor = ToHalf(builder, Reshape(builder, tensor, {1, 1, rows_, length_}), type);
    return Transpose(builder, tensor, {0, 1, 3, 2});
  }
  Tensor* ToRows(Tensor* tensor) { return Transpose(builder, tensor, {0, 1, 3, 2}); }

  // One number for each row.
  template <typename T>
  Tensor* Pool(Tensor* tensor) {
    return Add<T>(one, tensor, NNSize{length_, 1}, kOne, NNPadding{});
  }
  Tensor* CustomPool(Tensor* tensor, const char* name) {
    return Add<qir::BackendCustomLayer>(one, tensor, std::string(name), std::string("vyk"),
                                        std::string("zuna"), std::vector<uint8_t>());
  }

 private:
  const uint32_t rows_, length_;

 public:
  const Dimensions picture{1, 1, length_, rows_}, one{1, 1, 1, rows_};
};

}  // namespace

void RewriteSoftMax(Rewriter& rewriter, const qir::SoftMaxLayer& layer) {
  const Shape &input = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  if (input.IsDynamic()) return;
  if (layer.axis + 1 != input.GetRank()) return rewriter.Fail("it isn't over the last axis");
  const bool isPrecise =
      rewriter.target >= compiler::TargetId::ZUNA_3_0 && rewriter.options.parsed.Given("use-dlf16");
  Columns columns(rewriter, input.GetNumElements() / input.Back(), input.Back(),
                  isPrecise ? DataType::DLFloat16 : DataType::Float16);
  const Dimensions& picture = columns.picture;
  Tensor* x = columns.FromRows(layer.GetInput(0));
  x = columns.Add<qir::ElementWiseSubLayer>(picture, {x, columns.Pool<qir::MaxPool2DLayer>(x)});
  if (layer.beta != 1) {
    x = columns.Add<qir::ElementWiseMulLayer>(picture, {x, columns.Fill(layer.beta)});
  }
  x = columns.Add<qir::ExpLayer>(picture, x);
  x = columns.Add<qir::ElementWiseMulLayer>(picture, {x, columns.CustomPool(x, "Recip2DSum")});
  FromHalf(columns.builder, columns.ToRows(x), result);
}

void RewriteLayerNorm(Rewriter& rewriter, const qir::LayerNormLayer& layer) {
  const Shape &input = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  if (input.IsDynamic()) return;
  // The axes that aren't normalised are the outer ones.
  const uint32_t outer = layer.beginNormAxis + (layer.beginNormAxis < 0 ? input.GetRank() : 0);
  uint32_t rows = 1;
  for (uint32_t extent : input.extents().take_front(outer)) rows *= extent;
  Columns columns(rewriter, rows, input.GetNumElements() / rows);
  const Dimensions& picture = columns.picture;
  Tensor* x = Reshape(columns.builder, layer.GetInput(0), {1, 1, picture[3], picture[2]});
  const float added = GetEpsilon(layer);
  float unit;
  std::tie(x, unit) = ToHalfOfSize(rewriter, x, kLargestRoot, GetMostFactor(added));
  if (!x) return;
  x = columns.FromRows(x);
  const auto getMean = [&](Tensor* tensor) { return columns.Pool<qir::AvgPool2DLayer>(tensor); };
  x = columns.Add<qir::ElementWiseSubLayer>(picture, {x, getMean(x)});
  Tensor* epsilon = added == 0 ? nullptr : columns.Fill(unit * unit * added);
  columns.BringDown(input, x, epsilon, getMean);
  Tensor* squares = columns.Add<qir::SquareLayer>(picture, x);
  if (epsilon) squares = columns.Add<qir::ElementWiseAddLayer>(picture, {squares, epsilon});
  Tensor* factor = columns.CustomPool(squares, "RecipSqrtOf2DMean");
  x = columns.ToRows(columns.Add<qir::ElementWiseMulLayer>(picture, {x, factor}));

  // Scale and offset begin at an axis of their own.
  x = Reshape(columns.builder, x, result);
  const auto getParameter = [&](uint32_t i) {
    Tensor* parameter = ToHalf(columns.builder, layer.GetInput(i));
    Dimensions dims = parameter->shape;
    while (int32_t(dims.size()) < -layer.beginParamsAxis) dims.push_back(1);
    return Reshape(columns.builder, parameter, dims);
  };
  x = columns.Add<qir::ElementWiseMulLayer>(result, {x, getParameter(1)});
  x = columns.Add<qir::ElementWiseAddLayer>(result, {x, getParameter(2)});
  FromHalf(columns.builder, x, result);
}

void RewriteInstanceNorm(Rewriter& rewriter, const qir::InstanceNormLayer& layer) {
  const Shape &input = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  if (input.IsDynamic()) return;
  HalfBuilder half(rewriter);
  const Dimensions picture = NormalizeTo4D(input), one{picture[0], 1, 1, picture[3]};
  Tensor* axes = half.MakeInts({1, 2});
  const auto getMean = [&](Tensor* tensor) {
    return half.Add<qir::MeanLayer>(one, {tensor, axes}, true);
  };
  const auto getParameter = [&](uint32_t i) { return ToHalf(half.builder, layer.GetInput(i)); };
  auto [x, unit] = ToHalfOfSize(rewriter, Reshape(half.builder, layer.GetInput(0), picture),
                                kLargestRoot, GetMostFactor(layer.epsilon));
  if (!x) return;
  x = half.Add<qir::ElementWiseSubLayer>(picture, {x, getMean(x)});
  Tensor* epsilon = half.Fill(unit * unit * layer.epsilon);
  half.BringDown(input, x, epsilon, getMean);
  Tensor* variance = getMean(half.Add<qir::SquareLayer>(picture, x));
  variance = half.Add<qir::ElementWiseAddLayer>(one, {variance, epsilon});
  Tensor* scale = half.Add<qir::RSqrtLayer>(one, variance);
  scale = half.Add<qir::ElementWiseMulLayer>(one, {scale, getParameter(1)});
  x = half.Add<qir::ElementWiseMulLayer>(picture, {x, scale});
  x = half.Add<qir::ElementWiseAddLayer>(picture, {x, getParameter(2)});
  FromHalf(half.builder, x, result);
}

}  // namespace quiren::zuna
