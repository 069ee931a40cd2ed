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

// How the numbers of a tensor are stored.
struct Type {
  zuna1::DataClass dataClass = zuna1::DataClass::kSymmetric8;
  bool isSigned = true;

  bool IsHalf() const { return dataClass == zuna1::DataClass::kHalf; }
  bool IsWide() const { return dataClass == zuna1::DataClass::k16; }
  size_t GetSize() const { return IsHalf() || IsWide() ? 2 : 1; }

  // Whether both read the same numbers from the same bytes.
  bool StoresLike(Type other) const {
    return IsHalf() == other.IsHalf() && GetSize() == other.GetSize() &&
           (IsHalf() || isSigned == other.isSigned);
  }

  // The number that an element's bits stand for; what lies above them doesn't count.
  float Decode(uint32_t bits) const {
    if (IsHalf()) return Float16::ToFloat(bits);
    if (IsWide()) return isSigned ? static_cast<int16_t>(bits) : static_cast<uint16_t>(bits);
    return DecodeZeroPoint(bits);
  }
  // Zero points have 8 bits, whatever their data has.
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

// Commands can name extents that no memory holds.
inline size_t LimitSize(double count) {
  if (count > 0x1p28) throw std::length_error("a tensor is too large");
  return static_cast<size_t>(count);
}

// Every number that ZUNA stores is a float, too.
struct Tensor {
  Type type;
  Extents extents;
  std::vector<float> values;

  Tensor(Type type, const Extents& extents)
      : type(type),
        extents(extents),
        values(LimitSize(double{1} * extents.CountPixels() * extents.channels)) {}

  const float* GetPixel(uint64_t i) const { return &values[i * extents.channels]; }
  float* GetPixel(uint64_t i) { return &values[i * extents.channels]; }
};

// What ends a stage: numbers are rounded to nearest, halves away from 0, and saturate.
class Rounding {
 public:
  Rounding(Type type, float zeroPoint) : isHalf_(type.IsHalf()), zeroPoint_(zeroPoint) {
    const int bits = type.GetSize() * 8;
    low_ = isHalf_ ? -65504 : type.isSigned ? -std::ldexp(1.0, bits - 1) : 0;
    high_ = isHalf_ ? 65504 : std::ldexp(1.0, type.isSigned ? bits - 1 : bits) - 1;
  }

  void operator()(std::span<const double> numbers, float* results) const {
    if (isHalf_) {
      StoreHalves(numbers, results);
      return;
    }
    const double low = low_ - zeroPoint_, high = high_ - zeroPoint_;
    for (size_t i = 0; i < numbers.size(); ++i) {
      const double number = std::min(high, std::max(low, numbers[i]));
      results[i] = static_cast<int32_t>(number + std::copysign(0.5, number)) + zeroPoint_;
    }
  }

 private:
  void StoreHalves(std::span<const double> numbers, float* results) const {
    uint16_t halves[64];
    for (size_t first = 0; first < numbers.size(); first += std::size(halves)) {
      const size_t count = std::min(std::size(halves), numbers.size() - first);
      float* part = results + first;
      for (size_t i = 0; i < count; ++i) {
        // Keeps what isn't a number.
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
