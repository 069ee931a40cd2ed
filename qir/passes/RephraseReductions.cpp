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
Dimensions FindRows(const ReduceBase& layer) {
  const Dimensions& input = layer.GetInput(0)->shape;
  const auto axes = CountAxesFromFirst(layer);
  const auto isWrong = [&](int32_t axis) { return static_cast<uint32_t>(axis) >= input.GetRank(); };
  if (axes.empty() || llvm::any_of(axes, isWrong)) return {};

  // The axes before the reduced ones are merged into the height, the reduced ones into the width,
  // and those behind them into the channels. Axes with the extent 1 are skipped, so `width` is 1
  // until there was a reduced axis, and `channels` is 1 until there was one behind the reduced
  // ones.
  uint32_t height = 1, width = 1, channels = 1;
  for (uint32_t i = 0; i < input.GetRank(); ++i) {
    if (input[i] == 1) continue;
    const bool isReduced = llvm::is_contained(axes, static_cast<int32_t>(i));
    const bool hasReducedBefore = width != 1;
    if (isReduced) {
      if (channels != 1) return {};
      width *= input[i];
    } else if (hasReducedBefore) {
      channels *= input[i];
    } else {
      height *= input[i];
    }
  }
  return {1, height, width, channels};
}

// A sum over the width of a tensor with the extents `dims` is computed by convolutions. Returns how
// many elements one window of such a convolution may add up.
uint32_t GetMaxWindow(const Dimensions& dims) {
  // The CPU is fast with windows of up to 25 pixels. With larger ones it is slow, but that doesn't
  // matter for few elements or a single channel.
  constexpr uint32_t kFastWidth = 25, kFewElements = 4096;
  const bool isSmall = dims[Dimensions::C] == 1 || dims.GetNumElements() <= kFewElements;
  if (!isSmall) return kFastWidth;

  // A float that is the sum of more than 65,536 elements may lose small ones.
  constexpr uint32_t kExactWidth = 1 << 16;
  return kExactWidth;
}

}  // namespace

// Replaces a sum with convolutions whose filters consist of ones, so that each result is the sum of
// a window. A mean, multiplied by the number of elements, would be simpler. But it is rounded, so
// that the sum of whole numbers might not be a whole number.
void Rephraser::VisitSumLayer(const SumLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  Dimensions dims = FindRows(layer);
  if (dims.empty() || !IsFloat(result.type)) return;
  const uint32_t channels = dims[Dimensions::C];
  const uint32_t maxWindow = GetMaxWindow(dims);
  const auto fill = [&](const Dimensions& extents, float value) {
    return builder_.context.CreateFilledConstant(WithDims(result, extents), value);
  };
  Tensor *sums = Reshape(builder_, layer.GetInput(0), dims), *bias = fill({channels}, 0);

  // Each convolution makes `sums` narrower, until the width is 1. `dims` are the extents of `sums`.
  do {
    // Cut the width into windows, of which each becomes one sum. Zeros fill the last window: a
    // width of 60 gives 3 windows of 25 elements, with 15 zeros at the end.
    const uint32_t width = dims[Dimensions::W];
    const uint32_t window = std::min(width, maxWindow);
    const uint32_t missing = AlignTo(width, window) - width;
    const uint32_t numWindows = (width + missing) / window;
    dims[Dimensions::W] = numWindows;
    // If there is only one window, it doesn't move. Its stride is then 1, since some accelerators
    // don't support long strides.
    const uint32_t stride = numWindows == 1 ? 1 : window;
    sums = builder_
               .Create<DepthwiseConv2DLayer>(
                   WithDims(result, dims), {sums, fill({1, 1, window, channels}, 1), bias},
                   NNSize{stride, 1}, NNPadding{.right = missing}, /*dilationRate=*/NNSize{1, 1})
               ->GetOutput();
  } while (dims[Dimensions::W] != 1);
  results.push_back(sums);
}

void Rephraser::VisitMeanLayer(const MeanLayer& layer) { PoolRows<AvgPool2DLayer>(layer); }
void Rephraser::VisitReduceMaxLayer(const ReduceMaxLayer& layer) {
  PoolRows<MaxPool2DLayer>(layer);
}

// Replaces a reduction with a pool of kind T. The input is read as an image whose width is reduced
// (see FindRows), so the windows of the pool are whole rows.
template <typename T>
void Rephraser::PoolRows(const ReduceBase& layer) {
  Dimensions dims = FindRows(layer);
  if (dims.empty()) return;
  Tensor* rows = Reshape(builder_, layer.GetInput(0), dims);
  const NNSize row{.width = std::exchange(dims[Dimensions::W], 1), .height = 1};
  Finish(builder_.Create<T>(WithDims(layer.GetOutput()->shape, dims), rows, row, row, NNPadding()));
}

}  // namespace quiren::qir
