#pragma once

#include <fmt/core.h>

#include <array>
#include <cstddef>
#include <cstdint>

#include "host/edma/Mover.h"
#include "quiren/proprietary/edma/Descriptor2.h"

namespace quiren::host::edma {

// Of EDMA 3.0. The code is the lowest byte of the first word.
enum class Code : uint8_t {
  kBasic = 0xA0,
  kThreeToFour = 0xA1,
  kSemaphores = 0xA2,
  kTwoPlanes = 0xA5,
  kExtended = 0xAF
};
using Words = std::array<uint32_t, 64>;  // zeros behind a shorter descriptor
size_t GetSize(Code code);               // in bytes; 0 for one that is unknown

// These refuse whatever isn't known to do something.
void Execute(const Words& descriptor, Mover& mover);  // any but kSemaphores
void Execute(const edma2::Descriptor& descriptor, Mover& mover);

// Of a picture in two planes, a single byte for each pixel and a pair for two columns and two rows.
inline void CheckPlanes(const Walk& singles, const Walk& pairs) {
  if (singles.z != 1 || pairs.z != 1 || singles.x % 2 != 0 || singles.x != pairs.x ||
      singles.y != 2 * pairs.y) {
    Refuse(fmt::format("planes of {} x {} x {} and {} x {} x {} make no picture", singles.x,
                       singles.y, singles.z, pairs.x, pairs.y, pairs.z));
  }
}

// Goes through each row of pairs twice.
inline Walk RepeatRows(const Walk& pairs) {
  return {pairs.address, pairs.x, 2, pairs.y, 0, pairs.rowDistance};
}

}  // namespace quiren::host::edma
