#include "proprietary/backends/zuna/legalization/Constants.h"
#include "proprietary/backends/zuna/v1/ci/FullyConnectedLike.h"
#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "qir/Graph.h"

namespace quiren::zuna::V1_X {

using qir::Constant;
using qir::Shape;
using qir::Tensor;

enum FullyConnectedOperand : uint32_t { kInput, kWeights, kBias };

// Replaces convolutions by fully connected layers where it can. The filter must cover the whole
// image, and the new layer must fit the accelerator's buffers.
bool FCLikeConv2DToFCPass::Run(qir::Graph& graph) {
  const auto isCandidate = [&](const qir::Conv2DLayer& layer) {
    return IsFullyConnectedLikeConv(settings.target, layer);
  };
  ReplaceConvsByFullyConnected(graph, isCandidate, settings.questions.fitsBuffers);
  return true;
}

// Returns the tensor that the layer reads, with all values for one result row along the last axis.
// Reshapes the tensor if these values lie along several axes, as in an image.
static Tensor* FlattenInput(qir::GraphBuilder& builder, const qir::FullyConnectedLayer& layer) {
  Tensor* input = layer.GetInput(kInput);
  const Shape vector = MakeFullyConnectedInput4DType(layer);
  const bool isVector = input->shape.Back() == vector.Back();
  return isVector ? input : builder.Create<qir::ReshapeLayer>(vector, input)->GetOutput();
}

// Returns a tensor like `vector` with a single element, which isn't 0. Returns nullptr if it can't
// be created.
static Constant* CreateNonZeroElement(qir::Context& context, const Shape& vector) {
  Shape element = NormalizeTypeTo4D(vector);
  element[qir::Dimensions::C] = 1;
  const int32_t zeroPoint = IsAsymmetric(element.type) ? element.GetZeroPoint() : 0;
  return context.CreateFilledConstant(element, zeroPoint + 1);  // the zero point stands for 0
}

// Returns the vector with one more element at its end. The result has four axes, and the last one
// has the elements.
static Tensor* AppendElement(qir::GraphBuilder& builder, Tensor* vector, Constant* element) {
  Shape longerVector = NormalizeTypeTo4D(vector->shape);
  longerVector[qir::Dimensions::C] += 1;
  return builder.Create<qir::ConcatLayer>(longerVector, {vector, element}, /*axis=*/3u)
      ->GetOutput();
}

// ZUNA 1.5 needs an input with an element that isn't 0. Returns a layer like `layer`, but with such
// an element at the end of its input. The weights of this element are 0, so the results stay the
// same. Returns nullptr if the layer can't be created.
static qir::Layer* CreateWithNonZeroElement(qir::Context& context,
                                            qir::FullyConnectedLayer& layer) {
  // There is a row of weights for each output. Each row gets a 0 at its end.
  const Constant& weights = *AsConstant(layer.GetInput(kWeights));
  const uint32_t longerRow = weights.shape.Back() + 1;
  Constant* longerWeights = WidenRows(context, weights, longerRow);
  if (!longerWeights) return nullptr;

  auto builder = qir::GraphBuilder::Before(context, layer);
  Tensor* input = FlattenInput(builder, layer);
  Constant* element = CreateNonZeroElement(context, input->shape);
  if (!element) return nullptr;

  Tensor* longerInput = AppendElement(builder, input, element);
  return builder.Create<qir::FullyConnectedLayer>(
      layer.GetOutput()->shape, {longerInput, longerWeights, layer.GetInput(kBias)});
}

// Returns whether an element that isn't 0 must be appended to the layer's input, so that the input
// never consists of zeros only. Only layers with a batch of 1 need this. The batch is the last axis
// but one of the output.
static bool NeedsNonZeroElement(const qir::FullyConnectedLayer& layer) {
  if (!AsConstant(layer.GetInput(kWeights))) return false;  // ZUNA 1.5 needs constants
  const qir::Dimensions& output = layer.GetOutput()->shape;
  return output.GetRank() >= 2 && output[output.GetRank() - 2] == 1;
}

// ZUNA 1.5 skips the zeros in the input of a fully connected layer, but must not skip all of
// it. So this appends an element that isn't 0 to the input if the batch is 1. The weights of this
// element are 0, so that the results stay the same.
bool FCActZeroSkippingWorkaroundPass::Run(qir::Graph& graph) {
  for (auto position = graph.begin(); position != graph.end();) {
    qir::Layer& layer = *position++;
    auto* connected = layer.As<qir::FullyConnectedLayer>();
    if (!connected || !NeedsNonZeroElement(*connected)) continue;

    const qir::Layer* replacement = CreateWithNonZeroElement(graph.GetContext(), *connected);
    if (!replacement) return false;
    layer.GetOutput()->ReplaceAllUsesWith(replacement->GetOutput());
    graph.Erase(&layer);
  }
  return true;
}

}  // namespace quiren::zuna::V1_X
