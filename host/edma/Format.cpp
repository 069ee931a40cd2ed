#include "host/edma/Format.h"

#include <array>
#include <cstring>
#include <tuple>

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

// Makes pixels of four bytes from an image in two planes. `from[1]` has a single byte for each
// pixel. `from[0]` has a pair of bytes for every two neighbouring pixels of a row. A pixel gets its
// single byte, the pair, and a 0.
void PairsAndSinglesToFour(Sources from, Destinations to, size_t units) {
  for (size_t i = 0; i < units; ++i) {
    const uint8_t* pair = from[0] + 2 * i;
    const uint8_t* singles = from[1] + 2 * i;
    const uint8_t pixels[8] = {singles[0], pair[0], pair[1], 0, singles[1], pair[0], pair[1], 0};
    std::memcpy(to[0] + 8 * i, pixels, 8);
  }
}

// Distributes the bytes of a source to two destinations in turn: `kBytes` bytes go to to[0], the
// next `kBytes` bytes to to[1], and so on.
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

// A camera's sensor has samples of `kBits` bits, 10 or 12, which are packed without gaps. `Samples`
// holds the smallest group of samples that fills whole bytes: 4 samples of 10 bits fill 5 bytes,
// and 2 samples of 12 bits fill 3 bytes.
template <size_t kBits>
using Samples = std::array<uint16_t, kBits == 10 ? 4 : 2>;
template <size_t kBits>
constexpr size_t kPackedBytes = std::tuple_size_v<Samples<kBits>> * kBits / 8;

// Writes samples side by side with `kBits` bits each. The first one has the lowest bits.
template <size_t kBits>
void PackSamples(const Samples<kBits>& samples, uint8_t* to) {
  constexpr uint64_t kSampleMask = (1u << kBits) - 1;
  uint64_t packed = 0;
  for (size_t i = 0; i < samples.size(); ++i) {
    packed |= (samples[i] & kSampleMask) << (i * kBits);
  }
  std::memcpy(to, &packed, kPackedBytes<kBits>);
}

// Returns samples that PackSamples has written.
template <size_t kBits>
Samples<kBits> UnpackSamples(const uint8_t* from) {
  constexpr uint64_t kSampleMask = (1u << kBits) - 1;
  uint64_t packed = 0;  // is read byte by byte, which is faster than memcpy here
  for (size_t i = 0; i < kPackedBytes<kBits>; ++i) packed |= uint64_t{from[i]} << (8 * i);

  Samples<kBits> samples;
  for (size_t i = 0; i < samples.size(); ++i) samples[i] = (packed >> (i * kBits)) & kSampleMask;
  return samples;
}

// Packs the samples of a camera's sensor from 16 to `kBits` bits each, and separates even and odd
// rows. The source has the samples in squares of 2 x 2:
//   from[0]  even0 even1 odd0 odd1, even2 even3 odd2 odd3, ...
//   to[0]    even0 even1 even2 even3 ...
//   to[1]    odd0 odd1 odd2 odd3 ...
template <size_t kBits>
void SplitAndPack(Sources from, Destinations to, size_t units) {
  const uint8_t* source = from[0];
  for (size_t unit = 0; unit < units; ++unit) {
    // A unit has samples of an even and an odd row: 4 of each row if `kBits` is 10, and 2 of each
    // row if it is 12.
    Samples<kBits> evenRow, oddRow;
    for (size_t i = 0; i < evenRow.size(); i += 2) {
      uint16_t square[4];
      std::memcpy(square, source, sizeof square);
      source += sizeof square;
      evenRow[i] = square[0];
      evenRow[i + 1] = square[1];
      oddRow[i] = square[2];
      oddRow[i + 1] = square[3];
    }
    PackSamples<kBits>(evenRow, to[0] + unit * kPackedBytes<kBits>);
    PackSamples<kBits>(oddRow, to[1] + unit * kPackedBytes<kBits>);
  }
}

// Unpacks the samples of a camera's sensor from `kBits` to 16 bits each, and joins even and odd
// rows. The destination gets the samples in squares of 2 x 2:
//   from[0]  even0 even1 even2 even3 ...
//   from[1]  odd0 odd1 odd2 odd3 ...
//   to[0]    even0 even1 odd0 odd1, even2 even3 odd2 odd3, ...
template <size_t kBits>
void UnpackAndJoin(Sources from, Destinations to, size_t units) {
  uint8_t* destination = to[0];
  for (size_t unit = 0; unit < units; ++unit) {
    // A unit has samples of an even and an odd row: 4 of each row if `kBits` is 10, and 2 of each
    // row if it is 12.
    const auto evenRow = UnpackSamples<kBits>(from[0] + unit * kPackedBytes<kBits>);
    const auto oddRow = UnpackSamples<kBits>(from[1] + unit * kPackedBytes<kBits>);
    for (size_t i = 0; i < evenRow.size(); i += 2) {
      const uint16_t square[] = {evenRow[i], evenRow[i + 1], oddRow[i], oddRow[i + 1]};
      std::memcpy(destination, square, sizeof square);
      destination += sizeof square;
    }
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
