#include "proprietary/backends/zuna/InputMapper.h"

#include <algorithm>

namespace quiren::zuna {
namespace {

// Returns how many of the layer's operands count as data, such as feature maps. These come first.
// The others are parameters, such as filters or axes. For some layers, parameters count as data,
// too.
uint32_t CountInputs(const qir::Layer& layer) {
  using namespace qir;  // NOLINT: twenty kinds
  // The weights of a fully connected layer count as data if the network computes them.
  if (layer.Is<FullyConnectedLayer>()) return layer.HasDynamicWeight() ? 2 : 1;
  if (layer.Is<SpaceToBatchLayer>()) return 2;  // the block sizes, too

  // All operands of these layers count as data. Of any other layer, only the first one does.
  if (layer.Is<BboxTransformLayer, BoxNmsLimitLayer, ConcatLayer, CustomBase, FillLayer,
               GatherLayer, GenerateProposalsLayer, HeatmapMaxKeyLayer, LSTMLayer, PackLayer,
               PowLayer, QLSTMLayer, QLSTMV2Layer, RoiAlignLayer, SelectLayer, StoreLayer,
               TileLayer, UnknownLayer>()) {
    return layer.GetNumInputs();
  }
  return std::min(layer.GetNumInputs(), 1u);
}

}  // namespace

// Returns the operands that hold data, such as feature maps, and leaves out most parameters, such
// as filters.
llvm::SmallVector<qir::Tensor*, 4> InputMapper::GetInputs(const qir::Layer& layer) {
  // The first layer of a composite reads the data.
  if (const auto* composite = layer.As<qir::CompositeLayer>()) {
    if (composite->layers.empty()) return {};
    return GetInputs(composite->layers.front());
  }

  // An operation on two tensors, such as an addition, reads both.
  if (layer.Is<qir::TwoOperandLayer>()) {
    const auto& operation = static_cast<const qir::TwoOperandLayer&>(layer);
    return {operation.GetFirstInput(), operation.GetSecondInput()};
  }

  // Any other layer has its data in the first operands.
  auto inputs = layer.GetInputTensors();
  inputs.resize(CountInputs(layer));
  return inputs;
}

}  // namespace quiren::zuna
