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

// A camera's sensor has rows of samples with `kBits` bits, 10 or 12. They are stored in two ways:
//   packed    row by row, without gaps between the samples. The even rows are one source or
//             destination, and the odd rows are the other one.
//   unpacked  square by square, with 16 bits for each sample. A square has 2 x 2 samples: two of an
//             even row, and the two below them.

// The number of squares in a unit: as few as fill whole bytes of both rows when they are packed.
template <size_t kBits>
constexpr size_t kSquares = kBits == 10 ? 2 : 1;
// The number of bytes that a unit takes in each of its two rows when it is packed.
template <size_t kBits>
constexpr size_t kPackedBytes = 2 * kSquares<kBits> * kBits / 8;

// The unpacked samples of a unit: [square][row][column].
template <size_t kBits>
using Samples = uint16_t[kSquares<kBits>][2][2];

// Packs the samples of a camera's sensor, which have `kBits` bits each. The source has them in
// words of 16 bits, as squares of 2 x 2 samples. The upper two samples of all squares go to the
// first destination, an even row of the sensor, and the lower two to the second one, an odd row.
// There, they lie side by side without gaps. A unit is the least number of squares that fill whole
// bytes.
template <size_t kBits>
void SplitAndPack(Sources from, Destinations to, size_t units) {
  constexpr uint64_t kSampleMask = (1u << kBits) - 1;
  constexpr size_t kSamplesInRow = 2 * kSquares<kBits>;  // of a unit
  for (size_t unit = 0; unit < units; ++unit) {
    Samples<kBits> samples;  // [square][row][column]
    std::memcpy(samples, from[0] + sizeof samples * unit, sizeof samples);

    for (size_t row = 0; row < 2; ++row) {
      // The first sample gets the lowest bits, and each further one the bits above.
      uint64_t packedRow = 0;
      for (size_t i = 0; i < kSamplesInRow; ++i) {
        const size_t square = i / 2, column = i % 2;
        const uint64_t sample = samples[square][row][column] & kSampleMask;
        packedRow |= sample << (i * kBits);
      }
      std::memcpy(to[row] + kPackedBytes<kBits> * unit, &packedRow, kPackedBytes<kBits>);
    }
  }
}

// Unpacks the samples of a camera's sensor, which have `kBits` bits each. The sources are an even
// row of the sensor and the odd row below it, in which samples lie side by side without gaps. The
// destination gets the samples in words of 16 bits, as squares of 2 x 2: two samples of the even
// row, and then the two below them. A unit is the least number of squares that fill whole bytes.
template <size_t kBits>
void UnpackAndJoin(Sources from, Destinations to, size_t units) {
  constexpr uint64_t kSampleMask = (1u << kBits) - 1;
  constexpr size_t kSamplesInRow = 2 * kSquares<kBits>;  // of a unit
  for (size_t unit = 0; unit < units; ++unit) {
    Samples<kBits> samples;  // [square][row][column]
    for (size_t row = 0; row < 2; ++row) {
      uint64_t packedRow = 0;
      std::memcpy(&packedRow, from[row] + kPackedBytes<kBits> * unit, kPackedBytes<kBits>);

      // The first sample has the lowest bits, and each further one the bits above.
      for (size_t i = 0; i < kSamplesInRow; ++i) {
        const size_t square = i / 2, column = i % 2;
        samples[square][row][column] = (packedRow >> (i * kBits)) & kSampleMask;
      }
    }
    std::memcpy(to[0] + sizeof samples * unit, samples, sizeof samples);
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
