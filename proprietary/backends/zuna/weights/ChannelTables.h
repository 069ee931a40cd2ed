#pragma once

#include <vector>

#include "qir/Layers.h"

// The constants of channel-wise layers and PReLUs, one for each channel.

namespace quiren::zuna {

// Of a layer on integers: the addend as the element-wise stage wants it, in front of its last
// shift. ChannelWiseAdd adds its second operand, ChannelWiseMulAdd its third.
std::vector<int32_t> MakeAddends(const qir::ChannelWiseBase& layer);
// Codes of 8 or 16 bits as they are.
std::vector<int8_t> MakeFactors8(const qir::Constant& constant);
std::vector<int16_t> MakeFactors16(const qir::Constant& constant);
// Of a layer on floats, the bits of halves.
std::vector<uint16_t> MakeHalves(const qir::Constant& constant);

// The real slopes of a PReLU, whose operand has this type and these bytes: a single one, or one a
// channel.
std::vector<float> GetSlopes(const qir::Shape& type, llvm::ArrayRef<uint8_t> bytes);
std::vector<float> GetSlopes(const qir::PReluLayer& layer);
struct SlopeTables {
  std::vector<int32_t> multipliers;
  std::vector<uint8_t> shifts;
};
// For a result of integers.
SlopeTables MakeSlopeTables(const qir::Shape& input, const qir::Shape& output,
                            llvm::ArrayRef<float> slopes);
SlopeTables MakeSlopeTables(const qir::PReluLayer& layer);

}  // namespace quiren::zuna
