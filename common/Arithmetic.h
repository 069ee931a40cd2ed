#pragma once

#include <concepts>
#include <cstdint>
#include <limits>
#include <type_traits>

// Arithmetic as the device's 32-bit ARM processor does it, where C++ leaves it undefined. Formulas
// that lean on it use these, so that they give the same numbers on every machine.

namespace quiren {

template <std::integral T>
constexpr T DivOrZero(T dividend, std::type_identity_t<T> divisor) {
  if (divisor == 0) return 0;
  if constexpr (std::is_signed_v<T>) {
    if (divisor == -1) return static_cast<T>(0 - static_cast<std::make_unsigned_t<T>>(dividend));
  }
  return dividend / divisor;
}

// The nearest value of the integer type after truncation; 0 for NaN. The processor converts to 32
// bits: for a narrower type, cast the result on.
template <std::integral To, std::floating_point From>
constexpr To SaturatingCast(From value) {
  using Limits = std::numeric_limits<To>;
  static_assert(Limits::digits >= 31);
  constexpr From kEnd = From{2} * (Limits::max() / 2 + 1);  // a power of two, hence exact
  if (value != value) return 0;
  if (value >= kEnd) return Limits::max();
  if (value <= static_cast<From>(Limits::min())) return Limits::min();
  return static_cast<To>(value);
}

// Of 32-bit numbers, too, the answer has 64 bits. LLVM's functions of these names answer in the
// type of their operands, and begin at 0 again.
constexpr uint64_t DivideCeil(uint64_t dividend, uint64_t divisor) {
  return dividend / divisor + (dividend % divisor != 0);
}
constexpr uint64_t AlignTo(uint64_t value, uint64_t alignment) {
  return DivideCeil(value, alignment) * alignment;
}

}  // namespace quiren
