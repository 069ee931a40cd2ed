#pragma once

#include <cstddef>
#include <cstdint>

namespace quiren::host::edma {

// What happens to bytes between source and destination, unit by unit.
struct Format {
  using Bytes = const uint8_t*;

  // How many bytes of each source make how many of each destination; 0 for one that isn't there.
  uint8_t from[2];
  uint8_t to[2];
  // Null for a plain copy. All pointers are aligned to 4 bytes.
  void (*convert)(const Bytes (&from)[2], uint8_t* const (&to)[2], size_t units);
};

inline constexpr size_t kLargestUnit = 16;

extern const Format kCopy;
extern const Format kFloat16ToFloat32, kFloat32ToFloat16;
extern const Format kThreeToFour;  // with a zero
extern const Format kFourToThree;
extern const Format kFirstOfFour;
extern const Format kMiddleOfFour;  // the second and third of every second four
// Pairs, and single bytes of which two share a pair: one, its pair, a zero.
extern const Format kPairsAndSinglesToFour;
// In turn to or from two places, so many bytes each time.
extern const Format kSplitBy2, kSplitBy4, kJoinBy2, kJoinBy4;
// The same for samples of 16 bits, two each time. Those of the two places are packed from the
// lowest bit on.
extern const Format kSplitTo10Bits, kSplitTo12Bits, kJoinFrom10Bits, kJoinFrom12Bits;

}  // namespace quiren::host::edma
