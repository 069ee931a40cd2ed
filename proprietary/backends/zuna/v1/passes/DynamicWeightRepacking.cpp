#include <unordered_map>

#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/legalization/Rewriter.h"
#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "qir/Graph.h"

// The accelerator reads the weights of a filter in an order of its own, see FilterPacking.h. If the
// network computes a filter, this file adds transposes and reshapes that bring the weights into
// this order. The last reshape gives the filter its original extents back.

namespace quiren::zuna::V1_X {
namespace {

using qir::Dimensions;
using qir::Tensor;

enum ConvolutionOperand : uint32_t { kFilter = 1 };

// Returns how many channels of a depthwise filter form a block. Their weights for a tap take 32
// bytes.
uint32_t GetBlockSize(const Tensor& filter) {
  return GetElementByteSize(filter.shape.type) == 2 ? 16 : 32;
}

// Divides the filter into these axes, and brings them into another order: the first axis of the
// result is number `order[0]`, and so on.
Tensor* Reorder(qir::GraphBuilder& builder, Tensor* filter, const Dimensions& axes,
                llvm::ArrayRef<int32_t> order) {
  return Transpose(builder, Reshape(builder, filter, axes), order);
}

// Brings a filter from the order (outputs, pixels, units, weights of a unit) into the order
// (outputs, weights of a unit, pixels, units). `axes` has the extents in the old order. A unit
// consists of the 8-bit weights for two neighbouring inputs.
Tensor* PutWeightsOfUnitsBesideOutputs(qir::GraphBuilder& builder, Tensor* filter,
                                       const Dimensions& axes) {
  enum Axis : int32_t { kOutputs, kPixels, kUnits, kWeightsOfUnit };
  return Reorder(builder, filter, axes, {kOutputs, kWeightsOfUnit, kPixels, kUnits});
}

// Brings the weights of a filter from the order (outputs, pixels, units) into the order (blocks of
// 16 outputs, units, pixels, outputs of the block). A unit consists of `unitSize` weights, which
// are for neighbouring inputs and stay together.
Tensor* MakeBlocksOf16Outputs(qir::GraphBuilder& builder, Tensor* filter, uint32_t unitSize) {
  const Dimensions& dims = filter->shape;
  const uint32_t outputs = dims[Dimensions::N], units = dims[Dimensions::C] / unitSize;
  const uint32_t pixels = dims[Dimensions::H] * dims[Dimensions::W];  // of the window

  // If a unit has several weights, first bring the filter into the order (outputs, weights of a
  // unit, pixels, units). The next step can then join the outputs and their weights into one axis.
  if (unitSize > 1) {
    filter = PutWeightsOfUnitsBesideOutputs(builder, filter, {outputs, pixels, units, unitSize});
  }

  // Then divide the outputs into blocks of 16, and exchange the axes `kWeightsOfBlock` and
  // `kUnits`. The axis `kWeightsOfBlock` has `unitSize` weights for each of the 16 outputs.
  enum Axis : int32_t { kBlocks, kWeightsOfBlock, kPixels, kUnits };
  const uint32_t blocks = outputs / 16, weightsOfBlock = 16 * unitSize;
  return Reorder(builder, filter, {blocks, weightsOfBlock, pixels, units},
                 {kBlocks, kUnits, kPixels, kWeightsOfBlock});
}

// Moves the even units of each block before the odd ones. `filter` is in the order that
// MakeBlocksOf16Outputs makes: (blocks, units, pixels, weights).
Tensor* PutEvenUnitsFirst(qir::GraphBuilder& builder, Tensor* filter) {
  const Dimensions& dims = filter->shape;
  const uint32_t blocks = dims[0], units = dims[1], unitWeights = dims[2] * dims[3];
  // Divide the units into pairs of an even and an odd one. Then exchange the second and the third
  // axis: (blocks, pairs, even or odd, weights) becomes (blocks, even or odd, pairs, weights).
  return Reorder(builder, filter, {blocks, units / 2, 2, unitWeights}, {0, 2, 1, 3});
}

// Adds layers that bring the weights of a filter into the order in which the accelerator reads
// them. It reads units of 16 bits: a single weight, or the 8-bit weights of two inputs.
Tensor* RepackFilter(qir::GraphBuilder& builder, Tensor* filter) {
  const bool has16Bits = GetElementByteSize(filter->shape.type) == 2;
  const uint32_t weightsPerUnit = has16Bits ? 1 : 2;
  Tensor* blocks = MakeBlocksOf16Outputs(builder, filter, weightsPerUnit);
  Tensor* repacked = PutEvenUnitsFirst(builder, blocks);
  return Reshape(builder, repacked, filter->shape);
}

// Adds layers that bring a depthwise filter from the order (taps, channels) into the one in which
// the accelerator reads it: (blocks of channels, taps, channels of the block).
Tensor* RepackDepthwiseFilter(qir::GraphBuilder& builder, Tensor* filter) {
  const Dimensions dims = NormalizeTo4D(filter->shape);
  const uint32_t taps = dims[Dimensions::H] * dims[Dimensions::W];
  const uint32_t block = GetBlockSize(*filter), blocks = dims[Dimensions::C] / block;
  filter = Reorder(builder, filter, {dims[Dimensions::N], taps, blocks, block}, {0, 2, 1, 3});
  return Reshape(builder, filter, dims);
}

// Adds a layer that copies 16 elements of the filter. No layer reads this copy. On ZUNA 1.5
// and 1.7, each depthwise filter that the network computes gets such a copy.
void AddUnusedCopy(qir::GraphBuilder& builder, Tensor* filter) {
  qir::Shape copied = filter->shape;
  copied.SetDimensions({1, 1, 1, 16});
  // Volatile, so that the copy stays.
  builder.Create<qir::LoadLayer>(copied, filter, /*offset=*/NNTesseract{},
                                 /*pitchMultiplier=*/NNMultiplier{}, /*volatility=*/true);
}

}  // namespace

// Where the network computes the filter of a depthwise convolution, inserts layers that bring it
// into the order in which the accelerator reads it.
bool DWConv2DDynamicWeightRepackPass::Run(qir::Graph& graph) {
  for (qir::Layer& layer : graph) {
    if (!layer.Is<qir::DepthwiseConv2DLayer>() || !layer.HasDynamicWeight()) continue;
    auto builder = qir::GraphBuilder::Before(graph.GetContext(), layer);
    Tensor* filter = RepackDepthwiseFilter(builder, layer.GetInput(kFilter));
    if (target < compiler::TargetId::ZUNA_2_0) AddUnusedCopy(builder, filter);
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
