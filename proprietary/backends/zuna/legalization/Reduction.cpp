#include "proprietary/backends/zuna/legalization/Reduction.h"

#include <llvm/ADT/Sequence.h>

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/OutputStage.h"
#include "proprietary/backends/zuna/legalization/HalfPrecision.h"
#include "qir/LayerQueries.h"
#include "qir/Numbers.h"

namespace quiren::zuna {

using qir::Dimensions;
using qir::Shape;
using qir::Tensor;

namespace {

// Sums of halves lose digits over larger pictures: these are averaged in steps.
constexpr uint32_t kMaxExtent = 64;

uint32_t GetLargestDivisor(uint32_t extent) {
  uint32_t divisor = 8;
  while (extent % divisor != 0) --divisor;
  return divisor;
}

// In steps that average as many pixels each time.
bool CanShrink(uint32_t extent) {
  while (extent > kMaxExtent) {
    const uint32_t divisor = GetLargestDivisor(extent);
    if (divisor == 1) return false;
    extent /= divisor;
  }
  return true;
}

// The same over four dimensions, which all stay.
void MeanIn4D(Rewriter& rewriter, const qir::MeanLayer& layer, const qir::Constant& axes) {
  Tensor* input = layer.GetInput(0);
  const Shape& result = layer.GetOutput()->shape;
  const Dimensions picture = NormalizeTo4D(input->shape);
  qir::Constant* axes4D = MakeAxesConstant4D(rewriter.context, axes, input->shape.GetRank());
  Shape mean(result.type, picture, result.quant);
  for (int32_t axis : axes4D->GetValues<int32_t>()) mean[axis] = 1;

  qir::GraphBuilder builder = rewriter.Builder();
  input = Reshape(builder, input, picture);
  input = Add<qir::MeanLayer>(builder, mean, {input, axes4D}, true);
  Reshape(builder, input, result);
}

// Channels change places with pixels.
void MeanOfChannels(Rewriter& rewriter, const qir::MeanLayer& layer) {
  Tensor* picture = layer.GetInput(0);
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t count = picture->shape[0], channels = picture->shape[3];
  const uint32_t pixels = picture->shape[1] * picture->shape[2];
  qir::Constant* axes =
      rewriter.context.CreateConstant<int32_t>({qir::DataType::Int32, {2}}, {1, 2});
  qir::GraphBuilder builder = rewriter.Builder();
  picture = Reshape(builder, picture, {count, 1, pixels, channels});
  picture = Transpose(builder, picture, {0, 1, 3, 2});
  picture =
      Add<qir::MeanLayer>(builder, WithDims(result, {count, 1, 1, pixels}), {picture, axes}, true);
  Reshape(builder, picture, result);
}

// Whether Mean has pools for these axes: those of a picture, or its channels.
enum class Averaged { kPixels, kChannels, kOther };
Averaged GetAveraged(const Rewriter& rewriter, const qir::ReduceBase& layer) {
  const int32_t rank = layer.GetInput(0)->shape.GetRank();
  uint32_t axes = 0;
  for (int32_t axis : qir::GetConstantValues<int32_t>(layer.GetInput(1))) {
    const int32_t fromEnd = axis < 0 ? -axis : rank - axis;
    if (fromEnd <= 4) axes |= 1 << (4 - fromEnd);
  }
  if (axes == 0b0110) return Averaged::kPixels;
  const bool canExchange = rewriter.target >= compiler::TargetId::ZUNA_2_0;
  return axes == 0b1000 && canExchange ? Averaged::kChannels : Averaged::kOther;
}

// Axis by axis: each lies along the rows of a picture for the time being. What the type of the
// result cuts off counts until the last one. Nothing when the axes aren't known.
template <typename T>
Tensor* ReduceAxisByAxis(Rewriter& rewriter, const qir::ReduceBase& layer) {
  Tensor* tensor = layer.GetInput(0);
  const Shape input = tensor->shape, &result = layer.GetOutput()->shape;
  const auto axes = qir::GetConstantValues<int32_t>(layer.GetInput(1));
  if (axes.empty() || input.IsDynamic()) return nullptr;
  const int32_t rank = input.GetRank();
  const auto isReduced = [&](int32_t axis) {
    return llvm::is_contained(axes, axis) || llvm::is_contained(axes, axis - rank);
  };
  size_t left = llvm::count_if(llvm::seq(0, rank), isReduced);
  uint32_t outer = 1, inner = input.GetNumElements();
  qir::GraphBuilder builder = rewriter.Builder();
  for (int32_t i = 0; i < rank; ++i) {
    const uint32_t extent = input[i];
    inner /= extent;
    if (!isReduced(i)) {
      outer *= extent;
      continue;
    }
    tensor = Reshape(builder, tensor, {outer, 1, extent, inner});
    tensor = Add<T>(builder, WithDims(--left == 0 ? result : input, {outer, 1, 1, inner}), tensor,
                    NNSize{extent, 1}, NNSize{extent, 1}, NNPadding{});
  }
  return Reshape(builder, tensor, result);
}

// 16-bit numbers have more digits than halves. A convolution with weights of 1 adds them up
// exactly, and rounds once. False for other types, for windows that are too large, and for results
// that are too fine.
bool AddUpByWeights(Rewriter& rewriter, const qir::SumLayer& layer) {
  constexpr auto kWide = qir::DataType::Int16Symmetric;
  constexpr uint32_t kMostChannels = 4095, kMostPixels = 8, kMostAlone = 64;
  Tensor* tensor = layer.GetInput(0);
  const Shape &input = tensor->shape, &result = layer.GetOutput()->shape;
  const qir::Constant* axes = AsConstant(layer.GetInput(1));
  if (input.type != kWide || result.type != kWide || input.GetRank() > 4 || !axes ||
      axes->shape.GetNumElements() == 0) {
    return false;
  }
  const Dimensions picture = NormalizeTo4D(input);
  Dimensions sums = picture, window{1, 1, 1, 1};
  for (int32_t axis :
       MakeAxesConstant4D(rewriter.context, *axes, input.GetRank())->GetValues<int32_t>()) {
    std::swap(sums[axis], window[axis]);
  }
  // The weights of a single sum take the room of 512, on ZUNA 3.0 that of 64.
  if (HasSingleElement(sums) && window.GetNumElements() > kMostAlone) return false;
  if (window[0] != 1 || std::max(window[1], window[2]) > kMostPixels || window[3] > kMostChannels ||
      !CheckIntRequant(rewriter.target, input, {kWide, {1}, 1.0f}, result) ||
      !AreConvShiftsInRange(rewriter.target, input.GetScale(), 1, result.GetScale())) {
    return false;
  }
  const bool isDepthwise = sums[3] != 1;
  window[3] = picture[3];
  qir::GraphBuilder builder = rewriter.Builder();
  tensor = Reshape(builder, tensor, picture);
  Tensor* ones = builder.context.CreateFilledConstant({kWide, window, 1.0f}, 1);
  const Shape type = WithDims(result, sums);
  const std::vector<Tensor*> operands{tensor, ones,
                                      MakeBiasTensor(builder.context, type, tensor, ones, nullptr)};
  tensor = isDepthwise
               ? Add<qir::DepthwiseConv2DLayer>(builder, type, operands, kOne, NNPadding{}, kOne)
               : Add<qir::Conv2DLayer>(builder, type, operands, kOne, NNPadding{}, kOne);
  if (!rewriter.questions.fitsBuffers(*tensor->GetProducer())) {
    rewriter.expansion->layers.Clear();
    return false;
  }
  Reshape(builder, tensor, result);
  return true;
}

}  // namespace

void RewriteMean(Rewriter& rewriter, const qir::MeanLayer& layer) {
  Tensor* picture = layer.GetInput(0);
  const Shape& result = layer.GetOutput()->shape;
  const Averaged averaged = GetAveraged(rewriter, layer);
  if (averaged == Averaged::kOther || picture->shape.GetRank() > 4) return;
  if (picture->shape.GetRank() != 4 || result.GetRank() != 4) {
    return MeanIn4D(rewriter, layer, *AsConstant(layer.GetInput(1)));
  }
  if (averaged == Averaged::kChannels) return MeanOfChannels(rewriter, layer);
  if (picture->shape[1] == qir::kDynamic || picture->shape[2] == qir::kDynamic) return;

  qir::GraphBuilder builder = rewriter.Builder();
  const auto pool = [&](const Shape& to, const NNSize& window, const NNSize& stride) {
    picture = Add<qir::AvgPool2DLayer>(builder, to, picture, window, stride, NNPadding{});
  };
  const auto height = [&] { return picture->shape[1]; };
  const auto width = [&] { return picture->shape[2]; };
  if (IsFloat(picture->shape.type) && CanShrink(height()) && CanShrink(width())) {
    while (height() > kMaxExtent || width() > kMaxExtent) {
      const NNSize window{GetLargestDivisor(width()), GetLargestDivisor(height())};
      Shape smaller = picture->shape;
      smaller[1] /= window.height;
      smaller[2] /= window.width;
      pool(smaller, window, window);
    }
  }
  pool(result, {width(), height()}, {1, 1});
}

void RewriteMeanAsPools(Rewriter& rewriter, const qir::MeanLayer& layer) {
  Tensor* picture = layer.GetInput(0);
  const Shape& result = layer.GetOutput()->shape;
  const qir::Constant* axes = AsConstant(layer.GetInput(1));
  if (!axes || picture->shape.IsDynamic() || picture->shape.GetRank() > 4) return;
  if (picture->shape.GetRank() != 4 || result.GetRank() != 4) {
    return MeanIn4D(rewriter, layer, *axes);
  }
  const Averaged averaged = GetAveraged(rewriter, layer);
  if (averaged == Averaged::kChannels) return MeanOfChannels(rewriter, layer);

  constexpr uint64_t kMostPixels = 1 << 20;
  const uint32_t height = picture->shape[1], width = picture->shape[2];
  const bool isShrunk = IsFloat(picture->shape.type) &&  // the pool becomes several then
                        rewriter.options.parsed.Given("cascaded-pooling");
  if (averaged == Averaged::kPixels && (uint64_t{height} * width <= kMostPixels || isShrunk)) {
    qir::GraphBuilder builder = rewriter.Builder();
    Add<qir::AvgPool2DLayer>(builder, result, picture, NNSize{width, height}, kOne, NNPadding{});
    return;
  }
  // Axis by axis, numbers are rounded to the steps of the operand each time.
  if (axes->shape.GetNumElements() > 1 && GetDataTypeSize(result.type) == 1 &&
      result.GetScale() < picture->shape.GetScale() && ComputeInHalves(rewriter, layer)) {
    return;
  }
  ReduceAxisByAxis<qir::AvgPool2DLayer>(rewriter, layer);
}

void RewriteReduceMax(Rewriter& rewriter, const qir::ReduceMaxLayer& layer) {
  ReduceAxisByAxis<qir::MaxPool2DLayer>(rewriter, layer);
}
void RewriteReduceMin(Rewriter& rewriter, const qir::ReduceMinLayer& layer) {
  ReduceAxisByAxis<qir::MinPool2DLayer>(rewriter, layer);
}

// The mean times the number of terms.
void RewriteSum(Rewriter& rewriter, const qir::SumLayer& layer) {
  const Shape &input = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  if (input.IsDynamic() || AddUpByWeights(rewriter, layer) || ComputeInHalves(rewriter, layer)) {
    return;
  }
  qir::GraphBuilder builder = rewriter.Builder();
  Tensor* sum =
      GetAveraged(rewriter, layer) == Averaged::kOther
          ? ReduceAxisByAxis<qir::AvgPool2DLayer>(rewriter, layer)
          : Add<qir::MeanLayer>(builder, result, layer.GetInputTensors(), bool{layer.keepDims});
  if (!sum) return;

  const Dimensions one(std::vector<uint32_t>(result.GetRank(), 1));
  const auto multiply = [&](float factor) {
    Tensor* constant = WriteNumbers(builder.context, {result.type, one}, factor);
    sum = Add<qir::ElementWiseMulLayer>(builder, result, {sum, constant});
  };
  constexpr float kLargestHalf = 65504;
  const float terms = input.GetNumElements() / result.GetNumElements();
  multiply(terms > kLargestHalf ? terms / 256 : terms);
  if (terms > kLargestHalf) multiply(256);
}

}  // namespace quiren::zuna
