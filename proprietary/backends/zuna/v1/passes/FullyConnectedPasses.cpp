#include "proprietary/backends/zuna/legalization/Constants.h"
#include "proprietary/backends/zuna/v1/ci/FullyConnectedLike.h"
#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "qir/Graph.h"

namespace quiren::zuna::V1_X {

using qir::Constant;
using qir::Shape;
using qir::Tensor;

enum FullyConnectedOperand : uint32_t { kInput, kWeights, kBias };

bool FCLikeConv2DToFCPass::Run(qir::Graph& graph) {
  const auto isCandidate = [&](const qir::Conv2DLayer& layer) {
    return IsFullyConnectedLikeConv(settings.target, layer);
  };
  ConnectConvolutions(graph, isCandidate, settings.questions.fitsBuffers);
  return true;
}

bool FCActZeroSkippingWorkaroundPass::Run(qir::Graph& graph) {
  qir::Context& context = graph.GetContext();
  for (auto position = graph.begin(); position != graph.end();) {
    qir::Layer& layer = *position++;
    const auto* connected = layer.As<qir::FullyConnectedLayer>();
    if (!connected) continue;
    const qir::Dimensions& output = layer.GetOutput()->shape;
    const Constant* weights = AsConstant(layer.GetInput(kWeights));
    const bool hasOneRow = output.GetRank() >= 2 && output[output.GetRank() - 2] == 1;
    if (!weights || !hasOneRow) continue;
    Constant* widened = WidenRows(context, *weights, weights->shape.Back() + 1);
    if (!widened) return false;

    // Make a vector of the input, and append an element that stands for a value other than 0.
    auto builder = qir::GraphBuilder::Before(context, layer);
    Tensor* input = layer.GetInput(kInput);
    const Shape vector = MakeFullyConnectedInput4DType(*connected);
    if (input->shape.Back() != vector.Back()) {
      input = builder.Create<qir::ReshapeLayer>(vector, input)->GetOutput();
    }
    Shape oneElement = NormalizeTypeTo4D(input->shape), joined = oneElement;
    oneElement[3] = 1;
    joined[3] += 1;
    const int32_t zeroPoint = IsAsymmetric(oneElement.type) ? oneElement.GetZeroPoint() : 0;
    Constant* element = context.CreateFilledConstant(oneElement, zeroPoint + 1);
    if (!element) return false;
    input = builder.Create<qir::ConcatLayer>(joined, {input, element}, /*axis=*/3u)->GetOutput();

    const qir::Layer* result = builder.Create<qir::FullyConnectedLayer>(
        layer.GetOutput()->shape, {input, widened, layer.GetInput(kBias)});
    layer.GetOutput()->ReplaceAllUsesWith(result->GetOutput());
    graph.Erase(&layer);
  }
  return true;
}

}  // namespace quiren::zuna::V1_X
