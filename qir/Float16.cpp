#include "qir/Float16.h"

#include <bit>
#include <cstring>

#if defined(__x86_64__)
#include <immintrin.h>
#endif

namespace quiren {
namespace {

// The tables of "Fast Half Float Conversions" (J. van der Zijp, 2008). Here `half` stands for the
// bits of a half-precision number: 1 for the sign, 5 for the exponent and 10 for the mantissa. A
// float has 1, 8 and 23.
struct Tables {
  // For converting a float. With the index `s`, the sign and exponent of the float,
  //   half = base[s] + (mantissa of the float >> shift[s])
  // before rounding.
  uint16_t base[512];
  uint8_t shift[512];
  // For converting a half. With the index `s`, the sign and exponent of the half,
  //   float = mantissa[offset[s] + mantissa of the half] + exponent[s]
  // The first 1024 values of `mantissa` are for subnormal halves, the others for normal ones.
  uint32_t mantissa[2048];
  uint32_t exponent[64];
  uint16_t offset[64];
};

constexpr uint32_t kLeadingOne = 0x00800000;    // of a float's mantissa, which doesn't store it
constexpr uint32_t kExponentOffset = 127 - 15;  // between the exponents that float and half store

constexpr Tables MakeTables() {
  Tables tables{};
  for (int i = 0; i < 256; ++i) {
    uint16_t& base = tables.base[i];
    uint8_t& shift = tables.shift[i];
    const int exponent = i - 127;
    if (exponent < -24) {  // too small: becomes 0
      base = 0, shift = 24;
    } else if (exponent < -14) {  // becomes a subnormal half
      base = 0x0400 >> (-exponent - 14), shift = -exponent - 1;
    } else if (exponent <= 15) {  // becomes a normal half
      base = (exponent + 15) << 10, shift = 13;
    } else {  // becomes infinity, or is a NaN and keeps the upper bits of its mantissa
      base = 0x7C00, shift = exponent < 128 ? 24 : 13;
    }
    // The same for negative floats.
    tables.base[i + 256] = base | 0x8000;
    tables.shift[i + 256] = shift;
  }

  // A subnormal half becomes a normal float: its mantissa moves to the left until it has a
  // leading 1.
  for (uint32_t i = 1; i < 1024; ++i) {
    uint32_t mantissa = i << 13;
    uint32_t exponent = (kExponentOffset + 1) << 23;
    for (; !(mantissa & kLeadingOne); mantissa <<= 1) exponent -= 1 << 23;
    tables.mantissa[i] = exponent | (mantissa & ~kLeadingOne);
  }
  // All other halves keep their mantissa, and their exponent gets the offset.
  for (uint32_t i = 1024; i < 2048; ++i) {
    tables.mantissa[i] = (kExponentOffset << 23) + ((i - 1024) << 13);
  }
  for (uint32_t i = 0; i < 32; ++i) {
    // The exponent 31 is for infinity and NaN, for which a float has 255.
    tables.exponent[i] = (i < 31 ? i : 255 - kExponentOffset) << 23;
    tables.exponent[i + 32] = tables.exponent[i] | 0x80000000;
    tables.offset[i] = tables.offset[i + 32] = i == 0 ? 0 : 1024;
  }
  return tables;
}

constexpr Tables kTables = MakeTables();

// Load and Store access the number `i` of an array that needn't be aligned. They take a pointer to
// void, since the compiler assumes that a pointer to T is aligned, even if memcpy uses it.
template <typename T>
T Load(const void* numbers, size_t i) {
  T value;
  std::memcpy(&value, static_cast<const char*>(numbers) + i * sizeof(T), sizeof(T));
  return value;
}
template <typename T>
void Store(void* numbers, size_t i, T value) {
  std::memcpy(static_cast<char*>(numbers) + i * sizeof(T), &value, sizeof(T));
}

void FromFloatsByTable(const float* floats, uint16_t* halves, size_t count) {
  for (size_t i = 0; i < count; ++i) Store(halves, i, Float16::FromFloat(Load<float>(floats, i)));
}

void ToFloatsByTable(const uint16_t* halves, float* floats, size_t count) {
  for (size_t i = 0; i < count; ++i) Store(floats, i, Float16::ToFloat(Load<uint16_t>(halves, i)));
}

#if defined(__x86_64__)

// The next two functions convert blocks of kBlock numbers by the processor's own instructions, and
// return how many numbers these blocks hold. The caller converts the rest. The instructions make
// another NaN of a NaN than the tables do, so a block with a NaN is converted again by table.
constexpr size_t kBlock = 32;
constexpr size_t kNumbersAtOnce = 8;

__attribute__((target("avx,f16c"))) size_t FromFloatsByF16C(const float* floats, uint16_t* halves,
                                                            size_t count) {
  size_t done = 0;
  for (; done + kBlock <= count; done += kBlock) {
    __m256 nan = _mm256_setzero_ps();
    for (size_t i = done; i < done + kBlock; i += kNumbersAtOnce) {
      const __m256 values = _mm256_loadu_ps(floats + i);
      nan = _mm256_or_ps(nan, _mm256_cmp_ps(values, values, _CMP_UNORD_Q));
      _mm_storeu_si128(reinterpret_cast<__m128i*>(halves + i),
                       _mm256_cvtps_ph(values, _MM_FROUND_TO_NEAREST_INT | _MM_FROUND_NO_EXC));
    }
    if (_mm256_movemask_ps(nan)) FromFloatsByTable(floats + done, halves + done, kBlock);
  }
  return done;
}

__attribute__((target("avx,f16c"))) size_t ToFloatsByF16C(const uint16_t* halves, float* floats,
                                                          size_t count) {
  size_t done = 0;
  for (; done + kBlock <= count; done += kBlock) {
    __m256 nan = _mm256_setzero_ps();
    for (size_t i = done; i < done + kBlock; i += kNumbersAtOnce) {
      const __m256 values =
          _mm256_cvtph_ps(_mm_loadu_si128(reinterpret_cast<const __m128i*>(halves + i)));
      nan = _mm256_or_ps(nan, _mm256_cmp_ps(values, values, _CMP_UNORD_Q));
      _mm256_storeu_ps(floats + i, values);
    }
    if (_mm256_movemask_ps(nan)) ToFloatsByTable(halves + done, floats + done, kBlock);
  }
  return done;
}

bool HasF16C() { return __builtin_cpu_supports("avx") && __builtin_cpu_supports("f16c"); }

#endif

}  // namespace

uint16_t Float16::FromFloat(float value) {
  const uint32_t bits = std::bit_cast<uint32_t>(value);
  const uint32_t mantissa = bits & 0x7FFFFF;
  const uint32_t shift = kTables.shift[bits >> 23];
  uint32_t half = kTables.base[bits >> 23] + (mantissa >> shift);

  // Round up if the part that was cut off is more than half a step, or if it is just half a step
  // and `half` is odd. The rounding bit is the highest one of that part. For floats from 2^-25 up
  // to 2^-24, the smallest half-precision number, it is the leading 1 that a float doesn't store.
  constexpr uint32_t kExponentOfHalfTheSmallest = 102;  // 127 - 25
  const uint32_t rounding_bit = 1u << (shift - 1);
  const bool at_least_half =
      (mantissa & rounding_bit) || ((bits >> 23) & 0xFF) == kExponentOfHalfTheSmallest;
  const bool above_half_or_odd = (mantissa & (rounding_bit - 1)) || (half & 1);
  const bool finite = (half & 0x7C00) != 0x7C00;
  if (at_least_half && above_half_or_odd && finite) ++half;
  return static_cast<uint16_t>(half);
}

float Float16::ToFloat(uint32_t bits) {
  const uint32_t sign_and_exponent = (bits & 0xFFFF) >> 10;
  return std::bit_cast<float>(kTables.mantissa[kTables.offset[sign_and_exponent] + (bits & 0x3FF)] +
                              kTables.exponent[sign_and_exponent]);
}

void Float16::FromFloats(const float* floats, uint16_t* halves, size_t count) {
  size_t done = 0;
#if defined(__x86_64__)
  if (HasF16C()) done = FromFloatsByF16C(floats, halves, count);
#endif
  FromFloatsByTable(floats + done, halves + done, count - done);
}

void Float16::ToFloats(const uint16_t* halves, float* floats, size_t count) {
  size_t done = 0;
#if defined(__x86_64__)
  if (HasF16C()) done = ToFloatsByF16C(halves, floats, count);
#endif
  ToFloatsByTable(halves + done, floats + done, count - done);
}

}  // namespace quiren
