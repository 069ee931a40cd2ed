#pragma once

#include <vector>

#include "qir/Layers.h"

// Tables for channel-wise layers and PReLUs, with one entry for each channel. They are made from
// constant operands, in the form in which commands read them.

namespace quiren::zuna {

// Returns what an integer ChannelWiseAdd or ChannelWiseMulAdd adds to each channel. The accelerator
// shifts the sum to the right afterwards, so these numbers are shifted to the left beforehand.
std::vector<int32_t> MakeAddends(const qir::ChannelWiseBase& layer);
// Return the factors of an integer ChannelWiseMul or ChannelWiseMulAdd: the elements of the
// constant, unchanged. Elements with more bits than the returned integers lose their upper bits.
std::vector<int8_t> MakeFactors8(const qir::Constant& constant);
std::vector<int16_t> MakeFactors16(const qir::Constant& constant);
// Returns the factors or addends of a layer with float data, as the bits of half-precision numbers.
std::vector<uint16_t> MakeHalfPrecisionTable(const qir::Constant& constant);

// Returns the slopes of a PReLU as real numbers: a single one, or one for each channel. The first
// form takes the shape and the bytes of the constant that holds them.
std::vector<float> GetSlopes(const qir::Shape& shape, llvm::ArrayRef<uint8_t> bytes);
std::vector<float> GetSlopes(const qir::PReluLayer& layer);

// The factors for negative numbers in a PReLU with an integer result. Each is slope * input scale /
// output scale, as a multiplier and a shift to the right. The accelerator always shifts by 11 bits
// for 8-bit results, and by 19 bits for others. `shifts` only has the bits beyond these.
struct SlopeTables {
  std::vector<int32_t> multipliers;
  std::vector<uint8_t> shifts;
};
SlopeTables MakeSlopeTables(const qir::Shape& input, const qir::Shape& output,
                            llvm::ArrayRef<float> slopes);
SlopeTables MakeSlopeTables(const qir::PReluLayer& layer);

}  // namespace quiren::zuna
