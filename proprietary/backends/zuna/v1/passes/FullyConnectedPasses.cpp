#include "proprietary/backends/zuna/legalization/Constants.h"
#include "proprietary/backends/zuna/v1/ci/FullyConnectedLike.h"
#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "qir/Graph.h"

namespace quiren::zuna::V1_X {

using qir::Constant;
using qir::Shape;
using qir::Tensor;

enum FullyConnectedOperand : uint32_t { kInput, kWeights, kBias };

// Replaces convolutions whose filter covers the whole image by fully connected layers, if these fit
// the accelerator's buffers.
bool FCLikeConv2DToFCPass::Run(qir::Graph& graph) {
  const auto isCandidate = [&](const qir::Conv2DLayer& layer) {
    return IsFullyConnectedLikeConv(settings.target, layer);
  };
  ReplaceConvsByFullyConnected(graph, isCandidate, settings.questions.fitsBuffers);
  return true;
}

// Returns the layer's input as one vector, with an element behind it that isn't 0. ZUNA 1.5 needs
// such an element, see FCActZeroSkippingWorkaroundPass. Returns nullptr if the element can't be
// created.
static Tensor* AppendNonZeroElement(qir::Context& context, qir::GraphBuilder& builder,
                                    const qir::FullyConnectedLayer& layer) {
  Tensor* input = layer.GetInput(kInput);
  const Shape vector = MakeFullyConnectedInput4DType(layer);
  if (input->shape.Back() != vector.Back()) {
    input = builder.Create<qir::ReshapeLayer>(vector, input)->GetOutput();
  }

  // The zero point stands for 0, and the next larger number for something else.
  Shape oneElement = NormalizeTypeTo4D(input->shape), joined = oneElement;
  oneElement[qir::Dimensions::C] = 1;
  const int32_t zeroPoint = IsAsymmetric(oneElement.type) ? oneElement.GetZeroPoint() : 0;
  Constant* element = context.CreateFilledConstant(oneElement, zeroPoint + 1);
  if (!element) return nullptr;

  joined[qir::Dimensions::C] += 1;
  return builder.Create<qir::ConcatLayer>(joined, {input, element}, /*axis=*/3u)->GetOutput();
}

// Appends an element that isn't 0 to the input of fully connected layers with constant weights and
// a single row. ZUNA 1.5 skips elements that are 0, but must not skip all of them. The new element
// gets weights of 0, so that the result stays the same.
bool FCActZeroSkippingWorkaroundPass::Run(qir::Graph& graph) {
  qir::Context& context = graph.GetContext();
  for (auto position = graph.begin(); position != graph.end();) {
    qir::Layer& layer = *position++;
    const auto* connected = layer.As<qir::FullyConnectedLayer>();
    if (!connected) continue;

    // The batch is the last axis but one of the output.
    const qir::Dimensions& output = layer.GetOutput()->shape;
    const Constant* weights = AsConstant(layer.GetInput(kWeights));
    const bool hasOneRow = output.GetRank() >= 2 && output[output.GetRank() - 2] == 1;
    if (!weights || !hasOneRow) continue;

    // Each output gets a weight of 0 for the new element.
    Constant* widenedWeights = WidenRows(context, *weights, weights->shape.Back() + 1);
    if (!widenedWeights) return false;
    auto builder = qir::GraphBuilder::Before(context, layer);
    Tensor* longerInput = AppendNonZeroElement(context, builder, *connected);
    if (!longerInput) return false;

    const qir::Layer* result = builder.Create<qir::FullyConnectedLayer>(
        layer.GetOutput()->shape, {longerInput, widenedWeights, layer.GetInput(kBias)});
    layer.GetOutput()->ReplaceAllUsesWith(result->GetOutput());
    graph.Erase(&layer);
  }
  return true;
}

}  // namespace quiren::zuna::V1_X
