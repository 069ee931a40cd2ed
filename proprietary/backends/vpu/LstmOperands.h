#pragma once

#include "qir/Layers.h"

// The operands of a QLSTMV2Layer by position.

namespace quiren::vpu {

// The first of four, one a gate: input, forget, cell, output. There is no peephole to the cell
// gate.
inline constexpr uint32_t kWeights = 1, kRecurrentWeights = 5, kPeepholes = 9, kBiases = 12,
                          kNormWeights = 20;
inline constexpr uint32_t kProjection = 16, kProjectionBias = 17, kOutputState = 18,
                          kCellState = 19;

// Many of them are optional.
inline bool HasOperand(const qir::QLSTMV2Layer& layer, uint32_t operand) {
  const qir::Tensor* tensor = layer.GetInput(operand);
  return tensor && !tensor->IsInvalid();
}

}  // namespace quiren::vpu
