#include "proprietary/backends/vpu/passes/Passes.h"
#include "qir/GraphBuilder.h"

namespace quiren::vpu {

using namespace qir;

namespace {

// Returns an 8-bit constant with the extents of `shape` whose elements all stand for `value`. The
// elements are the largest number of the type, 255 steps above the zero point, so the scale is
// value / 255. Returns nullptr if an extent is dynamic or the constant would be too large.
Constant* MakeFactor(Context& context, Shape shape, uint64_t value) {
  const bool isSigned = IsSignedInteger(shape.type);
  shape.quant = QuantInfo(static_cast<float>(value / 255.0), isSigned ? -128 : 0);
  return context.CreateFilledConstant(shape, isSigned ? 127 : 255);
}

}  // namespace

// Replaces each SumLayer with known extents, which adds up all elements along some axes, by a
// MeanLayer and a multiplication by the number of summands. The DSP can compute means, but not
// sums. Returns false if the constant for that number would be too large.
bool GraphAdaptionPass::Run(Graph& graph) {
  for (auto position = graph.begin(); position != graph.end();) {
    Layer& layer = *position++;
    const auto* sum = layer.As<SumLayer>();
    if (!sum) continue;
    Tensor* input = sum->GetInput(0);
    const Shape& sumShape = sum->GetOutput()->shape;
    const auto inputCount = input->shape.GetNumElements64();
    const auto sumCount = sumShape.GetNumElements64();
    if (!inputCount || !sumCount || *sumCount == 0) continue;

    GraphBuilder builder = GraphBuilder::Before(graph.GetContext(), layer);
    const uint64_t summands = *inputCount / *sumCount;
    Constant* factor = MakeFactor(builder.context, sumShape, summands);
    if (!factor) return false;

    // The means are smaller than the sums by the factor `summands`. With a scale that is smaller by
    // the same factor, they lose no digits.
    Shape meanShape = sumShape;
    meanShape.quant = QuantInfo(sumShape.GetScale() / summands, sumShape.GetZeroPoint());
    Tensor* means =
        builder.Create<MeanLayer>(meanShape, {input, /*axes=*/sum->GetInput(1)}, sum->keepDims)
            ->GetOutput();
    Tensor* sums = builder.Create<ElementWiseMulLayer>(sumShape, {means, factor})->GetOutput();
    sum->GetOutput()->ReplaceAllUsesWith(sums);
    graph.Erase(&layer);
  }
  return true;
}

}  // namespace quiren::vpu
