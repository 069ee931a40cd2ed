#include "proprietary/backends/zuna/legalization/Reduction.h"

#include <set>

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

// The largest height and width of a feature map that RewriteMean normally averages in half
// precision by a single pool. Over larger ones, the sum would lose digits, so these are averaged in
// several steps, if possible.
constexpr uint32_t kMaxExtent = 64;

// Returns the largest window of up to 8 pixels that divides `extent`.
uint32_t GetLargestDividingWindow(uint32_t extent) {
  uint32_t divisor = 8;
  while (extent % divisor != 0) --divisor;
  return divisor;
}

// Returns whether pools can shrink `extent` to kMaxExtent or less by windows that divide it. Such
// windows all have the same number of pixels, so the average of their averages is the average of
// all pixels.
bool CanShrink(uint32_t extent) {
  while (extent > kMaxExtent) {
    const uint32_t divisor = GetLargestDividingWindow(extent);
    if (divisor == 1) return false;
    extent /= divisor;
  }
  return true;
}

// Replaces a mean by a mean whose operand and result have four axes, with a reshape before and
// after it. Other rewrites, such as RewriteMeanOfChannels, need four axes.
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

// Replaces a mean over the channels by a mean over height and width. Pools can average the
// pixels of each channel, but not the channels of each pixel. So this transposes the image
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
// mean over kPixels or kChannels can become a pool of the whole image. Axes that aren't constant
// are kOther.
enum class Averaged { kPixels, kChannels, kOther };
// Returns kPixels if the layer reduces height and width, kChannels if it reduces only the channels,
// and kOther in all other cases. Before ZUNA 2.0, returns kOther for the channels, too, since the
// accelerator can't exchange channels and pixels there.
Averaged GetAveragedAxes(const Rewriter& rewriter, const qir::ReduceBase& layer) {
  const int32_t rank = layer.GetInput(kInput)->shape.GetRank();
  std::set<int32_t> axes;  // numbered as in NHWC
  for (int32_t axis : qir::GetConstantValues<int32_t>(layer.GetInput(kAxes))) {
    const int32_t axisInNHWC = GetAxisIn4D(axis, rank);
    // A tensor with more than four axes also has axes before N. They can be left out, since the
    // accelerator doesn't support means and sums of such tensors anyway.
    const bool isInNHWC = axisInNHWC >= 0;
    if (isInNHWC) axes.insert(axisInNHWC);
  }
  if (axes == std::set<int32_t>{Dimensions::H, Dimensions::W}) return Averaged::kPixels;
  const bool canExchange = rewriter.target >= compiler::TargetId::ZUNA_2_0;
  if (canExchange && axes == std::set<int32_t>{Dimensions::C}) return Averaged::kChannels;
  return Averaged::kOther;
}

// An axis that is reduced to a single element, and how many elements there are along the axes
// before and behind it.
struct ReducedAxis {
  uint32_t before, extent, behind;
};
// Returns {before, extent, behind} for each axis that the layer reduces, in the order in which
// ReduceAxisByAxis reduces them. If these are the axes 0 and 1 of 2 x 3 x 4 elements, for example,
// axis 0 is {1, 2, 12}. Reducing it leaves 1 x 3 x 4 elements, so axis 1 is {1, 3, 4}.
std::vector<ReducedAxis> GetReducedAxes(const qir::ReduceBase& layer) {
  const Shape& input = layer.GetInput(kInput)->shape;
  const int32_t rank = input.GetRank();
  const auto axes = qir::GetConstantValues<int32_t>(layer.GetInput(kAxes));
  std::vector<ReducedAxis> reduced;
  uint32_t before = 1, behind = input.GetNumElements();
  for (int32_t axis = 0; axis < rank; ++axis) {
    behind /= input[axis];
    const bool isReduced = llvm::is_contained(axes, axis) || llvm::is_contained(axes, axis - rank);
    if (isReduced) {
      reduced.push_back({before, input[axis], behind});
    } else {
      before *= input[axis];
    }
  }
  return reduced;
}

// Replaces a maximum, minimum or mean over any axes by pools of kind T, one for each axis. Returns
// nullptr if the axes or the extents aren't known.
template <typename T>
Tensor* ReduceAxisByAxis(Rewriter& rewriter, const qir::ReduceBase& layer) {
  Tensor* tensor = layer.GetInput(kInput);
  const Shape &input = tensor->shape, &result = layer.GetOutput()->shape;
  const bool areAxesKnown = !qir::GetConstantValues<int32_t>(layer.GetInput(kAxes)).empty();
  if (!areAxesKnown || input.IsDynamic()) return nullptr;

  qir::GraphBuilder builder = rewriter.Builder();
  const std::vector<ReducedAxis> axes = GetReducedAxes(layer);
  for (const ReducedAxis& axis : axes) {
    // All pools but the last one keep the type of the input, whose range includes every maximum,
    // minimum or mean of its elements. The type of the result can have a smaller range.
    const bool isLast = &axis == &axes.back();
    const Shape& type = isLast ? result : input;

    // Make the axis the width of an image, and pool each row to a single pixel.
    const NNSize window{.width = axis.extent, .height = 1};
    tensor = Reshape(builder, tensor, {axis.before, 1, axis.extent, axis.behind});
    tensor = Add<T>(builder, WithDims(type, {axis.before, 1, 1, axis.behind}), tensor, window,
                    /*stride=*/window, NNPadding{});
  }
  return Reshape(builder, tensor, result);
}

// The extents of a sum over whole axes, in NHWC. The example is the sum over height and width of a
// tensor with the extents 1 x 4 x 6 x 8.
struct SumExtents {
  Dimensions result;  // 1 x 1 x 1 x 8
  Dimensions window;  // of the elements that are added up to one sum: 1 x 4 x 6 x 1
};
// Returns the extents of the sum over `axes` for a tensor with the extents `input`.
SumExtents GetSumExtents(const Dimensions& input, llvm::ArrayRef<int32_t> axes) {
  SumExtents extents{.result = input, .window = {1, 1, 1, 1}};
  for (int32_t axis : axes) {
    extents.result[axis] = 1;
    extents.window[axis] = input[axis];
  }
  return extents;
}

// Returns false if there is only one sum, and its `window` has more than 64 elements. The
// convolution that computes this sum can become a fully connected layer, whose weights take much
// memory: they are stored as if there were 512 outputs, or 64 on ZUNA 3.0.
bool HasFewWeights(const Dimensions& sums, const Dimensions& window) {
  constexpr uint32_t kMaxWeightsOfSingleSum = 64;
  return !HasSingleElement(sums) || window.GetNumElements() <= kMaxWeightsOfSingleSum;
}

// Returns whether a convolution can add up all elements of a window with these extents.
bool CanConvolve(const Dimensions& window) {
  constexpr uint32_t kMaxChannels = 4095, kMaxWindow = 8;
  const bool hasSingleImage = window[Dimensions::N] == 1;
  return hasSingleImage && window[Dimensions::H] <= kMaxWindow &&
         window[Dimensions::W] <= kMaxWindow && window[Dimensions::C] <= kMaxChannels;
}

// Returns whether a convolution with weights of 1 can write its sums with the scale of the result.
bool CanRescaleSums(compiler::TargetId::Kind target, const Shape& input, const Shape& result) {
  const Shape weights(input.type, {1}, 1.0f);
  return CanScaleSums(target, input, weights, result) &&
         AreConvShiftsInRange(target, input.GetScale(), weights.GetScale(), result.GetScale());
}

// Adds a convolution that computes sums of 16-bit integers, with weights of 1. Returns its result,
// which has the shape `sums`. Each sum adds up the pixels of a window: those of all channels if
// `sums` has a single channel, and otherwise those of one channel.
Tensor* ConvolveWithOnes(qir::GraphBuilder& builder, Tensor* tensor, const Shape& sums,
                         const NNSize& window) {
  const Dimensions extents{1, window.height, window.width, tensor->shape[Dimensions::C]};
  const Shape filter(qir::DataType::Int16Symmetric, extents, /*scale=*/1.0f);
  Tensor* ones = builder.context.CreateFilledConstant(filter, /*value=*/1);
  Tensor* zeros = MakeBiasTensor(builder.context, sums, tensor, ones, /*bias=*/nullptr);
  const std::vector<Tensor*> operands{tensor, ones, zeros};

  // A plain convolution adds up all channels, and a depthwise one none.
  const bool addsUpChannels = sums[Dimensions::C] == 1;
  const NNSize stride = kOne, dilation = kOne;
  const NNPadding noPadding;
  return addsUpChannels
             ? Add<qir::Conv2DLayer>(builder, sums, operands, stride, noPadding, dilation)
             : Add<qir::DepthwiseConv2DLayer>(builder, sums, operands, stride, noPadding, dilation);
}

// Returns whether both operand and result of the layer are symmetric 16-bit integers, and the
// operand has up to four axes.
bool Sums16BitIntegers(const qir::SumLayer& layer) {
  constexpr auto kInt16 = qir::DataType::Int16Symmetric;
  const Shape &input = layer.GetInput(kInput)->shape, &result = layer.GetOutput()->shape;
  return input.type == kInt16 && result.type == kInt16 && input.GetRank() <= 4;
}

// Replaces the layer by a convolution with weights of 1, which adds up the elements in its window.
// Returns false, and leaves no new layers, if the convolution doesn't fit the accelerator's
// buffers.
bool AddSummingConvolution(Rewriter& rewriter, const qir::SumLayer& layer,
                           const SumExtents& extents) {
  const Shape& result = layer.GetOutput()->shape;
  const NNSize window{.width = extents.window[Dimensions::W],
                      .height = extents.window[Dimensions::H]};
  qir::GraphBuilder builder = rewriter.Builder();
  Tensor* input = layer.GetInput(kInput);
  input = Reshape(builder, input, NormalizeTo4D(input->shape));
  Tensor* sums = ConvolveWithOnes(builder, input, WithDims(result, extents.result), window);

  const qir::Layer& convolution = *sums->GetProducer();
  if (!rewriter.questions.fitsBuffers(convolution)) {
    // Remove the convolution and all other layers that were added above. RewriteSum can then
    // replace `layer` in another way.
    rewriter.expansion->layers.Clear();
    return false;
  }
  // The sums replace the result of `layer`, so they must have the same extents.
  Reshape(builder, sums, result);
  return true;
}

// Replaces a sum of 16-bit integers by a convolution with weights of 1, which is more precise than
// half precision. Returns false, and does nothing, if that isn't possible, or takes much memory.
bool SumByConvolution(Rewriter& rewriter, const qir::SumLayer& layer) {
  const qir::Constant* axes = AsConstant(layer.GetInput(kAxes));
  const bool areAxesKnown = axes && axes->shape.GetNumElements() != 0;
  if (!areAxesKnown || !Sums16BitIntegers(layer)) return false;

  // Convolutions need tensors with four axes: batch, height, width and channels.
  const Shape &input = layer.GetInput(kInput)->shape, &result = layer.GetOutput()->shape;
  const qir::Constant* axes4D = MakeAxesConstant4D(rewriter.context, *axes, input.GetRank());

  // Each sum adds up the elements in a window. For the sum over height and width of 1 x 4 x 6 x 8
  // elements, for example, the window has 1 x 4 x 6 x 1 elements, and the result 1 x 1 x 1 x 8.
  const SumExtents extents = GetSumExtents(NormalizeTo4D(input), axes4D->GetValues<int32_t>());
  const bool isSuitable = HasFewWeights(extents.result, extents.window) &&
                          CanConvolve(extents.window) &&
                          CanRescaleSums(rewriter.target, input, result);
  if (!isSuitable) return false;
  return AddSummingConvolution(rewriter, layer, extents);
}

}  // namespace

// Shrinks an image to height and width of at most kMaxExtent, by averages of small windows. In half
// precision, a single sum over many more pixels would lose digits. Returns the image as it is if
// such windows can't divide it.
static Tensor* ShrinkByPools(qir::GraphBuilder& builder, Tensor* image) {
  if (!CanShrink(image->shape[Dimensions::H]) || !CanShrink(image->shape[Dimensions::W])) {
    return image;
  }
  while (std::max(image->shape[Dimensions::H], image->shape[Dimensions::W]) > kMaxExtent) {
    Shape smaller = image->shape;
    const NNSize window{GetLargestDividingWindow(smaller[Dimensions::W]),
                        GetLargestDividingWindow(smaller[Dimensions::H])};
    smaller[Dimensions::H] /= window.height;
    smaller[Dimensions::W] /= window.width;
    image =
        Add<qir::AvgPool2DLayer>(builder, smaller, image, window, /*stride=*/window, NNPadding{});
  }
  return image;
}

// Adds a pool that averages all pixels of the image.
static void AverageWholeImage(qir::GraphBuilder& builder, Tensor* image, const Shape& result) {
  const NNSize window{image->shape[Dimensions::W], image->shape[Dimensions::H]};
  Add<qir::AvgPool2DLayer>(builder, result, image, window, kOne, NNPadding{});
}

// Returns whether operand and result of the layer have rank 4.
static bool HasRank4(const qir::MeanLayer& layer) {
  return layer.GetInput(kInput)->shape.GetRank() == 4 && layer.GetOutput()->shape.GetRank() == 4;
}

// Replaces a mean over height and width by average pools. Keeps the mean if the height or the width
// is dynamic.
static void AveragePixels(Rewriter& rewriter, const qir::MeanLayer& layer) {
  Tensor* image = layer.GetInput(kInput);
  const bool isSizeKnown =
      image->shape[Dimensions::H] != qir::kDynamic && image->shape[Dimensions::W] != qir::kDynamic;
  if (!isSizeKnown) return;

  // In half precision, a single sum over a large image would lose digits.
  qir::GraphBuilder builder = rewriter.Builder();
  if (IsFloat(image->shape.type)) image = ShrinkByPools(builder, image);
  AverageWholeImage(builder, image, layer.GetOutput()->shape);
}

// Replaces a mean by average pools on ZUNA 1.5 to 2.1. ZUNA 3.0 uses RewriteMeanAsPools instead.
// The mean must go over height and width or, from ZUNA 2.0 on, over the channels. Other means stay
// as they are.
void RewriteMean(Rewriter& rewriter, const qir::MeanLayer& layer) {
  const qir::Constant* axes = AsConstant(layer.GetInput(kAxes));
  const bool isRankSupported = layer.GetInput(kInput)->shape.GetRank() <= 4;
  // Before ZUNA 2.0, `averaged` is also kOther for a mean over the channels.
  const Averaged averaged = GetAveragedAxes(rewriter, layer);
  if (!axes || !isRankSupported || averaged == Averaged::kOther) return;

  if (!HasRank4(layer)) {
    RewriteMeanIn4D(rewriter, layer, *axes);  // adds a mean of rank 4, which is rewritten next
  } else if (averaged == Averaged::kChannels) {
    RewriteMeanOfChannels(rewriter, layer);  // adds a mean over pixels, which is rewritten next
  } else {
    AveragePixels(rewriter, layer);
  }
}

// Returns whether a single pool can replace a mean over all pixels of the image on ZUNA 3.0.
static bool CanAverageInSinglePool(const Rewriter& rewriter, const Shape& image) {
  constexpr uint64_t kMaxPixels = 1 << 20;
  const uint64_t pixels = uint64_t{image[Dimensions::H]} * image[Dimensions::W];
  if (pixels <= kMaxPixels) return true;
  // With the option "cascaded-pooling", another rewrite normally cuts large pools of floats into
  // smaller ones.
  return IsFloat(image.type) && rewriter.options.parsed.Given("cascaded-pooling");
}

// Replaces a mean by average pools, one for each axis. If there are several, all but the last one
// would round their results to the scale of the operand. So if an 8-bit result has a finer scale,
// such a mean is computed in half precision instead.
static void AverageAxisByAxis(Rewriter& rewriter, const qir::MeanLayer& layer) {
  const Shape &input = layer.GetInput(kInput)->shape, &result = layer.GetOutput()->shape;
  const bool hasSeveralPools = layer.GetInput(kAxes)->shape.GetNumElements() > 1;
  const bool isFiner = GetDataTypeSize(result.type) == 1 && result.GetScale() < input.GetScale();
  if (hasSeveralPools && isFiner && ComputeInHalfPrecision(rewriter, layer)) return;
  ReduceAxisByAxis<qir::AvgPool2DLayer>(rewriter, layer);
}

// Replaces a mean over any axes by average pools, for ZUNA 3.0.
void RewriteMeanAsPools(Rewriter& rewriter, const qir::MeanLayer& layer) {
  Tensor* image = layer.GetInput(kInput);
  const qir::Constant* axes = AsConstant(layer.GetInput(kAxes));
  if (!axes || image->shape.IsDynamic() || image->shape.GetRank() > 4) return;
  const Averaged averaged = GetAveragedAxes(rewriter, layer);

  // RewriteMeanIn4D and RewriteMeanOfChannels add a new mean, which is rewritten in turn.
  if (!HasRank4(layer)) return RewriteMeanIn4D(rewriter, layer, *axes);
  if (averaged == Averaged::kChannels) return RewriteMeanOfChannels(rewriter, layer);

  if (averaged == Averaged::kPixels && CanAverageInSinglePool(rewriter, image->shape)) {
    qir::GraphBuilder builder = rewriter.Builder();
    AverageWholeImage(builder, image, layer.GetOutput()->shape);
    return;
  }
  AverageAxisByAxis(rewriter, layer);
}

void RewriteReduceMax(Rewriter& rewriter, const qir::ReduceMaxLayer& layer) {
  ReduceAxisByAxis<qir::MaxPool2DLayer>(rewriter, layer);
}
void RewriteReduceMin(Rewriter& rewriter, const qir::ReduceMinLayer& layer) {
  ReduceAxisByAxis<qir::MinPool2DLayer>(rewriter, layer);
}

// Adds the layers that compute the mean of the elements that `layer` sums up. Returns nullptr, and
// does nothing, if that isn't possible.
static Tensor* ComputeMeanOfTerms(Rewriter& rewriter, const qir::SumLayer& layer) {
  // RewriteMean leaves means over kOther axes as they are. So pools compute such a mean here.
  if (GetAveragedAxes(rewriter, layer) == Averaged::kOther) {
    return ReduceAxisByAxis<qir::AvgPool2DLayer>(rewriter, layer);
  }
  qir::GraphBuilder builder = rewriter.Builder();
  return Add<qir::MeanLayer>(builder, layer.GetOutput()->shape, layer.GetInputTensors(),
                             bool{layer.keepDims});
}

// Adds the layers that multiply a tensor of floats by `factor`. `type` is the type of the tensor
// and of the result. Half precision can't hold factors above 65504, so a larger one is split into
// two.
static void MultiplyFloats(qir::GraphBuilder& builder, Tensor* tensor, const Shape& type,
                           float factor) {
  constexpr float kLargestHalf = 65504, kSecondFactor = 256;
  llvm::SmallVector<float, 2> factors{factor};
  if (factor > kLargestHalf) factors = {factor / kSecondFactor, kSecondFactor};

  const Dimensions singleElement(std::vector<uint32_t>(type.GetRank(), 1));
  for (float part : factors) {
    Tensor* constant = WriteNumbers(builder.context, {type.type, singleElement}, part);
    tensor = Add<qir::ElementWiseMulLayer>(builder, type, {tensor, constant});
  }
}

// Replaces a sum over whole axes, for which the accelerator has no command. A sum of integers
// becomes a convolution, or is computed in half precision. A sum of floats becomes a mean,
// multiplied by the number of terms.
void RewriteSum(Rewriter& rewriter, const qir::SumLayer& layer) {
  const Shape &input = layer.GetInput(kInput)->shape, &result = layer.GetOutput()->shape;
  if (input.IsDynamic()) return;
  if (SumByConvolution(rewriter, layer) || ComputeInHalfPrecision(rewriter, layer)) return;

  Tensor* mean = ComputeMeanOfTerms(rewriter, layer);
  if (!mean) return;
  const float terms = input.GetNumElements() / result.GetNumElements();
  qir::GraphBuilder builder = rewriter.Builder();
  MultiplyFloats(builder, mean, result, terms);
}

}  // namespace quiren::zuna
