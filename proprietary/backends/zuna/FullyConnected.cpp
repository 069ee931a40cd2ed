#include "proprietary/backends/zuna/FullyConnected.h"

namespace quiren::zuna {

using qir::Dimensions;
using qir::Shape;

namespace {

// Operands of convolutions and fully connected layers.
enum Operand : uint32_t { kInput, kFilter, kBias };

}  // namespace

// Returns whether the convolution could run as a fully connected layer, which computes each output
// from the whole feature map: its window must be as large as its input, and it must add up fewer
// than `limit` products for each output. The limit depends on the accelerator.
bool IsFullWindowConv(const qir::Conv2DBase& layer, uint32_t limit) {
  constexpr NNSize kOne{1, 1};
  const Shape& input = layer.GetInput(kInput)->shape;
  const bool isPlain =
      layer.dilationRate == kOne && layer.stride == kOne && !layer.padding.IsNonZero();
  if (!isPlain || layer.HasDynamicWeight() || input.type != layer.GetOutput()->shape.type) {
    return false;
  }
  const auto image = TryNormalizeTo4D(input),
             filter = TryNormalizeTo4D(layer.GetInput(kFilter)->shape);
  if (!image || !filter || image->IsDynamic()) return false;

  // Each output adds up one product for each of its weights.
  const auto numWeights = filter->GetNumElements64();
  if (!numWeights) return false;
  const uint64_t productsPerOutput = *numWeights / (*filter)[Dimensions::N];
  if (productsPerOutput >= limit) return false;

  // The window must be as large as the input, which must be a single image.
  const bool coversInput = (*image)[Dimensions::H] == (*filter)[Dimensions::H] &&
                           (*image)[Dimensions::W] == (*filter)[Dimensions::W] &&
                           image->GetNumElements64() == productsPerOutput;
  if (!coversInput) return false;

  // The fully connected layer reads the whole feature map as the channels of one pixel. Several
  // pixels must therefore lie side by side in memory, as they do with a multiple of 16 channels.
  const uint32_t channels = (*image)[Dimensions::C];
  const bool hasOnePixel = channels == productsPerOutput;
  return hasOnePixel || channels % 16 == 0;
}

// Creates the fully connected layer that computes the same as this convolution, whose filter is as
// large as its input. The filter's data stays as it is, and only gets two extents instead of four.
qir::LayerPtr<qir::FullyConnectedLayer> CreateEquivalentFullyConnected(
    qir::Context& context, const qir::Conv2DBase& layer) {
  const auto& filter = static_cast<const qir::Constant&>(*layer.GetInput(kFilter));
  const uint32_t outputs = filter.shape[Dimensions::N];
  const uint32_t weightsPerOutput = filter.shape.GetNumElements() / outputs;
  Shape weights = filter.shape;
  weights.SetDimensions({outputs, weightsPerOutput});

  // The convolution's result has the extents (batch, 1, 1, outputs). A fully connected layer has
  // the batch as the last but one extent.
  const Shape& output = layer.GetOutput()->shape;
  Shape result = output;
  result.SetDimensions({1, 1, output[Dimensions::N], output[Dimensions::C]});
  return context.CreateLayer<qir::FullyConnectedLayer>(
      result, {layer.GetInput(kInput), context.CreateConstant(weights, filter.data),
               layer.GetInput(kBias)});
}

// Replaces convolutions whose filter is as large as their input by fully connected layers, which
// compute the same. `isCandidate` finds such convolutions, and `canRun` tells whether the
// accelerator can run the new layer.
void ReplaceConvsByFullyConnected(qir::Graph& graph,
                                  llvm::function_ref<bool(const qir::Conv2DLayer&)> isCandidate,
                                  llvm::function_ref<bool(qir::FullyConnectedLayer&)> canRun) {
  for (auto position = graph.begin(); position != graph.end();) {
    qir::Layer& layer = *position++;
    const auto* convolution = layer.As<qir::Conv2DLayer>();
    if (!convolution || !isCandidate(*convolution)) continue;

    auto fullyConnected = CreateEquivalentFullyConnected(graph.GetContext(), *convolution);
    if (!canRun(*fullyConnected)) continue;

    // Put the new layer in the place of the convolution.
    fullyConnected->origin = layer.origin;  // the operation of the model that it computes
    qir::Tensor* result =
        graph.InsertBefore(PositionOf(&layer), std::move(fullyConnected))->GetOutput();
    layer.GetOutput()->ReplaceAllUsesWith(result);
    graph.Erase(&layer);
  }
}

// Returns the type of the layer's input with the extents (batch, 1, 1, inputs), as commands read
// it: a single pixel for each row of the result, with all inputs as its channels. The input itself
// can have other extents.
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
