#pragma once

#include "qir/Layers.h"

// The indices of a QLSTMV2Layer's operands.

namespace quiren::vpu {

// Each of these is the first of four consecutive operands, one for each gate: input, forget, cell
// and output. kPeepholes is the first of three, since the cell gate has no peephole.
inline constexpr uint32_t kWeights = 1, kRecurrentWeights = 5, kPeepholes = 9, kBiases = 12,
                          kNormWeights = 20;
inline constexpr uint32_t kProjection = 16, kProjectionBias = 17, kOutputState = 18,
                          kCellState = 19;

// Tells whether an optional operand is present.
inline bool HasOperand(const qir::QLSTMV2Layer& layer, uint32_t operand) {
  const qir::Tensor* tensor = layer.GetInput(operand);
  return tensor && !tensor->IsInvalid();
}

}  // namespace quiren::vpu
