#include <unordered_map>

#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/legalization/Rewriter.h"
#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "qir/Graph.h"

// The accelerator reads filters in blocks of outputs, with the taps in between: an order that
// reshapes and transposes can make. The result has the shape of the filter all the same.

namespace quiren::zuna::V1_X {
namespace {

using qir::Dimensions;
using qir::Tensor;

uint32_t GetBlockSize(const Tensor& filter) {
  return GetElementByteSize(filter.shape.type) == 2 ? 16 : 32;
}

Tensor* RepackFilter(qir::GraphBuilder& builder, Tensor* filter) {
  const Dimensions dims = filter->shape;
  const uint32_t block = GetBlockSize(*filter);
  uint32_t outputs = dims[0], taps = dims[1] * dims[2], inputs = dims[3];
  // Bytes of neighbouring inputs go into one element of 16 bits.
  if (block == 32) {
    filter = Reshape(builder, filter, {outputs, taps, inputs / 2, 2});
    filter = Transpose(builder, filter, {0, 3, 1, 2});
    outputs *= 2;
    inputs /= 2;
  }
  filter = Reshape(builder, filter, {outputs / block, block, taps, inputs});
  filter = Transpose(builder, filter, {0, 3, 2, 1});
  filter = Reshape(builder, filter, {outputs / block, inputs / 2, 2, block * taps});
  filter = Transpose(builder, filter, {0, 2, 1, 3});
  return Reshape(builder, filter, dims);
}

}  // namespace

bool DWConv2DDynamicWeightRepackPass::Run(qir::Graph& graph) {
  for (qir::Layer& layer : graph) {
    if (!layer.Is<qir::DepthwiseConv2DLayer>() || !layer.HasDynamicWeight()) continue;
    Tensor* filter = layer.GetInput(1);
    const Dimensions dims = NormalizeTo4D(filter->shape);
    const uint32_t block = GetBlockSize(*filter);
    auto builder = qir::GraphBuilder::Before(graph.GetContext(), layer);
    filter = Reshape(builder, filter, {dims[0], dims[1] * dims[2], dims[3] / block, block});
    filter = Transpose(builder, filter, {0, 2, 1, 3});
    filter = Reshape(builder, filter, dims);
    if (target < compiler::TargetId::ZUNA_2_0) {
      // A copy between the command that writes the filter and the one that reads it.
      qir::Shape few = filter->shape;
      few.SetDimensions({1, 1, 1, 16});
      builder.Create<qir::LoadLayer>(few, filter, NNTesseract{}, NNMultiplier{}, true);
    }
    layer.SetInput(1, filter);
  }
  return true;
}

bool Conv2DDynamicWeightRepackPass::Run(qir::Graph& graph) {
  std::unordered_map<Tensor*, Tensor*> repacked;  // filters may be shared
  for (qir::Layer& layer : graph) {
    if (!layer.Is<qir::Conv2DLayer>() || !layer.HasDynamicWeight()) continue;
    Tensor* filter = layer.GetInput(1);
    Tensor*& result = repacked[filter];
    if (!result) {
      auto builder = qir::GraphBuilder::Before(graph.GetContext(), layer);
      result = RepackFilter(builder, filter);
    }
    layer.SetInput(1, result);
  }
  return true;
}

}  // namespace quiren::zuna::V1_X
