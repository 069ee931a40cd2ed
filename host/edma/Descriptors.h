#pragma once

#include <fmt/core.h>

#include <array>
#include <cstddef>
#include <cstdint>

#include "host/edma/Mover.h"
#include "quiren/proprietary/edma/Descriptor2.h"

namespace quiren::host::edma {

// The kinds of descriptors of EDMA 3.0. Most descriptors tell the copy engine to copy or convert
// some bytes. The lowest byte of a descriptor's first word is a Code.
enum class Code : uint8_t {
  kBasic = 0xA0,
  kThreeToFourBytes = 0xA1,
  kSemaphores = 0xA2,
  kTwoPlanes = 0xA5,
  kExtended = 0xAF
};
// A descriptor of EDMA 3.0. If it is shorter than 64 words, zeros follow.
using Words = std::array<uint32_t, 64>;
// Returns the size in bytes of descriptors of this kind, or 0 if the kind is unknown.
size_t GetDescriptorSize(Code code);

// Execute a descriptor of EDMA 3.0, or one of EDMA 2.x. They refuse descriptors that ask for
// something unknown. Code::kSemaphores isn't executed here, but by the simulator.
void Execute(const Words& descriptor, Mover& mover);
void Execute(const edma2::Descriptor& descriptor, Mover& mover);

// Refuses an image in two planes if their extents don't fit together. The plane `singles` has one
// byte for each pixel. The plane `pairs` has two bytes for each square of 2 x 2 pixels.
inline void CheckPlanes(const Walk& singles, const Walk& pairs) {
  if (singles.z != 1 || pairs.z != 1 || singles.x % 2 != 0 || singles.x != pairs.x ||
      singles.y != 2 * pairs.y) {
    Refuse(fmt::format("planes of {} x {} x {} and {} x {} x {} make no picture", singles.x,
                       singles.y, singles.z, pairs.x, pairs.y, pairs.z));
  }
}

// Returns a walk that reads each row of `pairs` twice, since a pair of bytes belongs to two rows of
// pixels. In this walk, each row of `pairs` is a plane of 2 rows with a distance of 0 bytes.
inline Walk RepeatRows(const Walk& pairs) {
  return {pairs.address, pairs.x, 2, pairs.y, 0, pairs.rowDistance};
}

}  // namespace quiren::host::edma
