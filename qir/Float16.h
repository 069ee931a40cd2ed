#pragma once

#include <cstddef>
#include <cstdint>

namespace quiren {

// A half-precision number (IEEE 754 binary16). Converting a float rounds to the nearest one, and
// to the even one of two that are equally near. Converting back to float is exact.
class Float16 {
 public:
  constexpr Float16() = default;
  explicit Float16(float value) : bits_(FromFloat(value)) {}
  explicit operator float() const { return ToFloat(bits_); }

  constexpr uint16_t bits() const { return bits_; }
  static constexpr Float16 FromBits(uint16_t bits) {
    Float16 value;
    value.bits_ = bits;
    return value;
  }

  // Convert between a float and the bits of a half-precision number. ToFloat ignores all but the
  // low 16 bits. FromFloat keeps only the upper bits of a NaN's mantissa: if these are 0, the NaN
  // becomes infinity.
  static uint16_t FromFloat(float value);
  static float ToFloat(uint32_t bits);

  // Convert arrays, with the same results as the functions above. On most x86 CPUs they are many
  // times faster. The arrays must not overlap. They may lie at any address, even one that isn't
  // aligned to their type.
  static void FromFloats(const float* floats, uint16_t* halves, size_t count);
  static void ToFloats(const uint16_t* halves, float* floats, size_t count);

 private:
  uint16_t bits_ = 0;
};

}  // namespace quiren
