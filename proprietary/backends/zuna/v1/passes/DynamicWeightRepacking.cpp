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

// Returns how many weights of different channels lie side by side in the new order: as many as take
// 32 bytes. In an 8-bit filter that isn't depthwise, they belong to 2 input channels of 16 outputs.
uint32_t GetBlockSize(const Tensor& filter) {
  return GetElementByteSize(filter.shape.type) == 2 ? 16 : 32;
}

// Adds layers that bring a filter from the order (output, tap, input) into the order in which the
// accelerator reads it, and returns the result. A tap is a pixel of the filter's window. The new
// order has blocks of outputs, whose weights lie side by side for each input and tap. In each
// block, the even inputs come before the odd ones. Only filters that the network computes need
// these layers: constant ones are reordered while compiling.
Tensor* RepackFilter(qir::GraphBuilder& builder, Tensor* filter) {
  const Dimensions& dims = filter->shape;
  const uint32_t block = GetBlockSize(*filter);
  const uint32_t taps = dims[Dimensions::H] * dims[Dimensions::W];
  uint32_t outputs = dims[Dimensions::N], inputs = dims[Dimensions::C];

  const bool is8Bit = block == 32;
  if (is8Bit) {
    // The accelerator reads the weights of two neighbouring inputs as one unit of 16 bits. This
    // puts the two side by side, as if they belonged to two outputs: from the order
    // (outputs, taps, pairs of inputs, 2) to (outputs, 2, taps, pairs of inputs).
    filter = Reshape(builder, filter, {outputs, taps, inputs / 2, 2});
    filter = Transpose(builder, filter, {0, 3, 1, 2});
    outputs *= 2;
    inputs /= 2;
  }

  // Exchange the axes: from (blocks, block, taps, inputs) to (blocks, inputs, taps, block).
  const uint32_t blocks = outputs / block;
  filter = Reshape(builder, filter, {blocks, block, taps, inputs});
  filter = Transpose(builder, filter, {0, 3, 2, 1});

  // Put the even inputs before the odd ones: from (blocks, pairs of inputs, 2, weights of an input)
  // to (blocks, 2, pairs of inputs, weights of an input).
  filter = Reshape(builder, filter, {blocks, inputs / 2, 2, block * taps});
  filter = Transpose(builder, filter, {0, 2, 1, 3});
  return Reshape(builder, filter, dims);
}

// Adds layers that bring a computed depthwise filter from the order (taps, channels) into the order
// in which the accelerator reads it: (blocks of channels, taps, channels of the block). Returns the
// result.
Tensor* RepackDepthwiseFilter(qir::GraphBuilder& builder, Tensor* filter) {
  const Dimensions dims = NormalizeTo4D(filter->shape);
  const uint32_t taps = dims[Dimensions::H] * dims[Dimensions::W];
  const uint32_t block = GetBlockSize(*filter), blocks = dims[Dimensions::C] / block;
  filter = Reshape(builder, filter, {dims[Dimensions::N], taps, blocks, block});
  filter = Transpose(builder, filter, {0, 2, 1, 3});
  return Reshape(builder, filter, dims);
}

}  // namespace

// If the network computes the filter of a depthwise convolution, inserts layers that bring it into
// the order in which the accelerator reads it: all taps of some channels, then those of the next
// ones.
bool DWConv2DDynamicWeightRepackPass::Run(qir::Graph& graph) {
  for (qir::Layer& layer : graph) {
    if (!layer.Is<qir::DepthwiseConv2DLayer>() || !layer.HasDynamicWeight()) continue;
    auto builder = qir::GraphBuilder::Before(graph.GetContext(), layer);
    Tensor* filter = RepackDepthwiseFilter(builder, layer.GetInput(kFilter));
    if (target < compiler::TargetId::ZUNA_2_0) {
      // ZUNA 1.5 and 1.7 also get a copy of 16 elements of the filter, which nothing reads. It is
      // volatile, so that no pass removes it.
      qir::Shape small = filter->shape;
      small.SetDimensions({1, 1, 1, 16});
      builder.Create<qir::LoadLayer>(small, filter, NNTesseract{}, NNMultiplier{},
                                     /*volatility=*/true);
    }

    layer.SetInput(kFilter, filter);
  }
  return true;
}

// If the network computes the filter of a convolution, inserts layers that bring it into the order
// in which the accelerator reads it.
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
