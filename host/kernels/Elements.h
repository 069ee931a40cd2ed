// The class Elements reads and writes the elements of a tensor as numbers, whatever type they are
// stored in. Most plain kernels, that is, those without XNNPACK, use it.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <limits>
#include <type_traits>
#include <utility>

#include "host/kernels/Tensor.h"
#include "qir/Float16.h"

namespace quiren::kernels {

// The type of elements in a tensor of Type::kBool: a byte, in which any value but 0 means true.
enum class Truth : uint8_t {};

// Adding this constant to a small number rounds the number: the sum is so large that a float has no
// bits left for its fraction, and its lowest bits are the rounded number as an integer. Compilers
// can add it to many numbers at once.
inline constexpr float kRoundingOffset = 0x1.8p23f;

// Returns `value`, rounded to the nearest integer, plus the zero point. If two integers are equally
// near, takes the even one. Clamps the result to the range of T, and returns the highest value of T
// for NaN.
template <class T, class Number>
T Round(Number value, int32_t zero) {
  using Limits = std::numeric_limits<T>;
  const Number low = static_cast<Number>(Limits::min()) - zero;
  const Number high = static_cast<Number>(Limits::max()) - zero;
  value = std::max(low, std::min(high, value));
  if constexpr (std::is_same_v<Number, float> && sizeof(T) <= 2) {
    return static_cast<T>(std::bit_cast<int32_t>(value + kRoundingOffset) -
                          std::bit_cast<int32_t>(kRoundingOffset) + zero);
  } else {
    return static_cast<T>(std::lrint(value) + zero);
  }
}

// Reads and writes the elements of a tensor whose type is T. Here and in the specialisations below,
// operator[] returns the number that an element stands for, and Set takes such a number: an
// integer is converted by the tensor's `scale` and `zeroPoint`, but not by its `scales`.
template <class T>
class Elements {
 public:
  // The type that elements are read as. Only double holds every Int32 exactly.
  using Number = std::conditional_t<std::is_same_v<T, int32_t>, double, float>;

  explicit Elements(const Tensor& tensor)
      : data_(tensor.As<T>()),
        scale_(tensor.scale),
        inverse_(Number{1} / tensor.scale),
        zero_(tensor.zeroPoint) {}

  Number operator[](int64_t i) const { return GetUnscaled(i) * scale_; }
  void Set(int64_t i, Number value) const { SetUnscaled(i, value * inverse_); }

  // Read and write numbers in units of the tensor's scale. For integer types smaller than Int32,
  // GetUnscaled returns integers, so that products of 8-bit elements can be added up exactly.
  auto GetUnscaled(int64_t i) const {
    if constexpr (std::is_same_v<T, int32_t>) {
      return static_cast<double>(data_[i]) - zero_;
    } else {
      return data_[i] - zero_;
    }
  }
  void SetUnscaled(int64_t i, Number value) const { data_[i] = Round<T>(value, zero_); }

 private:
  T* data_;
  Number scale_;
  Number inverse_;
  int32_t zero_;
};

template <>
class Elements<float> {
 public:
  using Number = float;
  explicit Elements(const Tensor& tensor) : data_(tensor.As<float>()) {}
  float operator[](int64_t i) const { return data_[i]; }
  void Set(int64_t i, float value) const { data_[i] = value; }
  float GetUnscaled(int64_t i) const { return data_[i]; }
  void SetUnscaled(int64_t i, float value) const { data_[i] = value; }

 private:
  float* data_;
};

template <>
class Elements<Float16> {
 public:
  using Number = float;
  explicit Elements(const Tensor& tensor) : data_(tensor.As<Float16>()) {}
  float operator[](int64_t i) const { return static_cast<float>(data_[i]); }
  void Set(int64_t i, float value) const { data_[i] = Float16(value); }
  float GetUnscaled(int64_t i) const { return (*this)[i]; }
  void SetUnscaled(int64_t i, float value) const { Set(i, value); }

 private:
  Float16* data_;
};

template <>
class Elements<Truth> {
 public:
  using Number = float;
  explicit Elements(const Tensor& tensor) : data_(tensor.As<uint8_t>()) {}
  float operator[](int64_t i) const { return data_[i] != 0; }
  void Set(int64_t i, float value) const { data_[i] = value != 0; }

 private:
  uint8_t* data_;
};

// Calls f(Elements<T>(tensor)), where T is the one of `Types` that the tensor's elements have. Does
// nothing if they have none of these types. That way, a kernel is written once and compiled for
// each type.
template <class... Types, class F>
void WithElements(const Tensor& tensor, F&& f) {
  const auto callIfType = [&]<class T>(T*) {
    const Type type = std::is_same_v<T, float>     ? Type::kFloat32
                      : std::is_same_v<T, Float16> ? Type::kFloat16
                      : std::is_same_v<T, int32_t> ? Type::kInt32
                      : std::is_same_v<T, int16_t> ? Type::kInt16
                      : std::is_same_v<T, uint8_t> ? Type::kUInt8
                      : std::is_same_v<T, int8_t>  ? Type::kInt8
                                                   : Type::kBool;
    if (tensor.type != type) return false;
    f(Elements<T>(tensor));
    return true;
  };
  (callIfType(static_cast<Types*>(nullptr)) || ...);
}

// Splits `count` neighbouring results into groups, and calls f(first, sums) to compute each group.
// `first` is the index of its first result, and `sums` is an array with a 0 for each of its
// results, where f can add up. Since the compiler knows how long `sums` is, it can compute a whole
// group at once with vector instructions. The last results, which don't fill a group, come one by
// one.
template <class F>
void ForEachGroup(int64_t count, F&& f) {
  constexpr int64_t kGroupSize = 16;
  int64_t first = 0;
  for (; first + kGroupSize <= count; first += kGroupSize) {
    f(first, std::array<double, kGroupSize>());
  }
  for (; first < count; ++first) f(first, std::array<double, 1>());
}

// Returns the mean and the variance of the numbers x[begin] to x[end - 1].
template <class Numbers>
std::pair<double, double> MeanAndVariance(const Numbers& x, int64_t begin, int64_t end) {
  const auto count = static_cast<double>(end - begin);
  double mean = 0, variance = 0;
  for (int64_t i = begin; i < end; ++i) mean += x[i];
  mean /= count;
  for (int64_t i = begin; i < end; ++i) variance += (x[i] - mean) * (x[i] - mean);
  return {mean, variance / count};
}

}  // namespace quiren::kernels
