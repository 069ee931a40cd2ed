#pragma once

#include <array>
#include <cstdint>

// The weights of the bilateral filter, in whole numbers. All are 0, after a line in the log, for a
// sigma without a square to divide by.

namespace quiren::vpu {

// By the difference of two pixels. For bytes, at every fourth; else the first entry says how
// differences lead to the others, in 65536ths.
std::array<int16_t, 64> MakeRangeTable(uint32_t elementSize, float sigma);

// By the place in the window, row by row. Together they are 65535. The diameter is 5 or 9.
std::array<uint16_t, 81> MakeSpaceTable(int32_t diameter, float sigma);

}  // namespace quiren::vpu
