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
// pool then have the same number of pixels, so the average of their averages is right.
bool CanShrink(uint32_t extent) {
  while (extent > kMaxExtent) {
    const uint32_t divisor = GetLargestDivisor(extent);
    if (divisor == 1) return false;
    extent /= divisor;
  }
  return true;
}

// Replaces a mean of any tensor by a mean of one with four axes, all of which the result keeps, and
// reshapes the result. The other rewrites of means need tensors with four axes.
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

// Replaces a mean over the channels by a mean over height and width. The accelerator can average
// the pixels of each channel, but not the channels of each pixel. So this transposes the image
// first: its pixels become channels, and its channels pixels.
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

// The axes that a mean or a sum goes over: height and width, the channels, or any others. Only a
// mean over kPixels or kChannels can become a pool of the whole image.
enum class Averaged { kPixels, kChannels, kOther };
// Returns which axes the layer goes over. For the channels, returns kOther before ZUNA 2.0, since
// the accelerator can't exchange channels and pixels there.
Averaged GetAveragedAxes(const Rewriter& rewriter, const qir::ReduceBase& layer) {
  const int32_t rank = layer.GetInput(kInput)->shape.GetRank();
  uint32_t axes = 0;  // a bit for each of the last four axes
  for (int32_t axis : qir::GetConstantValues<int32_t>(layer.GetInput(kAxes))) {
    // The axis counted from the end, where the last one is 1.
    const int32_t fromEnd = axis < 0 ? -axis : rank - axis;
    if (fromEnd <= 4) axes |= 1 << (4 - fromEnd);
  }
  constexpr uint32_t kPixelAxes = 1 << Dimensions::H | 1 << Dimensions::W;
  constexpr uint32_t kChannelAxis = 1 << Dimensions::C;
  if (axes == kPixelAxes) return Averaged::kPixels;
  const bool canExchange = rewriter.target >= compiler::TargetId::ZUNA_2_0;
  return axes == kChannelAxis && canExchange ? Averaged::kChannels : Averaged::kOther;
}

// Replaces a maximum, minimum or mean over any axes by pools of kind T, one for each axis. For each
// pool, the tensor is reshaped so that the axis becomes the width, the axes before it the batch,
// and those behind it the channels. Only the last pool writes the type of the result. The others
// keep the type of the operand, since their results may lie outside the range of the final one.
// Returns nullptr, and does nothing, if the axes aren't constant, or if the operand has dynamic
// extents.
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

  // How many elements there are along the axes before the current one, and along those behind it.
  uint32_t outer = 1, inner = input.GetNumElements();
  qir::GraphBuilder builder = rewriter.Builder();
  for (int32_t axis = 0; axis < rank; ++axis) {
    const uint32_t extent = input[axis];
    inner /= extent;
    if (!isReduced(axis)) {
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
// element types, and if the accelerator can't run such a convolution or needs too much memory for
// it.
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

// Shrinks a large image by averages of small windows, and averages of these in turn, until height
// and width are at most kMaxExtent. In half precision, a single sum over many more pixels would
// lose digits. Returns the image as it is if it is small enough, or if such windows can't divide
// it.
static Tensor* ShrinkByPools(qir::GraphBuilder& builder, Tensor* image) {
  if (!CanShrink(image->shape[Dimensions::H]) || !CanShrink(image->shape[Dimensions::W])) {
    return image;
  }
  while (std::max(image->shape[Dimensions::H], image->shape[Dimensions::W]) > kMaxExtent) {
    Shape smaller = image->shape;
    const NNSize window{GetLargestDivisor(smaller[Dimensions::W]),
                        GetLargestDivisor(smaller[Dimensions::H])};
    smaller[Dimensions::H] /= window.height;
    smaller[Dimensions::W] /= window.width;
    image =
        Add<qir::AvgPool2DLayer>(builder, smaller, image, window, /*stride=*/window, NNPadding{});
  }
  return image;
}

// Replaces a mean over height and width by average pools, for ZUNA 1.5 to 2.1. A mean over the
// channels, or of a tensor with fewer than four axes, is first replaced by a mean over height and
// width of a tensor with four axes. Other means stay as they are.
void RewriteMean(Rewriter& rewriter, const qir::MeanLayer& layer) {
  Tensor* image = layer.GetInput(kInput);
  const Shape& result = layer.GetOutput()->shape;
  const Averaged averaged = GetAveragedAxes(rewriter, layer);
  if (averaged == Averaged::kOther || image->shape.GetRank() > 4) return;

  // RewriteMeanIn4D and RewriteMeanOfChannels add another mean, which this function then rewrites.
  if (image->shape.GetRank() != 4 || result.GetRank() != 4) {
    return RewriteMeanIn4D(rewriter, layer, *AsConstant(layer.GetInput(kAxes)));
  }
  if (averaged == Averaged::kChannels) return RewriteMeanOfChannels(rewriter, layer);

  if (image->shape[Dimensions::H] == qir::kDynamic ||
      image->shape[Dimensions::W] == qir::kDynamic) {
    return;
  }

  // A single pool averages the whole image. In half precision, which is used for floats, its sum
  // would lose digits if the image is large. So pools with small windows shrink that image first.
  qir::GraphBuilder builder = rewriter.Builder();
  if (IsFloat(image->shape.type)) image = ShrinkByPools(builder, image);
  const NNSize wholeImage{image->shape[Dimensions::W], image->shape[Dimensions::H]};
  Add<qir::AvgPool2DLayer>(builder, result, image, wholeImage, kOne, NNPadding{});
}

// Replaces a mean over any axes by average pools, for ZUNA 3.0.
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

  // A mean over height and width becomes a single pool of up to kMaxPixels. With
  // "cascaded-pooling", a pool of floats can have more, since another rewrite cuts it into smaller
  // ones.
  constexpr uint64_t kMaxPixels = 1 << 20;
  const uint32_t height = image->shape[Dimensions::H], width = image->shape[Dimensions::W];
  const bool isCascaded =
      IsFloat(image->shape.type) && rewriter.options.parsed.Given("cascaded-pooling");
  const bool fitsSinglePool = uint64_t{height} * width <= kMaxPixels || isCascaded;
  if (averaged == Averaged::kPixels && fitsSinglePool) {
    qir::GraphBuilder builder = rewriter.Builder();
    Add<qir::AvgPool2DLayer>(builder, result, image, NNSize{width, height}, kOne, NNPadding{});
    return;
  }

  // Otherwise there is a pool for each axis. All but the last would round their results to the
  // scale of the operand. If the result has a finer scale, compute them in half precision.
  const bool hasSeveralPools = axes->shape.GetNumElements() > 1;
  const bool isFiner =
      GetDataTypeSize(result.type) == 1 && result.GetScale() < image->shape.GetScale();
  if (hasSeveralPools && isFiner && ComputeInHalfPrecision(rewriter, layer)) return;
  ReduceAxisByAxis<qir::AvgPool2DLayer>(rewriter, layer);
}

void RewriteReduceMax(Rewriter& rewriter, const qir::ReduceMaxLayer& layer) {
  ReduceAxisByAxis<qir::MaxPool2DLayer>(rewriter, layer);
}
void RewriteReduceMin(Rewriter& rewriter, const qir::ReduceMinLayer& layer) {
  ReduceAxisByAxis<qir::MinPool2DLayer>(rewriter, layer);
}

// Replaces a sum over whole axes, for which the accelerator has no command. Sums of integers are
// computed by a convolution, or in half precision. All others are computed as a mean, multiplied by
// the number of its terms.
void RewriteSum(Rewriter& rewriter, const qir::SumLayer& layer) {
  const Shape &input = layer.GetInput(kInput)->shape, &result = layer.GetOutput()->shape;
  if (input.IsDynamic() || SumByConvolution(rewriter, layer) ||
      ComputeInHalfPrecision(rewriter, layer)) {
    return;
  }

  // Not every ZUNA can compute a MeanLayer over any axes. So for axes other than height and width,
  // or the channels, pools compute the mean axis by axis.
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
  // A factor that half precision can't hold becomes two.
  constexpr float kLargestHalf = 65504, kSecondFactor = 256;
  const float terms = input.GetNumElements() / result.GetNumElements();
  const bool isTooLarge = terms > kLargestHalf;
  multiply(isTooLarge ? terms / kSecondFactor : terms);
  if (isTooLarge) multiply(kSecondFactor);
}

}  // namespace quiren::zuna
