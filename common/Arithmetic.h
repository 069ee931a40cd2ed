#pragma once

#include <concepts>
#include <cstdint>
#include <limits>
#include <type_traits>

// DivOrZero and SaturatingCast give the results of the phone's 32-bit ARM CPU in cases that C++
// leaves undefined, such as a division by 0. Formulas that can meet such a case use them to compute
// the same numbers on every machine.

namespace quiren {

// Returns 0 when `divisor` is 0. The lowest number divided by -1 stays the lowest number.
template <std::integral T>
constexpr T DivOrZero(T dividend, std::type_identity_t<T> divisor) {
  if (divisor == 0) return 0;
  if constexpr (std::is_signed_v<T>) {
    if (divisor == -1) return static_cast<T>(0 - static_cast<std::make_unsigned_t<T>>(dividend));
  }
  return dividend / divisor;
}

// Drops the fraction of `value`. A value beyond the range of `To` becomes its lowest or highest
// number, and NaN becomes 0.
//
// `To` must have at least 32 bits, since the CPU can't convert directly to smaller types. To get an
// int8_t, convert in two steps, as code for the CPU does:
// static_cast<int8_t>(SaturatingCast<int32_t>(value)).
template <std::integral To, std::floating_point From>
constexpr To SaturatingCast(From value) {
  using Limits = std::numeric_limits<To>;
  static_assert(Limits::digits >= 31);
  // One more than the highest number of `To`. This is a power of two, which `From` can represent
  // exactly.
  constexpr From kEnd = From{2} * (Limits::max() / 2 + 1);
  if (value != value) return 0;
  if (value >= kEnd) return Limits::max();
  if (value <= static_cast<From>(Limits::min())) return Limits::min();
  return static_cast<To>(value);
}

// DivideCeil rounds the quotient up, AlignTo rounds `value` up to a multiple of `alignment`. Both
// compute in 64 bits even when their arguments have 32. LLVM's functions llvm::divideCeil and
// llvm::alignTo don't, so the result of alignTo can overflow.
constexpr uint64_t DivideCeil(uint64_t dividend, uint64_t divisor) {
  return dividend / divisor + (dividend % divisor != 0);
}
constexpr uint64_t AlignTo(uint64_t value, uint64_t alignment) {
  return DivideCeil(value, alignment) * alignment;
}

}  // namespace quiren
