#include "proprietary/backends/zuna/FullyConnected.h"

namespace quiren::zuna {

using qir::Dimensions;
using qir::Shape;

bool IsFullWindowConv(const qir::Conv2DBase& layer, uint32_t limit) {
  constexpr NNSize kOne{1, 1};
  const Shape& input = layer.GetInput(0)->shape;
  if (layer.HasDynamicWeight() || layer.dilationRate != kOne || layer.stride != kOne ||
      layer.padding.IsNonZero() || input.type != layer.GetOutput()->shape.type) {
    return false;
  }
  const auto picture = TryNormalizeTo4D(input), window = TryNormalizeTo4D(layer.GetInput(1)->shape);
  if (!picture || !window || picture->IsDynamic()) return false;
  const uint32_t channels = (*picture)[Dimensions::C];
  const auto count = window->GetNumElements64();
  const uint64_t products = count ? *count / (*window)[Dimensions::N] : limit;
  return (*picture)[Dimensions::H] == (*window)[Dimensions::H] &&
         (*picture)[Dimensions::W] == (*window)[Dimensions::W] && products < limit &&
         picture->GetNumElements64() == products && (channels == products || channels % 16 == 0);
}

qir::LayerPtr<qir::FullyConnectedLayer> CreateEquivalentFullyConnected(
    qir::Context& context, const qir::Conv2DBase& layer) {
  const auto& filter = static_cast<const qir::Constant&>(*layer.GetInput(1));
  const Shape& output = layer.GetOutput()->shape;
  const uint32_t outputs = filter.shape[Dimensions::N];
  Shape weights = filter.shape;
  weights.SetDimensions({outputs, filter.shape.GetNumElements() / outputs});
  Shape result = output;
  result.SetDimensions({1, 1, output[Dimensions::N], output[Dimensions::C]});
  return context.CreateLayer<qir::FullyConnectedLayer>(
      result, {layer.GetInput(0), context.CreateConstant(weights, filter.data), layer.GetInput(2)});
}

void ConnectConvolutions(qir::Graph& graph,
                         llvm::function_ref<bool(const qir::Conv2DLayer&)> isCandidate,
                         llvm::function_ref<bool(qir::FullyConnectedLayer&)> canRun) {
  for (auto position = graph.begin(); position != graph.end();) {
    qir::Layer& layer = *position++;
    const auto* convolution = layer.As<qir::Conv2DLayer>();
    if (!convolution || !isCandidate(*convolution)) continue;
    auto connected = CreateEquivalentFullyConnected(graph.GetContext(), *convolution);
    if (!canRun(*connected)) continue;
    connected->origin = layer.origin;
    qir::Tensor* result = graph.InsertBefore(PositionOf(&layer), std::move(connected))->GetOutput();
    layer.GetOutput()->ReplaceAllUsesWith(result);
    graph.Erase(&layer);
  }
}

Shape MakeFullyConnectedInput4DType(const qir::FullyConnectedLayer& layer) {
  const Dimensions& output = layer.GetOutput()->shape;
  Shape result = layer.GetInput(0)->shape;
  const bool isBatchOpen = !result.empty() && result[0] == qir::kDynamic;
  result.SetDimensions({isBatchOpen ? qir::kDynamic : output[output.GetRank() - 2], 1, 1,
                        layer.GetInput(1)->shape[1]});
  return result;
}

}  // namespace quiren::zuna
