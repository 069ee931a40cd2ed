#pragma once

#include <cstddef>
#include <cstdint>

namespace quiren {

// An IEEE binary16 value. Converting a float rounds to nearest, ties to even; the way back is
// exact.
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

  static uint16_t FromFloat(float value);
  // Only the low 16 bits count.
  static float ToFloat(uint32_t bits);

  // Whole arrays, bit for bit what the conversions above give but many times faster. Input and
  // output must not overlap; neither needs any alignment.
  static void FromFloats(const float* floats, uint16_t* halves, size_t count);
  static void ToFloats(const uint16_t* halves, float* floats, size_t count);

 private:
  uint16_t bits_ = 0;
};

}  // namespace quiren
