#include "proprietary/backends/zuna/FullyConnected.h"

namespace quiren::zuna {

using qir::Dimensions;
using qir::Shape;

namespace {

// Operands of convolutions and fully connected layers.
enum Operand : uint32_t { kInput, kFilter, kBias };

}  // namespace

// Returns whether the window reads neighbouring pixels, moves by one, and stays inside the image.
static bool HasPlainWindow(const qir::Conv2DBase& layer) {
  constexpr NNSize kOne{1, 1};
  return layer.dilationRate == kOne && layer.stride == kOne && !layer.padding.IsNonZero();
}

static bool KeepsElementType(const qir::Layer& layer) {
  return layer.GetInput(kInput)->shape.type == layer.GetOutput()->shape.type;
}

static bool HaveSameHeightAndWidth(const Dimensions& a, const Dimensions& b) {
  return a[Dimensions::H] == b[Dimensions::H] && a[Dimensions::W] == b[Dimensions::W];
}

// Returns whether there are gaps between the pixels of an image in memory. A pixel normally takes
// room for a multiple of 16 channels there.
static bool HasGapsBetweenPixels(const Dimensions& image) {
  constexpr uint32_t kChannelAlignment = 16;
  const uint32_t channels = image[Dimensions::C];
  const bool hasOnePixel = image.GetNumElements64() == channels;
  return !hasOnePixel && channels % kChannelAlignment != 0;
}

// Returns whether the accelerator could run the convolution as a fully connected layer. Each output
// must be a sum over the whole input, with fewer than `limit` weights.
bool IsFullWindowConv(const qir::Conv2DBase& layer, uint32_t limit) {
  if (!HasPlainWindow(layer) || layer.HasDynamicWeight() || !KeepsElementType(layer)) return false;

  const auto input = TryNormalizeTo4D(layer.GetInput(kInput)->shape),
             filter = TryNormalizeTo4D(layer.GetInput(kFilter)->shape);
  if (!input || !filter || input->IsDynamic()) return false;
  const auto numWeights = filter->GetNumElements64();
  if (!numWeights) return false;  // the filter is dynamic or far too large

  // Each output must have a weight for every element of the input. A batch of several images has
  // more elements than an output has weights, so the function returns false for it.
  const uint64_t weightsPerOutput = *numWeights / (*filter)[Dimensions::N];
  const bool coversImage = HaveSameHeightAndWidth(*input, *filter);
  const bool hasWeightForEachElement = input->GetNumElements64() == weightsPerOutput;
  if (!coversImage || !hasWeightForEachElement) return false;

  // A fully connected layer reads its input as one row of numbers, without gaps.
  return weightsPerOutput < limit && !HasGapsBetweenPixels(*input);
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

// Returns the type of the layer's input as commands read it: with the extents (batch, 1, 1,
// inputs). Each row of the result is computed from one pixel, and the channels of this pixel are
// the inputs. In the graph, the layer's input can have other extents.
Shape MakeFullyConnectedInput4DType(const qir::FullyConnectedLayer& layer) {
  const Dimensions& output = layer.GetOutput()->shape;
  Shape result = layer.GetInput(kInput)->shape;
  const bool isBatchDynamic = !result.empty() && result[0] == qir::kDynamic;
  // In `output`, the layer's result, the batch is the last but one extent. The weights have the
  // extents (outputs, inputs).
  result.SetDimensions({isBatchDynamic ? qir::kDynamic : output[output.GetRank() - 2], 1, 1,
                        layer.GetInput(kFilter)->shape[1]});
  return result;
}

}  // namespace quiren::zuna
