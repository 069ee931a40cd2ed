#include "proprietary/backends/zuna/InputMapper.h"

#include <algorithm>

namespace quiren::zuna {
namespace {

// Returns how many operands hold data. They come before all other operands.
uint32_t CountInputs(const qir::Layer& layer) {
  using namespace qir;  // NOLINT: twenty kinds
  if (layer.Is<FullyConnectedLayer>()) return layer.HasDynamicWeight() ? 2 : 1;
  if (layer.Is<SpaceToBatchLayer>()) return 2;  // the block sizes, too
  if (layer.Is<BboxTransformLayer, BoxNmsLimitLayer, ConcatLayer, CustomBase, FillLayer,
               GatherLayer, GenerateProposalsLayer, HeatmapMaxKeyLayer, LSTMLayer, PackLayer,
               PowLayer, QLSTMLayer, QLSTMV2Layer, RoiAlignLayer, SelectLayer, StoreLayer,
               TileLayer, UnknownLayer>()) {
    return layer.GetNumInputs();
  }
  return std::min(layer.GetNumInputs(), 1u);
}

}  // namespace

llvm::SmallVector<qir::Tensor*, 4> InputMapper::GetInputs(const qir::Layer& layer) {
  if (const auto* composite = layer.As<qir::CompositeLayer>()) {
    if (composite->layers.empty()) return {};
    return GetInputs(composite->layers.front());
  }
  if (layer.Is<qir::TwoOperandLayer>()) {
    const auto& operation = static_cast<const qir::TwoOperandLayer&>(layer);
    return {operation.GetFirstInput(), operation.GetSecondInput()};
  }
  auto inputs = layer.GetInputTensors();
  inputs.resize(CountInputs(layer));
  return inputs;
}

}  // namespace quiren::zuna
