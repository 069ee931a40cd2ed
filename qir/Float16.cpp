#include "qir/Float16.h"

#include <bit>
#include <cstring>

#if defined(__x86_64__)
#include <immintrin.h>
#endif

namespace quiren {
namespace {

// The tables of "Fast Half Float Conversions" (J. van der Zijp, 2008).
struct Tables {
  // By the sign and exponent of a float: the half without its mantissa, and how far the float's
  // mantissa moves to the right to join it.
  uint16_t base[512];
  uint8_t shift[512];
  // A half becomes mantissa[offset[sign and exponent] + its mantissa] + exponent[sign and
  // exponent].
  uint32_t mantissa[2048];
  uint32_t exponent[64];
  uint16_t offset[64];
};

constexpr Tables MakeTables() {
  Tables t{};
  for (int i = 0; i < 256; ++i) {
    const int e = i - 127;
    if (e < -24) {
      t.base[i] = 0, t.shift[i] = 24;
    } else if (e < -14) {
      t.base[i] = 0x0400 >> (-e - 14), t.shift[i] = -e - 1;
    } else if (e <= 15) {
      t.base[i] = (e + 15) << 10, t.shift[i] = 13;
    } else {
      t.base[i] = 0x7C00, t.shift[i] = e < 128 ? 24 : 13;
    }
    t.base[i + 256] = t.base[i] | 0x8000;
    t.shift[i + 256] = t.shift[i];
  }

  for (uint32_t i = 1; i < 1024; ++i) {  // subnormal halves are normal floats
    uint32_t mantissa = i << 13;
    uint32_t exponent = 0x38800000;
    for (; !(mantissa & 0x00800000); mantissa <<= 1) exponent -= 0x00800000;
    t.mantissa[i] = exponent | (mantissa & ~0x00800000u);
  }
  for (uint32_t i = 1024; i < 2048; ++i) t.mantissa[i] = 0x38000000 + ((i - 1024) << 13);
  for (uint32_t i = 0; i < 32; ++i) {
    t.exponent[i] = i < 31 ? i << 23 : 0x47800000;
    t.exponent[i + 32] = t.exponent[i] | 0x80000000;
    t.offset[i] = t.offset[i + 32] = i == 0 ? 0 : 1024;
  }
  return t;
}

constexpr Tables kTables = MakeTables();

// Numbers may lie at any address. A pointer to their own type would deny that, even to memcpy.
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

// The instructions give a NaN another payload than the tables do, so a block that holds one goes by
// table. Both return how many values they converted.
constexpr size_t kBlock = 32;

__attribute__((target("avx,f16c"))) size_t FromFloatsByF16C(const float* floats, uint16_t* halves,
                                                            size_t count) {
  size_t done = 0;
  for (; done + kBlock <= count; done += kBlock) {
    __m256 nan = _mm256_setzero_ps();
    for (size_t i = done; i < done + kBlock; i += 8) {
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
    for (size_t i = done; i < done + kBlock; i += 8) {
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

  // Between 2^-25 and 2^-24 the rounding bit is the leading 1 that a float does not store.
  constexpr uint32_t kExponentOfHalfTheSmallest = 102;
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
