#include "common/Arithmetic.h"
#include "qir/LayerQueries.h"
#include "qir/Rewrite.h"
#include "qir/passes/Rephraser.h"

namespace quiren::qir {
namespace {

// Returns the shape of a picture with the layer's input in which the width is the only axis that is
// reduced. Returns an empty shape if there is none, because an axis that isn't reduced lies between
// others that are.
Dimensions FindRows(const ReduceBase& layer) {
  const Dimensions& input = layer.GetInput(0)->shape;
  const auto axes = CountAxesFromFirst(layer);
  const auto isWrong = [&](int32_t axis) { return static_cast<uint32_t>(axis) >= input.GetRank(); };
  if (axes.empty() || llvm::any_of(axes, isWrong)) return {};
  uint32_t count = 1, width = 1, channels = 1;
  for (uint32_t i = 0; i < input.GetRank(); ++i) {
    const bool isReduced = input[i] != 1 && llvm::is_contained(axes, static_cast<int32_t>(i));
    if (isReduced && channels != 1) return {};
    (isReduced ? width : width == 1 ? count : channels) *= input[i];
  }
  return {1, count, width, channels};
}

}  // namespace

// Adds the elements up by convolutions whose filters are ones. A mean, multiplied by the number of
// elements, would be rounded: the sum of whole numbers might not be a whole number.
void Rephraser::VisitSumLayer(const SumLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  Dimensions dims = FindRows(layer);
  if (dims.empty() || !IsFloat(result.type)) return;
  uint32_t& width = dims[Dimensions::W];
  const uint32_t channels = dims[Dimensions::C];
  // The CPU is fast with windows of up to 25 pixels. It is slow with larger ones, whose filter can
  // be as large as the picture, but that doesn't matter for few elements or a single channel. No
  // window has more than 65,536 elements, since a float that is the sum of more may lose small
  // ones.
  const bool isSmall = channels == 1 || dims.GetNumElements() <= 4096;
  const uint32_t widest = isSmall ? 1 << 16 : 25;
  const auto fill = [&](const Dimensions& extents, float value) {
    return builder_.context.CreateFilledConstant(WithDims(result, extents), value);
  };
  Tensor *sums = Reshape(builder_, layer.GetInput(0), dims), *bias = fill({channels}, 0);
  do {
    const uint32_t window = std::min(width, widest), missing = AlignTo(width, window) - width;
    width = (width + missing) / window;
    // Accelerators don't support long strides. A single window has no use for its stride, so that
    // is 1 then.
    sums = builder_
               .Create<DepthwiseConv2DLayer>(
                   WithDims(result, dims), {sums, fill({1, 1, window, channels}, 1), bias},
                   NNSize{width == 1 ? 1 : window, 1}, NNPadding{.right = missing}, NNSize{1, 1})
               ->GetOutput();
  } while (width != 1);
  results.push_back(sums);
}

void Rephraser::VisitMeanLayer(const MeanLayer& layer) { PoolRows<AvgPool2DLayer>(layer); }
void Rephraser::VisitReduceMaxLayer(const ReduceMaxLayer& layer) {
  PoolRows<MaxPool2DLayer>(layer);
}

// Replaces the reduction by a pool of kind T whose windows are whole rows, see FindRows.
template <typename T>
void Rephraser::PoolRows(const ReduceBase& layer) {
  Dimensions dims = FindRows(layer);
  if (dims.empty()) return;
  Tensor* rows = Reshape(builder_, layer.GetInput(0), dims);
  const NNSize row{.width = std::exchange(dims[Dimensions::W], 1), .height = 1};
  Finish(builder_.Create<T>(WithDims(layer.GetOutput()->shape, dims), rows, row, row, NNPadding()));
}

}  // namespace quiren::qir
