#include <unordered_map>

#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/legalization/Rewriter.h"
#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "qir/Graph.h"

// The accelerator reads the weights of a filter in an order of its own, see FilterPacking.h. For
// filters that the network computes, reshapes and transposes make that order. The reordered filter
// keeps the shape of the original one.

namespace quiren::zuna::V1_X {
namespace {

using qir::Dimensions;
using qir::Tensor;

enum ConvolutionOperand : uint32_t { kFilter = 1 };

// Returns how many weights of different channels lie side by side: as many as make 32 bytes. For an
// 8-bit filter that isn't depthwise, these are two input channels of 16 output channels.
uint32_t GetBlockSize(const Tensor& filter) {
  return GetElementByteSize(filter.shape.type) == 2 ? 16 : 32;
}

Tensor* RepackFilter(qir::GraphBuilder& builder, Tensor* filter) {
  const Dimensions dims = filter->shape;
  const uint32_t block = GetBlockSize(*filter);
  uint32_t outputs = dims[0], taps = dims[1] * dims[2], inputs = dims[3];
  const bool is8Bit = block == 32;
  if (is8Bit) {
    // The accelerator reads the weights of two neighbouring input channels as one unit of 16 bits.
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
    Tensor* filter = layer.GetInput(kFilter);
    const Dimensions dims = NormalizeTo4D(filter->shape);
    const uint32_t block = GetBlockSize(*filter);
    auto builder = qir::GraphBuilder::Before(graph.GetContext(), layer);
    filter = Reshape(builder, filter, {dims[0], dims[1] * dims[2], dims[3] / block, block});
    filter = Transpose(builder, filter, {0, 2, 1, 3});
    filter = Reshape(builder, filter, dims);
    if (target < compiler::TargetId::ZUNA_2_0) {
      // These generations need another command between the one that writes the filter and the one
      // that reads it: a small copy that nobody reads.
      qir::Shape small = filter->shape;
      small.SetDimensions({1, 1, 1, 16});
      builder.Create<qir::LoadLayer>(small, filter, NNTesseract{}, NNMultiplier{},
                                     /*volatility=*/true);
    }
    layer.SetInput(kFilter, filter);
  }
  return true;
}

bool Conv2DDynamicWeightRepackPass::Run(qir::Graph& graph) {
  std::unordered_map<Tensor*, Tensor*> repacked;  // several layers may share a filter
  for (qir::Layer& layer : graph) {
    if (!layer.Is<qir::Conv2DLayer>() || !layer.HasDynamicWeight()) continue;
    Tensor* filter = layer.GetInput(kFilter);
    Tensor*& result = repacked[filter];
    if (!result) {
      auto builder = qir::GraphBuilder::Before(graph.GetContext(), layer);
      result = RepackFilter(builder, filter);
    }
    layer.SetInput(kFilter, result);
  }
  return true;
}

}  // namespace quiren::zuna::V1_X
