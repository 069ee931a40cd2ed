#include "host/edma/Format.h"

#include <cstring>

#include "qir/Float16.h"

namespace quiren::host::edma {
namespace {

using Sources = const Format::Bytes (&)[2];
using Destinations = uint8_t* const (&)[2];

void ToFloats(Sources from, Destinations to, size_t units) {
  Float16::ToFloats(reinterpret_cast<const uint16_t*>(from[0]), reinterpret_cast<float*>(to[0]),
                    units);
}

void FromFloats(Sources from, Destinations to, size_t units) {
  Float16::FromFloats(reinterpret_cast<const float*>(from[0]), reinterpret_cast<uint16_t*>(to[0]),
                      units);
}

void ThreeToFourBytes(Sources from, Destinations to, size_t units) {
  for (size_t i = 0; i < units; ++i) {
    // Read the bytes one by one: a fourth byte could lie behind the end of the source.
    const uint8_t* bytes = from[0] + 3 * i;
    const uint32_t pixel = bytes[0] | bytes[1] << 8 | bytes[2] << 16;
    std::memcpy(to[0] + 4 * i, &pixel, 4);
  }
}

// Copies `kCount` bytes out of every `kStep` bytes, beginning with byte `kFirst`.
template <size_t kStep, size_t kFirst, size_t kCount>
void Pick(Sources from, Destinations to, size_t units) {
  for (size_t i = 0; i < units; ++i) {
    std::memcpy(to[0] + kCount * i, from[0] + kStep * i + kFirst, kCount);
  }
}

// Makes pixels of four bytes from an image in two planes. Two pixels have their first byte from the
// plane of single bytes, `from[1]`, and share a pair from the other plane.
void PairsAndSinglesToFour(Sources from, Destinations to, size_t units) {
  for (size_t i = 0; i < units; ++i) {
    const uint8_t* pair = from[0] + 2 * i;
    const uint8_t* singles = from[1] + 2 * i;
    const uint8_t pixels[8] = {singles[0], pair[0], pair[1], 0, singles[1], pair[0], pair[1], 0};
    std::memcpy(to[0] + 8 * i, pixels, 8);
  }
}

// Distributes the source to two destinations, `kBytes` bytes each time.
template <size_t kBytes>
void Split(Sources from, Destinations to, size_t units) {
  for (size_t i = 0; i < units; ++i) {
    std::memcpy(to[0] + kBytes * i, from[0] + 2 * kBytes * i, kBytes);
    std::memcpy(to[1] + kBytes * i, from[0] + 2 * kBytes * i + kBytes, kBytes);
  }
}

// Joins two sources, by taking `kBytes` bytes from each of them in turn.
template <size_t kBytes>
void Join(Sources from, Destinations to, size_t units) {
  for (size_t i = 0; i < units; ++i) {
    std::memcpy(to[0] + 2 * kBytes * i, from[0] + kBytes * i, kBytes);
    std::memcpy(to[0] + 2 * kBytes * i + kBytes, from[1] + kBytes * i, kBytes);
  }
}

// A camera's sensor has rows of samples with `kBits` bits, 10 or 12. They are converted in units of
// one or two squares, each of which has 2 x 2 samples.

// The number of squares in a unit: as few as fill whole bytes of both rows when they are packed.
template <size_t kBits>
constexpr size_t kSquares = kBits == 10 ? 2 : 1;
// The number of bytes that a unit takes in each of its two rows when it is packed.
template <size_t kBits>
constexpr size_t kPackedBytes = 2 * kSquares<kBits> * kBits / 8;

// The unpacked samples of a unit: [square][row][column].
template <size_t kBits>
using Squares = uint16_t[kSquares<kBits>][2][2];

// Returns the samples that a unit has in one of its two rows, side by side with `kBits` bits each.
// The first sample has the lowest bits.
template <size_t kBits>
uint64_t PackRow(const Squares<kBits>& squares, size_t row) {
  constexpr uint64_t kSampleMask = (1u << kBits) - 1;
  uint64_t packed = 0;
  for (size_t i = 0; i < 2 * kSquares<kBits>; ++i) {
    const size_t square = i / 2, column = i % 2;
    const uint64_t sample = squares[square][row][column] & kSampleMask;
    packed |= sample << (i * kBits);
  }
  return packed;
}

// Does the opposite of PackRow: sets the samples that a unit has in one of its two rows.
template <size_t kBits>
void UnpackRow(uint64_t packed, Squares<kBits>& squares, size_t row) {
  constexpr uint64_t kSampleMask = (1u << kBits) - 1;
  for (size_t i = 0; i < 2 * kSquares<kBits>; ++i) {
    const size_t square = i / 2, column = i % 2;
    squares[square][row][column] = (packed >> (i * kBits)) & kSampleMask;
  }
}

// Packs the 16-bit samples of a camera's sensor to `kBits` bits each, and separates even and odd
// rows. The source has them in squares of 2 x 2 samples:
//   from[0]  even0 even1 odd0 odd1, even2 even3 odd2 odd3, ...
//   to[0]    even0 even1 even2 even3 ...
//   to[1]    odd0 odd1 odd2 odd3 ...
template <size_t kBits>
void SplitAndPack(Sources from, Destinations to, size_t units) {
  // A unit is as few squares as fill whole bytes in each destination. Two squares of 10-bit samples
  // fill 5 bytes in each, and one square of 12-bit samples fills 3 bytes.
  constexpr size_t kRowBytes = kPackedBytes<kBits>;  // of a unit, in each destination
  for (size_t i = 0; i < units; ++i) {
    Squares<kBits> squares;
    std::memcpy(squares, from[0] + i * sizeof squares, sizeof squares);

    const uint64_t evenRow = PackRow<kBits>(squares, /*row=*/0);
    const uint64_t oddRow = PackRow<kBits>(squares, /*row=*/1);
    std::memcpy(to[0] + i * kRowBytes, &evenRow, kRowBytes);
    std::memcpy(to[1] + i * kRowBytes, &oddRow, kRowBytes);
  }
}

// Unpacks the samples of a camera's sensor from `kBits` bits to 16 bits each, and joins even and
// odd rows. The destination gets them in squares of 2 x 2 samples:
//   from[0]  even0 even1 even2 even3 ...
//   from[1]  odd0 odd1 odd2 odd3 ...
//   to[0]    even0 even1 odd0 odd1, even2 even3 odd2 odd3, ...
template <size_t kBits>
void UnpackAndJoin(Sources from, Destinations to, size_t units) {
  // A unit is as few squares as fill whole bytes in each source. Two squares of 10-bit samples fill
  // 5 bytes in each, and one square of 12-bit samples fills 3 bytes.
  constexpr size_t kRowBytes = kPackedBytes<kBits>;  // of a unit, in each source
  for (size_t i = 0; i < units; ++i) {
    uint64_t evenRow = 0, oddRow = 0;
    std::memcpy(&evenRow, from[0] + i * kRowBytes, kRowBytes);
    std::memcpy(&oddRow, from[1] + i * kRowBytes, kRowBytes);

    Squares<kBits> squares;
    UnpackRow<kBits>(evenRow, squares, /*row=*/0);
    UnpackRow<kBits>(oddRow, squares, /*row=*/1);
    std::memcpy(to[0] + i * sizeof squares, squares, sizeof squares);
  }
}

}  // namespace

constinit const Format kCopy = {{1}, {1}, nullptr};
constinit const Format kFloat16ToFloat32 = {{2}, {4}, ToFloats};
constinit const Format kFloat32ToFloat16 = {{4}, {2}, FromFloats};
constinit const Format kThreeToFourBytes = {{3}, {4}, ThreeToFourBytes};
constinit const Format kFourToThreeBytes = {{4}, {3}, Pick<4, 0, 3>};
constinit const Format kFirstOfFour = {{4}, {1}, Pick<4, 0, 1>};
constinit const Format kMiddleOfFour = {{8}, {2}, Pick<8, 1, 2>};
constinit const Format kPairsAndSinglesToFour = {{2, 2}, {8}, PairsAndSinglesToFour};
constinit const Format kSplitBy2 = {{4}, {2, 2}, Split<2>};
constinit const Format kSplitBy4 = {{8}, {4, 4}, Split<4>};
constinit const Format kJoinBy2 = {{2, 2}, {4}, Join<2>};
constinit const Format kJoinBy4 = {{4, 4}, {8}, Join<4>};
constinit const Format kSplitTo10Bits = {{16}, {5, 5}, SplitAndPack<10>};
constinit const Format kSplitTo12Bits = {{8}, {3, 3}, SplitAndPack<12>};
constinit const Format kJoinFrom10Bits = {{5, 5}, {16}, UnpackAndJoin<10>};
constinit const Format kJoinFrom12Bits = {{3, 3}, {8}, UnpackAndJoin<12>};

}  // namespace quiren::host::edma
