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

void ThreeToFour(Sources from, Destinations to, size_t units) {
  for (size_t i = 0; i < units; ++i) {
    // A memcpy of three bytes would take four times as long.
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

void PairsAndSinglesToFour(Sources from, Destinations to, size_t units) {
  for (size_t i = 0; i < units; ++i) {
    const uint8_t* pair = from[0] + 2 * i;
    const uint8_t* singles = from[1] + 2 * i;
    const uint8_t pixels[8] = {singles[0], pair[0], pair[1], 0, singles[1], pair[0], pair[1], 0};
    std::memcpy(to[0] + 8 * i, pixels, 8);
  }
}

template <size_t kBytes>
void Split(Sources from, Destinations to, size_t units) {
  for (size_t i = 0; i < units; ++i) {
    std::memcpy(to[0] + kBytes * i, from[0] + 2 * kBytes * i, kBytes);
    std::memcpy(to[1] + kBytes * i, from[0] + 2 * kBytes * i + kBytes, kBytes);
  }
}

template <size_t kBytes>
void Join(Sources from, Destinations to, size_t units) {
  for (size_t i = 0; i < units; ++i) {
    std::memcpy(to[0] + 2 * kBytes * i, from[0] + kBytes * i, kBytes);
    std::memcpy(to[0] + 2 * kBytes * i + kBytes, from[1] + kBytes * i, kBytes);
  }
}

// How many pairs of samples of `kBits` bits a unit has on each side: as few as fill whole bytes.
template <size_t kBits>
constexpr size_t kPairs = kBits == 10 ? 2 : 1;
// How many bytes these samples take when they are packed.
template <size_t kBits>
constexpr size_t kPackedBytes = 2 * kPairs<kBits>* kBits / 8;

// Unpacked samples stand in this order: pair by pair, and in turn for the two sides.
template <size_t kBits>
using Samples = uint16_t[kPairs<kBits>][2][2];  // [pair][side][sample of the pair]

template <size_t kBits>
void SplitTo(Sources from, Destinations to, size_t units) {
  for (size_t i = 0; i < units; ++i) {
    Samples<kBits> samples;
    std::memcpy(samples, from[0] + sizeof samples * i, sizeof samples);
    for (size_t side = 0; side < 2; ++side) {
      uint64_t packed = 0;
      for (size_t j = 0; j < 2 * kPairs<kBits>; ++j) {
        const uint64_t sample = samples[j / 2][side][j % 2] & ((1u << kBits) - 1);
        packed |= sample << j * kBits;
      }
      std::memcpy(to[side] + kPackedBytes<kBits> * i, &packed, kPackedBytes<kBits>);
    }
  }
}

template <size_t kBits>
void JoinFrom(Sources from, Destinations to, size_t units) {
  for (size_t i = 0; i < units; ++i) {
    Samples<kBits> samples;
    for (size_t side = 0; side < 2; ++side) {
      uint64_t packed = 0;
      std::memcpy(&packed, from[side] + kPackedBytes<kBits> * i, kPackedBytes<kBits>);
      for (size_t j = 0; j < 2 * kPairs<kBits>; ++j) {
        samples[j / 2][side][j % 2] = packed >> j * kBits & ((1u << kBits) - 1);
      }
    }
    std::memcpy(to[0] + sizeof samples * i, samples, sizeof samples);
  }
}

}  // namespace

constinit const Format kCopy = {{1}, {1}, nullptr};
constinit const Format kFloat16ToFloat32 = {{2}, {4}, ToFloats};
constinit const Format kFloat32ToFloat16 = {{4}, {2}, FromFloats};
constinit const Format kThreeToFour = {{3}, {4}, ThreeToFour};
constinit const Format kFourToThree = {{4}, {3}, Pick<4, 0, 3>};
constinit const Format kFirstOfFour = {{4}, {1}, Pick<4, 0, 1>};
constinit const Format kMiddleOfFour = {{8}, {2}, Pick<8, 1, 2>};
constinit const Format kPairsAndSinglesToFour = {{2, 2}, {8}, PairsAndSinglesToFour};
constinit const Format kSplitBy2 = {{4}, {2, 2}, Split<2>};
constinit const Format kSplitBy4 = {{8}, {4, 4}, Split<4>};
constinit const Format kJoinBy2 = {{2, 2}, {4}, Join<2>};
constinit const Format kJoinBy4 = {{4, 4}, {8}, Join<4>};
constinit const Format kSplitTo10Bits = {{16}, {5, 5}, SplitTo<10>};
constinit const Format kSplitTo12Bits = {{8}, {3, 3}, SplitTo<12>};
constinit const Format kJoinFrom10Bits = {{5, 5}, {16}, JoinFrom<10>};
constinit const Format kJoinFrom12Bits = {{3, 3}, {8}, JoinFrom<12>};

}  // namespace quiren::host::edma
