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

// Operands of a reduction.
enum Operand : uint32_t { kInput, kAxes };

// The largest height and width that a single pool averages in half precision. Over larger feature
// maps, the sum would lose digits, so these are averaged in several steps.
constexpr uint32_t kMaxExtent = 64;

// Returns the largest divisor of `extent` that the pooling engine takes as a window.
uint32_t GetLargestDivisor(uint32_t extent) {
  uint32_t divisor = 8;
  while (extent % divisor != 0) --divisor;
  return divisor;
}

// Returns whether windows that divide `extent` can bring it down to kMaxExtent. All windows of a
// step then have the same number of pixels, so the average of their averages is right.
bool CanShrink(uint32_t extent) {
  while (extent > kMaxExtent) {
    const uint32_t divisor = GetLargestDivisor(extent);
    if (divisor == 1) return false;
    extent /= divisor;
  }
  return true;
}

// Replaces a mean by the same mean of a tensor with four axes, all of which the result keeps.
void RewriteMeanIn4D(Rewriter& rewriter, const qir::MeanLayer& layer, const qir::Constant& axes) {
  Tensor* input = layer.GetInput(kInput);
  const Shape& result = layer.GetOutput()->shape;
  const Dimensions dims = NormalizeTo4D(input->shape);
  qir::Constant* axes4D = MakeAxesConstant4D(rewriter.context, axes, input->shape.GetRank());
  Shape mean(result.type, dims, result.quant);
  for (int32_t axis : axes4D->GetValues<int32_t>()) mean[axis] = 1;

  qir::GraphBuilder builder = rewriter.Builder();
  input = Reshape(builder, input, dims);
  input = Add<qir::MeanLayer>(builder, mean, {input, axes4D}, /*keepDims=*/true);
  Reshape(builder, input, result);
}

// Replaces a mean over the channels by one over pixels: the tensor is transposed, so that each
// pixel becomes a channel.
void RewriteMeanOfChannels(Rewriter& rewriter, const qir::MeanLayer& layer) {
  Tensor* image = layer.GetInput(kInput);
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t batch = image->shape[Dimensions::N], channels = image->shape[Dimensions::C];
  const uint32_t pixels = image->shape[Dimensions::H] * image->shape[Dimensions::W];
  qir::Constant* axes = rewriter.context.CreateConstant<int32_t>({qir::DataType::Int32, {2}},
                                                                 {Dimensions::H, Dimensions::W});
  qir::GraphBuilder builder = rewriter.Builder();
  image = Reshape(builder, image, {batch, 1, pixels, channels});
  image = Transpose(builder, image, {0, 1, 3, 2});
  image = Add<qir::MeanLayer>(builder, WithDims(result, {batch, 1, 1, pixels}), {image, axes},
                              /*keepDims=*/true);
  Reshape(builder, image, result);
}

// The axes over which a reduction goes: height and width, the channels, or any others. Means over
// the first two can become pools.
enum class Averaged { kPixels, kChannels, kOther };
// Returns kOther for the channels before ZUNA 2.0, which can't exchange them with the pixels.
Averaged GetAveragedAxes(const Rewriter& rewriter, const qir::ReduceBase& layer) {
  const int32_t rank = layer.GetInput(kInput)->shape.GetRank();
  uint32_t axes = 0;  // a bit for each of the last four axes
  for (int32_t axis : qir::GetConstantValues<int32_t>(layer.GetInput(kAxes))) {
    const int32_t fromEnd = axis < 0 ? -axis : rank - axis;
    if (fromEnd <= 4) axes |= 1 << (4 - fromEnd);
  }
  constexpr uint32_t kPixelAxes = 1 << Dimensions::H | 1 << Dimensions::W;
  constexpr uint32_t kChannelAxis = 1 << Dimensions::C;
  if (axes == kPixelAxes) return Averaged::kPixels;
  const bool canExchange = rewriter.target >= compiler::TargetId::ZUNA_2_0;
  return axes == kChannelAxis && canExchange ? Averaged::kChannels : Averaged::kOther;
}

// Reduces one axis after the other, each by a pool T. For that, the tensor is reshaped so that the
// axis becomes the width, the axes before it the batch, and those behind it the channels. Only the
// last pool writes the type of the result: numbers outside its range can still matter before.
// Returns nullptr if the axes aren't constant, or the operand has dynamic extents.
template <typename T>
Tensor* ReduceAxisByAxis(Rewriter& rewriter, const qir::ReduceBase& layer) {
  Tensor* tensor = layer.GetInput(kInput);
  const Shape input = tensor->shape, &result = layer.GetOutput()->shape;
  const auto axes = qir::GetConstantValues<int32_t>(layer.GetInput(kAxes));
  if (axes.empty() || input.IsDynamic()) return nullptr;
  const int32_t rank = input.GetRank();
  const auto isReduced = [&](int32_t axis) {
    return llvm::is_contained(axes, axis) || llvm::is_contained(axes, axis - rank);
  };
  size_t axesLeft = llvm::count_if(llvm::seq(0, rank), isReduced);
  uint32_t outer = 1, inner = input.GetNumElements();  // elements along the axes before and behind
  qir::GraphBuilder builder = rewriter.Builder();
  for (int32_t i = 0; i < rank; ++i) {
    const uint32_t extent = input[i];
    inner /= extent;
    if (!isReduced(i)) {
      outer *= extent;
      continue;
    }
    tensor = Reshape(builder, tensor, {outer, 1, extent, inner});
    const Shape& type = --axesLeft == 0 ? result : input;
    tensor = Add<T>(builder, WithDims(type, {outer, 1, 1, inner}), tensor, NNSize{extent, 1},
                    NNSize{extent, 1}, NNPadding{});
  }
  return Reshape(builder, tensor, result);
}

// Replaces a sum of 16-bit integers by a convolution with weights of 1. It adds them up exactly and
// rounds once, while half precision has fewer digits. Returns false, and does nothing, for other
// element types, if there are too many elements, or if the output stage can't write the scale of
// the result.
bool SumByConvolution(Rewriter& rewriter, const qir::SumLayer& layer) {
  constexpr auto kInt16 = qir::DataType::Int16Symmetric;
  constexpr uint32_t kMaxChannels = 4095, kMaxWindow = 8;  // of a convolution
  constexpr uint32_t kMaxWeightsOfSingleSum = 64;
  Tensor* tensor = layer.GetInput(kInput);
  const Shape &input = tensor->shape, &result = layer.GetOutput()->shape;
  const qir::Constant* axes = AsConstant(layer.GetInput(kAxes));
  if (input.type != kInt16 || result.type != kInt16 || input.GetRank() > 4 || !axes ||
      axes->shape.GetNumElements() == 0) {
    return false;
  }

  // The extents of the sums, and of the elements that each of them adds up.
  const Dimensions dims = NormalizeTo4D(input);
  Dimensions sums = dims, window{1, 1, 1, 1};
  for (int32_t axis :
       MakeAxesConstant4D(rewriter.context, *axes, input.GetRank())->GetValues<int32_t>()) {
    std::swap(sums[axis], window[axis]);
  }
  // The accelerator stores the weights of a single output as if there were 512 of them, or 64 on
  // ZUNA 3.0. Many weights would take too much memory.
  if (HasSingleElement(sums) && window.GetNumElements() > kMaxWeightsOfSingleSum) return false;
  if (window[Dimensions::N] != 1 ||
      std::max(window[Dimensions::H], window[Dimensions::W]) > kMaxWindow ||
      window[Dimensions::C] > kMaxChannels ||
      !CheckIntRequant(rewriter.target, input, {kInt16, {1}, 1.0f}, result) ||
      !AreConvShiftsInRange(rewriter.target, input.GetScale(), 1, result.GetScale())) {
    return false;
  }

  const bool isDepthwise = sums[Dimensions::C] != 1;  // the channels aren't added up
  window[Dimensions::C] = dims[Dimensions::C];
  qir::GraphBuilder builder = rewriter.Builder();
  tensor = Reshape(builder, tensor, dims);
  Tensor* ones = builder.context.CreateFilledConstant({kInt16, window, 1.0f}, 1);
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
  Tensor* image = layer.GetInput(kInput);
  const Shape& result = layer.GetOutput()->shape;
  const Averaged averaged = GetAveragedAxes(rewriter, layer);
  if (averaged == Averaged::kOther || image->shape.GetRank() > 4) return;
  if (image->shape.GetRank() != 4 || result.GetRank() != 4) {
    return RewriteMeanIn4D(rewriter, layer, *AsConstant(layer.GetInput(kAxes)));
  }
  if (averaged == Averaged::kChannels) return RewriteMeanOfChannels(rewriter, layer);
  if (image->shape[Dimensions::H] == qir::kDynamic ||
      image->shape[Dimensions::W] == qir::kDynamic) {
    return;
  }

  qir::GraphBuilder builder = rewriter.Builder();
  const auto pool = [&](const Shape& to, const NNSize& window, const NNSize& stride) {
    image = Add<qir::AvgPool2DLayer>(builder, to, image, window, stride, NNPadding{});
  };
  const auto height = [&] { return image->shape[Dimensions::H]; };
  const auto width = [&] { return image->shape[Dimensions::W]; };
  if (IsFloat(image->shape.type) && CanShrink(height()) && CanShrink(width())) {
    while (height() > kMaxExtent || width() > kMaxExtent) {
      const NNSize window{GetLargestDivisor(width()), GetLargestDivisor(height())};
      Shape smaller = image->shape;
      smaller[Dimensions::H] /= window.height;
      smaller[Dimensions::W] /= window.width;
      pool(smaller, window, window);
    }
  }
  pool(result, {width(), height()}, {1, 1});
}

void RewriteMeanAsPools(Rewriter& rewriter, const qir::MeanLayer& layer) {
  Tensor* image = layer.GetInput(kInput);
  const Shape& result = layer.GetOutput()->shape;
  const qir::Constant* axes = AsConstant(layer.GetInput(kAxes));
  if (!axes || image->shape.IsDynamic() || image->shape.GetRank() > 4) return;
  if (image->shape.GetRank() != 4 || result.GetRank() != 4) {
    return RewriteMeanIn4D(rewriter, layer, *axes);
  }
  const Averaged averaged = GetAveragedAxes(rewriter, layer);
  if (averaged == Averaged::kChannels) return RewriteMeanOfChannels(rewriter, layer);

  // A mean over height and width is a single pool, if that can have so many pixels. With
  // "cascaded-pooling", pools of floats are cut into smaller ones in turn.
  constexpr uint64_t kMaxPixels = 1 << 20;
  const uint32_t height = image->shape[Dimensions::H], width = image->shape[Dimensions::W];
  const bool isCascaded =
      IsFloat(image->shape.type) && rewriter.options.parsed.Given("cascaded-pooling");
  if (averaged == Averaged::kPixels && (uint64_t{height} * width <= kMaxPixels || isCascaded)) {
    qir::GraphBuilder builder = rewriter.Builder();
    Add<qir::AvgPool2DLayer>(builder, result, image, NNSize{width, height}, kOne, NNPadding{});
    return;
  }

  // Otherwise there is a pool for each axis. All but the last would round their results to the
  // scale of the operand. If the result has a finer scale, compute them in half precision.
  if (axes->shape.GetNumElements() > 1 && GetDataTypeSize(result.type) == 1 &&
      result.GetScale() < image->shape.GetScale() && ComputeInHalves(rewriter, layer)) {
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

// Most sums are computed as a mean, multiplied by the number of its terms.
void RewriteSum(Rewriter& rewriter, const qir::SumLayer& layer) {
  const Shape &input = layer.GetInput(kInput)->shape, &result = layer.GetOutput()->shape;
  if (input.IsDynamic() || SumByConvolution(rewriter, layer) || ComputeInHalves(rewriter, layer)) {
    return;
  }
  qir::GraphBuilder builder = rewriter.Builder();
  Tensor* mean =
      GetAveragedAxes(rewriter, layer) == Averaged::kOther
          ? ReduceAxisByAxis<qir::AvgPool2DLayer>(rewriter, layer)
          : Add<qir::MeanLayer>(builder, result, layer.GetInputTensors(), bool{layer.keepDims});
  if (!mean) return;

  Tensor* sum = mean;
  const Dimensions singleElement(std::vector<uint32_t>(result.GetRank(), 1));
  const auto multiply = [&](float factor) {
    Tensor* constant = WriteNumbers(builder.context, {result.type, singleElement}, factor);
    sum = Add<qir::ElementWiseMulLayer>(builder, result, {sum, constant});
  };
  // A factor that half precision can't hold is applied in two steps.
  constexpr float kLargestHalf = 65504;
  const float terms = input.GetNumElements() / result.GetNumElements();
  multiply(terms > kLargestHalf ? terms / 256 : terms);
  if (terms > kLargestHalf) multiply(256);
}

}  // namespace quiren::zuna
