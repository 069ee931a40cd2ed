#pragma once

#include <cstddef>
#include <cstdint>

namespace quiren::host::edma {

// A way to convert bytes between one or two sources and one or two destinations. It works unit by
// unit: the smallest number of bytes that can be converted by themselves. For example, a unit of
// kFloat16ToFloat32 has 2 bytes at the source and 4 at the destination.
struct Format {
  using Bytes = const uint8_t*;

  // The bytes of a unit in each source and each destination. The second is 0 if there is only one.
  uint8_t from[2];
  uint8_t to[2];
  // Converts `units` units. nullptr for a plain copy. All pointers are aligned to 4 bytes.
  void (*convert)(const Bytes (&from)[2], uint8_t* const (&to)[2], size_t units);
};

inline constexpr size_t kLargestUnit = 16;  // in bytes

extern const Format kCopy;
extern const Format kFloat16ToFloat32, kFloat32ToFloat16;

// Pixels of three bytes become pixels of four, the last of which is 0, and the other way round.
extern const Format kThreeToFour, kFourToThree;

// Convert images in two planes to pixels of four bytes and back. The first plane has a single byte
// for each pixel, the second one a pair of bytes for two columns and two rows of pixels.
//   kPairsAndSinglesToFour  makes a pixel of a single byte, its pair, and a 0
//   kFirstOfFour            makes the first plane, of the first byte of each pixel
//   kMiddleOfFour           makes the second plane, of two bytes of every second pixel
extern const Format kPairsAndSinglesToFour, kFirstOfFour, kMiddleOfFour;

// kSplit deals out its source to two destinations in turn, 2 or 4 bytes each time. kJoin takes
// bytes from two sources in turn.
extern const Format kSplitBy2, kSplitBy4, kJoinBy2, kJoinBy4;

// Do the same with the samples of a camera's sensor, two each time. The one side has samples of 16
// bits. The two others have samples of 10 or 12 bits, packed without gaps from the lowest bit on.
extern const Format kSplitTo10Bits, kSplitTo12Bits, kJoinFrom10Bits, kJoinFrom12Bits;

}  // namespace quiren::host::edma
