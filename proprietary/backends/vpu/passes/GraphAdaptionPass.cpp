#include "proprietary/backends/vpu/passes/Passes.h"
#include "qir/GraphBuilder.h"

namespace quiren::vpu {

using namespace qir;

namespace {

// Stands for `value`, in the type of the shape.
Constant* MakeFactor(Context& context, Shape shape, uint64_t value) {
  const bool isSigned = IsSignedInteger(shape.type);
  shape.quant = QuantInfo(static_cast<float>(value / 255.0), isSigned ? -128 : 0);
  return context.CreateFilledConstant(shape, isSigned ? 127 : 255);
}

}  // namespace

bool GraphAdaptionPass::Run(Graph& graph) {
  for (auto position = graph.begin(); position != graph.end();) {
    Layer& layer = *position++;
    const auto* sum = layer.As<SumLayer>();
    if (!sum) continue;
    Tensor* input = sum->GetInput(0);
    const Shape& result = sum->GetOutput()->shape;
    const auto count = input->shape.GetNumElements64(), results = result.GetNumElements64();
    if (!count || !results || *results == 0) continue;

    GraphBuilder builder = GraphBuilder::Before(graph.GetContext(), layer);
    const uint64_t summands = *count / *results;
    Constant* factor = MakeFactor(builder.context, result, summands);
    if (!factor) return false;
    // So that means are as fine as their sums.
    Shape mean = result;
    mean.quant = QuantInfo(result.GetScale() / summands, result.GetZeroPoint());
    Tensor* means =
        builder.Create<MeanLayer>(mean, {input, sum->GetInput(1)}, sum->keepDims)->GetOutput();
    Tensor* sums = builder.Create<ElementWiseMulLayer>(result, {means, factor})->GetOutput();
    sum->GetOutput()->ReplaceAllUsesWith(sums);
    graph.Erase(&layer);
  }
  return true;
}

}  // namespace quiren::vpu
