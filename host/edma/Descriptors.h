#pragma once

#include <fmt/core.h>

#include <array>
#include <cstddef>
#include <cstdint>

#include "host/edma/Mover.h"
#include "quiren/proprietary/edma/Descriptor2.h"

namespace quiren::host::edma {

// The kinds of descriptors of EDMA 3.0. The lowest byte of the first word tells which kind it is.
enum class Code : uint8_t {
  kBasic = 0xA0,
  kThreeToFour = 0xA1,
  kSemaphores = 0xA2,
  kTwoPlanes = 0xA5,
  kExtended = 0xAF
};
// A descriptor of EDMA 3.0. A shorter one has zeros behind it.
using Words = std::array<uint32_t, 64>;
// Returns the size of a descriptor in bytes, or 0 for an unknown kind.
size_t GetSize(Code code);

// Execute a descriptor of EDMA 3.0, which isn't kSemaphores, or one of EDMA 2.x. They refuse
// descriptors with values whose meaning isn't known.
void Execute(const Words& descriptor, Mover& mover);
void Execute(const edma2::Descriptor& descriptor, Mover& mover);

// Refuses two planes that don't make an image: `singles` has a byte for each pixel, `pairs` has two
// bytes for two columns and two rows.
inline void CheckPlanes(const Walk& singles, const Walk& pairs) {
  if (singles.z != 1 || pairs.z != 1 || singles.x % 2 != 0 || singles.x != pairs.x ||
      singles.y != 2 * pairs.y) {
    Refuse(fmt::format("planes of {} x {} x {} and {} x {} x {} make no picture", singles.x,
                       singles.y, singles.z, pairs.x, pairs.y, pairs.z));
  }
}

// Returns a walk that goes through each row of pairs twice, since two rows of pixels share it.
inline Walk RepeatRows(const Walk& pairs) {
  return {pairs.address, pairs.x, 2, pairs.y, 0, pairs.rowDistance};
}

}  // namespace quiren::host::edma
