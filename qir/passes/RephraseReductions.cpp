#include "qir/LayerQueries.h"
#include "qir/Rewrite.h"
#include "qir/passes/Rephraser.h"

namespace quiren::qir {
namespace {

// The input as a picture whose rows are what is reduced. No axes when others lie between those that
// are.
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

// A convolution by ones: the mean times the number of elements wouldn't keep whole numbers whole.
void Rephraser::VisitSumLayer(const SumLayer& layer) {
  constexpr uint32_t kMostElements = 1 << 16;  // a float that adds up more may miss small ones
  const Shape& result = layer.GetOutput()->shape;
  Dimensions dims = FindRows(layer);
  if (dims.empty() || !IsFloat(result.type) || dims[Dimensions::W] > kMostElements) return;
  Tensor* rows = Reshape(builder_, layer.GetInput(0), dims);
  const uint32_t width = std::exchange(dims[Dimensions::W], 1), channels = dims[Dimensions::C];
  Tensor* ones = builder_.context.CreateFilledConstant({result.type, {1, 1, width, channels}}, 1);
  Tensor* bias = builder_.context.CreateFilledConstant({result.type, {channels}}, 0);
  Finish(builder_.Create<DepthwiseConv2DLayer>(WithDims(result, dims), {rows, ones, bias},
                                               NNSize{1, 1}, NNPadding(), NNSize{1, 1}),
         result);
}

void Rephraser::VisitMeanLayer(const MeanLayer& layer) { PoolRows<AvgPool2DLayer>(layer); }
void Rephraser::VisitReduceMaxLayer(const ReduceMaxLayer& layer) {
  PoolRows<MaxPool2DLayer>(layer);
}

template <typename T>
void Rephraser::PoolRows(const ReduceBase& layer) {
  Dimensions dims = FindRows(layer);
  if (dims.empty()) return;
  Tensor* rows = Reshape(builder_, layer.GetInput(0), dims);
  const NNSize row{.width = std::exchange(dims[Dimensions::W], 1), .height = 1};
  Finish(builder_.Create<T>(WithDims(layer.GetOutput()->shape, dims), rows, row, row, NNPadding()),
         layer.GetOutput()->shape);
}

}  // namespace quiren::qir
