#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <span>
#include <stdexcept>
#include <vector>

#include "qir/Float16.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"

namespace quiren::host::zuna {

// The type of a tensor's elements, as memory holds them.
struct Type {
  zuna1::DataClass dataClass = zuna1::DataClass::kSymmetric8;
  bool isSigned = true;

  bool IsHalf() const { return dataClass == zuna1::DataClass::kHalf; }
  // Returns whether the elements are 16-bit integers.
  bool IsWide() const { return dataClass == zuna1::DataClass::k16; }
  size_t GetSize() const { return IsHalf() || IsWide() ? 2 : 1; }

  // Returns whether the same bytes stand for the same numbers in both types.
  bool StoresLike(Type other) const {
    return IsHalf() == other.IsHalf() && GetSize() == other.GetSize() &&
           (IsHalf() || isSigned == other.isSigned);
  }

  // Returns the number that an element with the given bits stands for. An 8-bit type ignores all
  // but the lowest 8 bits, a 16-bit type all but the lowest 16.
  float Decode(uint32_t bits) const {
    if (IsHalf()) return Float16::ToFloat(bits);
    if (IsWide()) return isSigned ? static_cast<int16_t>(bits) : static_cast<uint16_t>(bits);
    return DecodeZeroPoint(bits);
  }
  // Returns the number that the bits of a zero point stand for. It has 8 bits even for 16-bit data.
  // Half precision has no zero point.
  float DecodeZeroPoint(uint32_t bits) const {
    if (IsHalf()) return 0;
    return isSigned ? static_cast<int8_t>(bits) : static_cast<uint8_t>(bits);
  }
};

struct Extents {
  uint32_t batches = 1, rows = 1, columns = 1, channels = 1;

  uint64_t CountPixels() const { return uint64_t{batches} * rows * columns; }
  bool operator==(const Extents&) const = default;
};

// Returns `count`, a tensor's number of elements. Throws std::length_error if there are more than
// 2^28: a faulty command can ask for a tensor that doesn't fit into memory.
inline size_t LimitSize(double count) {
  constexpr double kMaxElements = 0x1p28;
  if (count > kMaxElements) throw std::length_error("a tensor is too large");
  return static_cast<size_t>(count);
}

// A tensor between two stages. Its values are floats, which can represent every number of every
// Type exactly. Values of integer types are the stored numbers: the zero point isn't subtracted.
struct Tensor {
  Type type;
  Extents extents;
  std::vector<float> values;

  Tensor(Type type, const Extents& extents)
      : type(type),
        extents(extents),
        values(LimitSize(double{1} * extents.CountPixels() * extents.channels)) {}

  // Returns the channels of pixel `i`, counted through all batches, rows and columns.
  const float* GetPixel(uint64_t i) const { return &values[i * extents.channels]; }
  float* GetPixel(uint64_t i) { return &values[i * extents.channels]; }
};

// Converts what a stage has computed to the type of its result. Numbers beyond the type's range
// become its lowest or highest number. Integers are rounded to nearest, ties away from 0, and get
// the zero point added.
class Rounding {
 public:
  Rounding(Type type, float zeroPoint) : isHalf_(type.IsHalf()), zeroPoint_(zeroPoint) {
    constexpr double kMaxHalf = 65504;
    const int bits = type.GetSize() * 8;
    low_ = isHalf_ ? -kMaxHalf : type.isSigned ? -std::ldexp(1.0, bits - 1) : 0;
    high_ = isHalf_ ? kMaxHalf : std::ldexp(1.0, type.isSigned ? bits - 1 : bits) - 1;
  }

  void operator()(std::span<const double> numbers, float* results) const {
    if (isHalf_) {
      RoundToHalf(numbers, results);
      return;
    }
    const double low = low_ - zeroPoint_, high = high_ - zeroPoint_;
    for (size_t i = 0; i < numbers.size(); ++i) {
      const double number = std::min(high, std::max(low, numbers[i]));
      results[i] = static_cast<int32_t>(number + std::copysign(0.5, number)) + zeroPoint_;
    }
  }

 private:
  void RoundToHalf(std::span<const double> numbers, float* results) const {
    uint16_t halves[64];  // numbers are converted in chunks of this size
    for (size_t first = 0; first < numbers.size(); first += std::size(halves)) {
      const size_t count = std::min(std::size(halves), numbers.size() - first);
      float* part = results + first;
      for (size_t i = 0; i < count; ++i) {
        // Both comparisons are false for a NaN, so it stays one.
        const double number = numbers[first + i];
        part[i] = number > high_ ? high_ : number < low_ ? low_ : number;
      }
      Float16::FromFloats(part, halves, count);
      Float16::ToFloats(halves, part, count);
    }
  }

  bool isHalf_;
  double low_, high_;
  float zeroPoint_;
};

}  // namespace quiren::host::zuna
