#include "proprietary/backends/zuna/InputMapper.h"

#include <algorithm>

namespace quiren::zuna {
namespace {

// Returns whether the layer is of one of the kinds below. They can have several operands, which all
// count as data. For a TileLayer, for example, these are a tensor and the numbers that say how
// often to repeat it. Must not be called for a TwoOperandLayer: GetInputs handles these itself.
bool HasOnlyDataOperands(const qir::Layer& layer) {
  using namespace qir;  // NOLINT: twenty kinds
  return layer
      .Is<BboxTransformLayer, BoxNmsLimitLayer, ConcatLayer, CustomBase, FillLayer, GatherLayer,
          GenerateProposalsLayer, HeatmapMaxKeyLayer, LSTMLayer, PackLayer, PowLayer, QLSTMLayer,
          QLSTMV2Layer, RoiAlignLayer, SelectLayer, StoreLayer, TileLayer, UnknownLayer>();
}

// Returns how many operands of the layer count as data. They come before all other operands.
// Must not be called for a TwoOperandLayer, whose two operands are both data.
uint32_t CountDataOperands(const qir::Layer& layer) {
  if (layer.Is<qir::FullyConnectedLayer>()) return layer.HasDynamicWeight() ? 2 : 1;
  if (layer.Is<qir::SpaceToBatchLayer>()) return 2;  // the image and the block sizes
  if (HasOnlyDataOperands(layer)) return layer.GetNumInputs();
  return std::min(layer.GetNumInputs(), 1u);
}

}  // namespace

// Returns the operands of a layer that hold data, such as feature maps, as opposed to parameters,
// such as filters. CountDataOperands decides which ones count as data.
llvm::SmallVector<qir::Tensor*, 4> InputMapper::GetInputs(const qir::Layer& layer) {
  // A composite is several layers that run as one operation. Only operands of the first one count.
  if (const auto* composite = layer.As<qir::CompositeLayer>()) {
    if (composite->layers.empty()) return {};
    return GetInputs(composite->layers.front());
  }
  // An operation on two tensors, such as a subtraction, can store its operands in reverse order.
  if (layer.Is<qir::TwoOperandLayer>()) {
    const auto& operation = static_cast<const qir::TwoOperandLayer&>(layer);
    return {operation.GetFirstInput(), operation.GetSecondInput()};
  }
  auto operands = layer.GetInputTensors();
  operands.resize(CountDataOperands(layer));  // drops the parameters behind the data
  return operands;
}

}  // namespace quiren::zuna
