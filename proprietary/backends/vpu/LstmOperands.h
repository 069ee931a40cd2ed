#pragma once

#include "qir/Layers.h"

// The operands of a QLSTMV2Layer, by their index. The layer computes one time step of an LSTM.

namespace quiren::vpu {

// The gates that an LSTM computes for each of its cells. Weights, biases and norm weights come as
// four consecutive operands: one for each gate, in the order of this enumeration. The constants
// below name the first of the four operands. For instance, kFirstBias + kCellGate is the bias of
// the cell gate.
enum LstmGate : uint32_t { kInputGate, kForgetGate, kCellGate, kOutputGate, kGates };

inline constexpr uint32_t kLstmInput = 0;
inline constexpr uint32_t kFirstInputWeights = 1;      // for the input of this time step
inline constexpr uint32_t kFirstRecurrentWeights = 5;  // for the output of the previous step
// A peephole has weights for the state of the cell. There are only three of them, for the input
// gate, the forget gate and the output gate.
inline constexpr uint32_t kFirstPeephole = 9;
inline constexpr uint32_t kFirstBias = 12;
// The projection computes the output from the hidden state.
inline constexpr uint32_t kProjection = 16, kProjectionBias = 17;
// The states are what the previous time step has left: its output, and the state of its cells.
inline constexpr uint32_t kOutputState = 18, kCellState = 19;
inline constexpr uint32_t kFirstNormWeights = 20;  // for the normalisation of each gate

// Returns whether the layer has the operand with the index `operand`. Optional ones can be missing.
inline bool HasOperand(const qir::QLSTMV2Layer& layer, uint32_t operand) {
  const qir::Tensor* tensor = layer.GetInput(operand);
  return tensor && !tensor->IsInvalid();
}

}  // namespace quiren::vpu
