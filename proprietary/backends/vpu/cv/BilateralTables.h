#pragma once

#include <array>
#include <cstdint>

// The bilateral filter replaces each pixel by a weighted mean of the pixels in a window around it.
// The weight of a pixel is a product: one factor falls with the difference to the pixel in the
// middle (the range table), the other with the distance from it (the space table). The DSP reads
// both factors from tables of integers.

namespace quiren::vpu {

// The square root of the smallest normal float. Sigmas must be larger, because the formulas divide
// by their squares. Otherwise, the functions log an error and return a table of zeros.
inline constexpr float kSmallestSigma = 0x1p-63f;

// Returns the range table, that is, the factors that depend on the difference between two pixels.
//
// For pixels of 1 byte (`elementSize`), entry i belongs to a difference of 4 * i, and 1024 stands
// for a factor of 1.
//
// For pixels of 2 bytes, entry 0 is an unsigned scale in units of 1/65536. The DSP multiplies a
// difference by it to get the index of the factor, and 32768 stands for a factor of 1.
std::array<int16_t, 64> MakeRangeTable(uint32_t elementSize, float sigma);

// Returns the space table, that is, the factors for each place in the window, row by row. Their sum
// is about 65535. `diameter` is the width and height of the window, 5 or 9.
std::array<uint16_t, 81> MakeSpaceTable(int32_t diameter, float sigma);

}  // namespace quiren::vpu
