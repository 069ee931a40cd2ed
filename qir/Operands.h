#pragma once

#include <cstdint>

// The positions of operands among the inputs of a layer. Operand 0 is normally the tensor that the
// layer is applied to.

namespace quiren::qir::operands {

// Convolutions and FullyConnectedLayer: the operands with the weights and the bias
inline constexpr uint32_t kWeights = 1, kBias = 2;

// ReduceBase, L2NormLayer and ReverseLayer: the operand that lists the axes to work along. A
// negative one counts from the end.
inline constexpr uint32_t kAxes = 1;

// PReluLayer: the operand with the factors for negative elements
inline constexpr uint32_t kSlope = 1;

// ChannelWiseMulAddLayer: the operands with the factors and the summands, one for each channel or a
// single one for all
inline constexpr uint32_t kFactor = 1, kSummand = 2;

// SelectLayer: the operand that tells where operand 0 is chosen, and not operand 1
inline constexpr uint32_t kCondition = 2;

// InstanceNormLayer and LayerNormLayer: the operands with the factors and the summands that are
// applied after the normalisation
inline constexpr uint32_t kGamma = 1, kBeta = 2;

// TopKLayer: the operand that tells how many elements to find along the last axis
inline constexpr uint32_t kCount = 1;

// GatherLayer: the operand with the positions to take along the layer's `axis`
inline constexpr uint32_t kIndices = 1;

// TransposeLayer: the operand that lists the input's axis for each axis of the result
inline constexpr uint32_t kPermutation = 1;

// TileLayer: the operand that tells how often to repeat the input along each axis
inline constexpr uint32_t kMultiples = 1;

// SliceLayer and StridedSliceLayer: `kBegin` is the operand with the position of the first element
// along each axis. In a SliceLayer, `kSliceSize` tells how many elements to take, and -1 means all
// up to the end. In a StridedSliceLayer, `kSliceStride` is the distance between the elements.
inline constexpr uint32_t kBegin = 1, kSliceSize = 2, kSliceStride = 2;

// PadBase: `kPaddings` is the operand that tells how many elements to add before and behind the
// input along each axis. `kPadValue` is the operand with the value of the added elements, which
// only a PadLayer can have.
inline constexpr uint32_t kPaddings = 1, kPadValue = 2;

// QLSTMV2Layer. Most weights and biases have an operand for each gate: the first one is at the
// position that is given here, and the others follow in the order of `Gate`.
namespace qlstm {
enum Gate : uint32_t { kInputGate, kForgetGate, kCellGate, kOutputGate };
inline constexpr uint32_t kNumGates = 4;
inline constexpr uint32_t kInput = 0, kInputWeights = 1, kRecurrentWeights = 5;
// The weights by which three of the gates multiply the cell state. The cell gate has no such
// weights.
inline constexpr uint32_t kCell2InputWeight = 9, kCell2ForgetWeight = 10, kCell2OutputWeight = 11;
inline constexpr uint32_t kBiases = 12;
inline constexpr uint32_t kProjectionWeights = 16, kProjectionBias = 17;
// What the layer has computed in the step before: its output and the state of its cells
inline constexpr uint32_t kOutputState = 18, kCellState = 19;
inline constexpr uint32_t kNormWeights = 20;
// Positions of the results
inline constexpr uint32_t kNewOutputState = 0, kNewCellState = 1, kOutput = 2;
}  // namespace qlstm

// BatchToSpaceLayer and SpaceToBatchLayer: the operand with the height and width of a block, and
// the one that tells how many rows and columns to remove from the result or to add to the input
inline constexpr uint32_t kBlockSize = 1, kCrops = 2, kBlockPaddings = 2;

}  // namespace quiren::qir::operands
