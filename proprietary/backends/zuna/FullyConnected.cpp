#include "proprietary/backends/zuna/FullyConnected.h"

namespace quiren::zuna {

using qir::Dimensions;
using qir::Shape;

namespace {

// Operands of convolutions and fully connected layers.
enum Operand : uint32_t { kInput, kFilter, kBias };

}  // namespace

bool IsFullWindowConv(const qir::Conv2DBase& layer, uint32_t limit) {
  constexpr NNSize kOne{1, 1};
  const Shape& input = layer.GetInput(kInput)->shape;
  if (layer.HasDynamicWeight() || layer.dilationRate != kOne || layer.stride != kOne ||
      layer.padding.IsNonZero() || input.type != layer.GetOutput()->shape.type) {
    return false;
  }
  const auto image = TryNormalizeTo4D(input),
             filter = TryNormalizeTo4D(layer.GetInput(kFilter)->shape);
  if (!image || !filter || image->IsDynamic()) return false;

  const uint32_t channels = (*image)[Dimensions::C];
  const auto numWeights = filter->GetNumElements64();
  const uint64_t products = numWeights ? *numWeights / (*filter)[Dimensions::N] : limit;
  // The fully connected layer reads the whole feature map as the channels of one pixel. Several
  // pixels must therefore lie side by side in memory, which they only do with a multiple of 16
  // channels.
  return (*image)[Dimensions::H] == (*filter)[Dimensions::H] &&
         (*image)[Dimensions::W] == (*filter)[Dimensions::W] && products < limit &&
         image->GetNumElements64() == products && (channels == products || channels % 16 == 0);
}

qir::LayerPtr<qir::FullyConnectedLayer> CreateEquivalentFullyConnected(
    qir::Context& context, const qir::Conv2DBase& layer) {
  const auto& filter = static_cast<const qir::Constant&>(*layer.GetInput(kFilter));
  const Shape& output = layer.GetOutput()->shape;
  const uint32_t outputs = filter.shape[Dimensions::N];
  Shape weights = filter.shape;
  weights.SetDimensions({outputs, filter.shape.GetNumElements() / outputs});
  Shape result = output;
  result.SetDimensions({1, 1, output[Dimensions::N], output[Dimensions::C]});
  return context.CreateLayer<qir::FullyConnectedLayer>(
      result, {layer.GetInput(kInput), context.CreateConstant(weights, filter.data),
               layer.GetInput(kBias)});
}

void ConnectConvolutions(qir::Graph& graph,
                         llvm::function_ref<bool(const qir::Conv2DLayer&)> isCandidate,
                         llvm::function_ref<bool(qir::FullyConnectedLayer&)> canRun) {
  for (auto position = graph.begin(); position != graph.end();) {
    qir::Layer& layer = *position++;
    const auto* convolution = layer.As<qir::Conv2DLayer>();
    if (!convolution || !isCandidate(*convolution)) continue;
    auto fullyConnected = CreateEquivalentFullyConnected(graph.GetContext(), *convolution);
    if (!canRun(*fullyConnected)) continue;
    fullyConnected->origin = layer.origin;
    qir::Tensor* result =
        graph.InsertBefore(PositionOf(&layer), std::move(fullyConnected))->GetOutput();
    layer.GetOutput()->ReplaceAllUsesWith(result);
    graph.Erase(&layer);
  }
}

Shape MakeFullyConnectedInput4DType(const qir::FullyConnectedLayer& layer) {
  const Dimensions& output = layer.GetOutput()->shape;
  Shape result = layer.GetInput(kInput)->shape;
  const bool isBatchDynamic = !result.empty() && result[0] == qir::kDynamic;
  // The batch is the last but one extent of the result. The weights have the extents (outputs,
  // inputs).
  result.SetDimensions({isBatchDynamic ? qir::kDynamic : output[output.GetRank() - 2], 1, 1,
                        layer.GetInput(kFilter)->shape[1]});
  return result;
}

}  // namespace quiren::zuna
