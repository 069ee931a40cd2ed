#pragma once

#include <array>
#include <cstdint>

// The weights of the bilateral filter, in whole numbers.

namespace quiren::vpu {

// The root of the smallest float. Sigmas have to be above it, so that there is a square to divide
// by; for others all weights are 0, after a line in the log.
inline constexpr float kSmallestSigma = 0x1p-63f;

// By the difference of two pixels. For bytes, at every fourth; else the first entry says how
// differences lead to the others, in 65536ths.
std::array<int16_t, 64> MakeRangeTable(uint32_t elementSize, float sigma);

// By the place in the window, row by row. Together they are 65535. The diameter is 5 or 9.
std::array<uint16_t, 81> MakeSpaceTable(int32_t diameter, float sigma);

}  // namespace quiren::vpu
