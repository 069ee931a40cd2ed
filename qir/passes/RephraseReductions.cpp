#include "common/Arithmetic.h"
#include "qir/LayerQueries.h"
#include "qir/Rewrite.h"
#include "qir/passes/Rephraser.h"

namespace quiren::qir {
namespace {

// Returns extents {1, height, width, channels} to which the layer's input can be reshaped, so that
// the layer reduces exactly the width. Pools and convolutions can compute that. For a reduction of
// <2 x 3 x 5 x 7> along the axes 1 and 2, they are {1, 2, 15, 7}. Returns no extents if there are
// none, for example because an axis that isn't reduced lies between two that are.
Dimensions MergeReducedAxesIntoWidth(const ReduceBase& layer) {
  const Dimensions& input = layer.GetInput(0)->shape;
  const auto reducedAxes = CountAxesFromFirst(layer);  // the numbers of the axes; 0 is the first
  const auto isWrong = [&](int32_t axis) { return static_cast<uint32_t>(axis) >= input.GetRank(); };
  if (reducedAxes.empty() || llvm::any_of(reducedAxes, isWrong)) return {};

  // The axes before the reduced ones are merged into H, the reduced ones into W, and those behind
  // them into C. So `target` goes from H to W at the first reduced axis, and then to C at the next
  // one that isn't reduced.
  Dimensions merged{1, 1, 1, 1};
  Dimensions::Index target = Dimensions::H;
  for (uint32_t i = 0; i < input.GetRank(); ++i) {
    if (input[i] == 1) continue;  // can be merged into any of them
    const bool isReduced = llvm::is_contained(reducedAxes, static_cast<int32_t>(i));
    if (isReduced && target == Dimensions::C) return {};  // the reduced axes aren't neighbours
    if (isReduced) {
      target = Dimensions::W;
    } else if (target == Dimensions::W) {
      target = Dimensions::C;
    }
    merged[target] *= input[i];
  }
  return merged;
}

// A sum over the width of a tensor with the extents `dims` is computed by convolutions. Returns how
// many elements one window of such a convolution may add up.
uint32_t GetMaxWindow(const Dimensions& dims) {
  // The CPU is fast with windows that are up to 25 elements wide. With wider ones it is slow, but
  // that doesn't matter if the tensor has few elements or a single channel.
  constexpr uint32_t kFastWidth = 25, kFewElements = 4096;
  const bool isSmall = dims[Dimensions::C] == 1 || dims.GetNumElements() <= kFewElements;
  if (!isSmall) return kFastWidth;

  // The width is limited here, too: a sum of very many floats can become so large that adding a
  // small element no longer changes it.
  constexpr uint32_t kExactWidth = 1 << 16;
  return kExactWidth;
}

// Cuts the width of an image into windows of up to `maxWindow` elements, and returns an image with
// the sum of each window. A convolution whose filter consists of ones computes the sums. They get
// the type of `elementType`, whose extents aren't used. `zeroBias` has a 0 for each channel.
Tensor* SumWindows(GraphBuilder& builder, Tensor* image, uint32_t maxWindow,
                   const Shape& elementType, Tensor* zeroBias) {
  // Zeros fill the last window: a width of 60 gives 3 windows of 25 elements, with 15 zeros at the
  // end.
  Dimensions dims = image->shape;
  const uint32_t width = dims[Dimensions::W];
  const uint32_t window = std::min(width, maxWindow);
  const uint32_t missing = AlignTo(width, window) - width;
  const uint32_t numWindows = (width + missing) / window;
  dims[Dimensions::W] = numWindows;

  // If there is only one window, it doesn't move. Its stride is then 1, since some accelerators
  // don't support long strides.
  const uint32_t stride = numWindows == 1 ? 1 : window;
  const Shape filter = WithDims(elementType, {1, 1, window, dims[Dimensions::C]});
  Tensor* ones = builder.context.CreateFilledConstant(filter, 1);
  const auto* convolution =
      builder.Create<DepthwiseConv2DLayer>(WithDims(elementType, dims), {image, ones, zeroBias},
                                           NNSize{stride, 1}, NNPadding{.right = missing},
                                           /*dilationRate=*/NNSize{1, 1});
  return convolution->GetOutput();
}

}  // namespace

// Replaces a sum with convolutions whose filters consist of ones, so that each result is the sum of
// a window. A mean, multiplied by the number of elements, would be simpler. But it is rounded, so
// that the sum of whole numbers might not be a whole number.
void Rephraser::VisitSumLayer(const SumLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  if (!IsFloat(result.type)) return;

  // The convolutions below can add up the elements along an image's width. So reshape the input to
  // an image whose width consists of exactly the axes to sum over.
  const Dimensions dims = MergeReducedAxesIntoWidth(layer);
  if (dims.empty()) return;  // the input can't be reshaped like that
  Tensor* sums = Reshape(builder_, layer.GetInput(0), dims);
  const Shape biasShape = WithDims(result, {dims[Dimensions::C]});
  Tensor* zeroBias = builder_.context.CreateFilledConstant(biasShape, 0);

  // A convolution adds up the elements of each window. Long windows can be slow or inexact, so a
  // row may be cut into several. Further convolutions then add up the sums of these windows, until
  // each row has a single sum.
  const uint32_t maxWindow = GetMaxWindow(dims);
  do {
    sums = SumWindows(builder_, sums, maxWindow, /*elementType=*/result, zeroBias);
  } while (sums->shape[Dimensions::W] != 1);

  // The pass that calls this visitor reshapes the sums to the extents of the layer's result.
  results.push_back(sums);
}

void Rephraser::VisitMeanLayer(const MeanLayer& layer) { PoolRows<AvgPool2DLayer>(layer); }
void Rephraser::VisitReduceMaxLayer(const ReduceMaxLayer& layer) {
  PoolRows<MaxPool2DLayer>(layer);
}

// Replaces a reduction, such as a mean, with a pool of kind T. First reshapes the input to an image
// whose width consists of exactly the reduced axes. Each window of the pool is then a whole row.
template <typename T>
void Rephraser::PoolRows(const ReduceBase& layer) {
  Dimensions dims = MergeReducedAxesIntoWidth(layer);
  if (dims.empty()) return;
  Tensor* rows = Reshape(builder_, layer.GetInput(0), dims);
  const NNSize row{.width = std::exchange(dims[Dimensions::W], 1), .height = 1};
  Finish(builder_.Create<T>(WithDims(layer.GetOutput()->shape, dims), rows, row, row, NNPadding()));
}

}  // namespace quiren::qir
