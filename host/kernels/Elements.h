// How the plain kernels see a tensor: numbers to read and to set, whatever they are stored as.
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

// The element type of kBool: a byte that is 0 or not.
enum class Truth : uint8_t {};

// Rounds to nearest, ties to even, shifts by the zero point and saturates; not-a-number gives the
// highest value.
template <class T, class Number>
T Round(Number value, int32_t zero) {
  using Limits = std::numeric_limits<T>;
  const Number low = static_cast<Number>(Limits::min()) - zero;
  const Number high = static_cast<Number>(Limits::max()) - zero;
  value = std::max(low, std::min(high, value));
  if constexpr (std::is_same_v<Number, float> && sizeof(T) <= 2) {
    // Behind this addition the whole number stands in the lowest bits. Unlike std::lrint, that is
    // done for many numbers at once.
    constexpr float kBehindPoint = 0x1.8p23f;
    return static_cast<T>(std::bit_cast<int32_t>(value + kBehindPoint) -
                          std::bit_cast<int32_t>(kBehindPoint) + zero);
  } else {
    return static_cast<T>(std::lrint(value) + zero);
  }
}

template <class T>
class Elements {
 public:
  // Exact for every Int32.
  using Number = std::conditional_t<std::is_same_v<T, int32_t>, double, float>;

  explicit Elements(const Tensor& tensor)
      : data_(tensor.As<T>()),
        scale_(tensor.scale),
        inverse_(Number{1} / tensor.scale),
        zero_(tensor.zeroPoint) {}

  Number operator[](int64_t i) const { return Raw(i) * scale_; }
  void Set(int64_t i, Number value) const { SetScaled(i, value * inverse_); }

  // The same without the scale: what sums are made of.
  auto Raw(int64_t i) const {
    if constexpr (std::is_same_v<T, int32_t>) {
      return static_cast<double>(data_[i]) - zero_;
    } else {
      return data_[i] - zero_;
    }
  }
  void SetScaled(int64_t i, Number value) const { data_[i] = Round<T>(value, zero_); }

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
  float Raw(int64_t i) const { return data_[i]; }
  void SetScaled(int64_t i, float value) const { data_[i] = value; }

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
  float Raw(int64_t i) const { return (*this)[i]; }
  void SetScaled(int64_t i, float value) const { Set(i, value); }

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

// Calls f with the tensor's Elements, of one of the types named; other types do nothing.
template <class... Types, class F>
void WithElements(const Tensor& tensor, F&& f) {
  const auto matches = [&]<class T>(T*) {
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
  (matches(static_cast<Types*>(nullptr)) || ...);
}

// Calls f(first, zeros) for `count` neighbours, group by group: with a 0 for each one of the group,
// to add up in. What they are made of often lies side by side, too, and the compiler then computes
// the group at once. The last ones come one by one.
template <class F>
void ForEachGroup(int64_t count, F&& f) {
  constexpr int64_t kSize = 16;
  int64_t first = 0;
  for (; first + kSize <= count; first += kSize) f(first, std::array<double, kSize>());
  for (; first < count; ++first) f(first, std::array<double, 1>());
}

// Of the numbers from `begin` to `end`.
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
