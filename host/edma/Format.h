#pragma once

#include <cstddef>
#include <cstdint>

namespace quiren::host::edma {

// A way to convert bytes from one or two sources to one or two destinations. Bytes are converted in
// units. A unit is the smallest number of bytes that can be converted by itself. For example, a
// unit of kFloat16ToFloat32 has 2 bytes at the source and 4 at the destination.
struct Format {
  using Bytes = const uint8_t*;

  // The size of a unit, in bytes, in each source and in each destination. The second number is 0 if
  // there is only one source or destination.
  uint8_t from[2];
  uint8_t to[2];
  // Converts `units` units. It is nullptr if bytes are only copied. All pointers are aligned to 4
  // bytes.
  void (*convert)(const Bytes (&from)[2], uint8_t* const (&to)[2], size_t units);
};

inline constexpr size_t kLargestUnit = 16;  // in bytes

extern const Format kCopy;
extern const Format kFloat16ToFloat32, kFloat32ToFloat16;

// kThreeToFourBytes adds a fourth byte, 0, to each pixel of three bytes. kFourToThreeBytes drops
// the fourth byte of each pixel.
extern const Format kThreeToFourBytes, kFourToThreeBytes;

// Convert images in two planes to images with four bytes for each pixel, and back. The first plane
// has a single byte for each pixel. The second plane has a pair of bytes for each square of 2 x 2
// pixels.
//   kPairsAndSinglesToFour  makes each pixel of its single byte, the pair of its square, and a 0;
//                           its first source is the second plane, with each row given twice
//   kFirstOfFour            makes the first plane, of the first byte of each pixel
//   kMiddleOfFour           makes the second plane, of the second and third byte of every second
//                           pixel in a row; the caller gives it only every second row
extern const Format kPairsAndSinglesToFour, kFirstOfFour, kMiddleOfFour;

// kSplitBy2 and kSplitBy4 distribute the bytes of a source to two destinations: 2 or 4 bytes go to
// the first one, the next ones to the second, and so on. kJoinBy2 and kJoinBy4 do the opposite.
extern const Format kSplitBy2, kSplitBy4, kJoinBy2, kJoinBy4;

// Convert the samples of a camera's sensor. Packed, they have 10 or 12 bits without gaps, from the
// lowest bit on, and the even and the odd rows are two sources or destinations. Joined, they have
// 16 bits each, and the samples of each square of 2 x 2 follow one another, row by row.
extern const Format kSplitTo10Bits, kSplitTo12Bits, kJoinFrom10Bits, kJoinFrom12Bits;

}  // namespace quiren::host::edma
