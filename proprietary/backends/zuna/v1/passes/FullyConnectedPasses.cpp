#include "proprietary/backends/zuna/legalization/Constants.h"
#include "proprietary/backends/zuna/v1/ci/FullyConnectedLike.h"
#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "qir/Graph.h"

namespace quiren::zuna::V1_X {

using qir::Constant;
using qir::Shape;
using qir::Tensor;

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
    const Constant* weights = AsConstant(layer.GetInput(1));
    if (!weights || output.GetRank() < 2 || output[output.GetRank() - 2] != 1) continue;
    Constant* widened = WidenRows(context, *weights, weights->shape.Back() + 1);
    if (!widened) return false;

    auto builder = qir::GraphBuilder::Before(context, layer);
    Tensor* input = layer.GetInput(0);
    const Shape vector = MakeFullyConnectedInput4DType(*connected);
    if (input->shape.Back() != vector.Back()) {
      input = builder.Create<qir::ReshapeLayer>(vector, input)->GetOutput();
    }
    Shape one = NormalizeTypeTo4D(input->shape), joined = one;
    one[3] = 1;
    joined[3] += 1;
    const int32_t zero = IsAsymmetric(one.type) ? one.GetZeroPoint() : 0;
    Constant* element = context.CreateFilledConstant(one, zero + 1);
    if (!element) return false;
    input = builder.Create<qir::ConcatLayer>(joined, {input, element}, 3u)->GetOutput();
    const qir::Layer* result = builder.Create<qir::FullyConnectedLayer>(
        layer.GetOutput()->shape, {input, widened, layer.GetInput(2)});
    layer.GetOutput()->ReplaceAllUsesWith(result->GetOutput());
    graph.Erase(&layer);
  }
  return true;
}

}  // namespace quiren::zuna::V1_X
