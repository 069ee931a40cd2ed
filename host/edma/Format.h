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

// Formats that convert between two kinds of images:
// - An image in two planes. The plane `singles` has one byte for each pixel. The plane `pairs` has
//   two bytes for each square of 2 x 2 pixels, so two rows of pixels share a row of `pairs`.
// - An image with four bytes for each pixel: its byte of `singles`, its two bytes of `pairs`, and a
//   fourth byte.
//
// kPairsAndSinglesToFour joins the planes, and sets the fourth byte to 0. The first source is
// `pairs`, and the caller must pass each of its rows twice. The second source is `singles`.
// kFirstOfFour gets `singles` from an image with four bytes for each pixel.
// kMiddleOfFour gets `pairs` from every second pixel of each row of such an image. The caller must
// leave out every second row.
extern const Format kPairsAndSinglesToFour, kFirstOfFour, kMiddleOfFour;

// kSplitBy2 and kSplitBy4 distribute the bytes of a source to two destinations: 2 or 4 bytes go to
// the first one, the next ones to the second, and so on. kJoinBy2 and kJoinBy4 do the opposite.
extern const Format kSplitBy2, kSplitBy4, kJoinBy2, kJoinBy4;

// Formats for the samples of a camera's sensor. kSplitTo10Bits and kSplitTo12Bits read samples of
// 16 bits, and write samples of 10 or 12 bits without gaps, from the lowest bit on. The even rows
// of the sensor go to the first destination, and the odd rows to the second one:
//   source              even0 even1 odd0 odd1, even2 even3 odd2 odd3, ...
//   first destination   even0 even1 even2 even3 ...
//   second destination  odd0 odd1 odd2 odd3 ...
// kJoinFrom10Bits and kJoinFrom12Bits do the opposite.
extern const Format kSplitTo10Bits, kSplitTo12Bits, kJoinFrom10Bits, kJoinFrom12Bits;

}  // namespace quiren::host::edma
