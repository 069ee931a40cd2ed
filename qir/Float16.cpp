#include "qir/Float16.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#if defined(__x86_64__)
#include <immintrin.h>
#endif

namespace quiren {
namespace {

// FromFloat and ToFloat look the exponent of a number up in tables, as in "Fast Half Float
// Conversions" (J. van der Zijp, 2008). The names `half` and `halves` stand for half-precision
// numbers. From the highest bit down, a half has 1 bit for the sign, 5 for the exponent and 10 for
// the mantissa, and a float has 1, 8 and 23. Both leave out the leading 1 of the mantissa, unless
// the number is too small for that: then it is called subnormal.

constexpr uint32_t kSignOfFloat = 0x80000000;
constexpr uint32_t kLeadingOne = 0x00800000;  // of a float's mantissa, which doesn't store it
constexpr int kInfiniteHalf = 0x7C00;
constexpr int kExtraBits = 23 - 10;  // of a float's mantissa, which a half doesn't have

// How floats with a certain exponent become halves. FromFloat puts the leading 1 in front of the
// mantissa, cuts off the lowest `numCutBits` bits, and adds `exponentBits` to the remaining number.
struct HalfRule {
  int exponentBits;
  int numCutBits;
};

// Returns how floats with this exponent become halves. For example, the exponent of 1.5 is 0,
// and that of 2 is 1.
constexpr HalfRule GetHalfRule(int exponent) {
  // A mantissa has 24 bits with its leading 1. If 25 bits are cut off, the result is always 0. If
  // only 24 were cut off, it could still be rounded up to 1.
  constexpr int kMoreThanAllBits = 25;

  // The largest exponent of a half is 15. Larger numbers become infinity.
  if (exponent > 15) return {.exponentBits = kInfiniteHalf, .numCutBits = kMoreThanAllBits};

  // The smallest exponent of a half is -14. A float with a smaller exponent gets the exponent
  // -14, too, but loses more bits of its mantissa: two more if its exponent is -16.
  const int halfExponent = std::max(exponent, -14);
  const int numMoreBits = halfExponent - exponent;
  const int numCutBits = std::min(kExtraBits + numMoreBits, kMoreThanAllBits);

  // A half stores its exponent plus 15, from bit 10 on. FromFloat adds `exponentBits` and the
  // mantissa. The leading 1 of the mantissa is at bit 10, too, so it increases the stored exponent
  // by 1. That is why `exponentBits` only has the exponent plus 14. In a subnormal half, the
  // leading 1 is at a lower bit, and the stored exponent stays 0.
  return {.exponentBits = (halfExponent + 14) << 10, .numCutBits = numCutBits};
}

// The index is the exponent as a float stores it, which is 127 more than the exponent itself. There
// is no rule for the highest one, 255, which infinity and NaNs have.
constexpr std::array<HalfRule, 255> kHalfRules = [] {
  std::array<HalfRule, 255> rules{};
  for (int i = 0; i < 255; ++i) rules[i] = GetHalfRule(i - 127);
  return rules;
}();

// Cuts off the lowest `numBits` bits of `number`: divides it by 2^numBits, and rounds the quotient
// to the nearest integer. If two integers are equally near, returns the even one: 2.5 becomes 2,
// and 3.5 becomes 4.
uint32_t CutOffBits(uint32_t number, int numBits) {
  const uint32_t roundedDown = number >> numBits;
  const uint32_t cutOff = number & ((1u << numBits) - 1);

  // Round up if the bits that were cut off stand for more than 1/2. If they stand for exactly 1/2,
  // round up only if `roundedDown` is odd, so that the result is even.
  const uint32_t halfway = 1u << (numBits - 1);
  const uint32_t isOdd = roundedDown & 1;
  const bool roundsUp = cutOff + isOdd > halfway;
  return roundedDown + roundsUp;
}

// For converting a half to a float, whose bits are the sum of an entry of each table.
struct ToFloatTables {
  uint32_t signAndExponent[64];  // the index is the highest 6 bits of the half
  uint32_t mantissa[2048];       // for the mantissas of subnormal halves, and then of normal ones
};

// Makes the tables for converting a half to a float. The float is the sum of two entries: one for
// the sign and the exponent of the half, and one for its mantissa.
constexpr ToFloatTables MakeToFloatTables() {
  ToFloatTables tables{};
  for (uint32_t mantissa = 0; mantissa < 1024; ++mantissa) {
    // A subnormal half stands for the number `mantissa * 2^-24`. Its entry is the complete float
    // for this number, with the exponent.
    const float subnormal = static_cast<float>(mantissa) * 0x1p-24f;
    tables.mantissa[mantissa] = std::bit_cast<uint32_t>(subnormal);
    // The entry of a normal half is only the mantissa of the float: the mantissa of the half, and
    // behind it kExtraBits zeros.
    tables.mantissa[1024 + mantissa] = mantissa << kExtraBits;
  }

  for (uint32_t exponent = 0; exponent < 32; ++exponent) {
    // A half stores its exponent plus 15, and a float plus 127.
    uint32_t floatExponent = exponent + 127 - 15;
    if (exponent == 0) floatExponent = 0;     // subnormal: `tables.mantissa` has the whole float
    if (exponent == 31) floatExponent = 255;  // infinity and NaN
    const uint32_t positive = floatExponent << 23;
    tables.signAndExponent[exponent] = positive;
    tables.signAndExponent[exponent + 32] = positive | kSignOfFloat;
  }
  return tables;
}

constexpr ToFloatTables kToFloat = MakeToFloatTables();

// Load and Store read and write the element `i` of an array that needn't be aligned to its type.
// They take a pointer to void, since the compiler assumes that a pointer to T is aligned, even if
// only memcpy uses it.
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

// The CPU's own instructions convert kNumbersAtOnce numbers at a time. But they can convert a NaN
// to other bits than FromFloat and ToFloat do, so a block of kBlock numbers that has a NaN is
// converted again, by table.
constexpr size_t kBlock = 32;
constexpr size_t kNumbersAtOnce = 8;

// Converts as many floats as fill whole blocks, with special instructions of the CPU, and returns
// their number. The caller must convert the remaining ones.
__attribute__((target("avx,f16c"))) size_t FromFloatsByF16C(const float* floats, uint16_t* halves,
                                                            size_t count) {
  size_t done = 0;
  for (; done + kBlock <= count; done += kBlock) {
    __m256 nan = _mm256_setzero_ps();
    for (size_t i = done; i < done + kBlock; i += kNumbersAtOnce) {
      const __m256 values = _mm256_loadu_ps(floats + i);

      // Only a NaN can't be compared with itself. `nan` remembers whether there was one.
      nan = _mm256_or_ps(nan, _mm256_cmp_ps(values, values, _CMP_UNORD_Q));
      _mm_storeu_si128(reinterpret_cast<__m128i*>(halves + i),
                       _mm256_cvtps_ph(values, _MM_FROUND_TO_NEAREST_INT | _MM_FROUND_NO_EXC));
    }
    // If the block has a NaN, convert it again by table. The CPU can convert a NaN to other bits
    // than FromFloat does.
    if (_mm256_movemask_ps(nan)) FromFloatsByTable(floats + done, halves + done, kBlock);
  }
  return done;
}

// Converts as many halves as fill whole blocks, with special instructions of the CPU, and returns
// their number. The caller must convert the remaining ones.
__attribute__((target("avx,f16c"))) size_t ToFloatsByF16C(const uint16_t* halves, float* floats,
                                                          size_t count) {
  size_t done = 0;
  for (; done + kBlock <= count; done += kBlock) {
    __m256 nan = _mm256_setzero_ps();
    for (size_t i = done; i < done + kBlock; i += kNumbersAtOnce) {
      const __m256 values =
          _mm256_cvtph_ps(_mm_loadu_si128(reinterpret_cast<const __m128i*>(halves + i)));

      // Only a NaN can't be compared with itself. `nan` remembers whether there was one.
      nan = _mm256_or_ps(nan, _mm256_cmp_ps(values, values, _CMP_UNORD_Q));
      _mm256_storeu_ps(floats + i, values);
    }
    // If the block has a NaN, convert it again by table. The CPU can convert a NaN to other bits
    // than ToFloat does.
    if (_mm256_movemask_ps(nan)) ToFloatsByTable(halves + done, floats + done, kBlock);
  }
  return done;
}

bool HasF16C() { return __builtin_cpu_supports("avx") && __builtin_cpu_supports("f16c"); }

#endif

}  // namespace

// Returns the bits of the half-precision number that is nearest to `value`. Of two that are equally
// near it is the even one, that is, the one whose lowest bit is 0.
uint16_t Float16::FromFloat(float value) {
  const uint32_t bits = std::bit_cast<uint32_t>(value);
  const uint32_t sign = (bits & kSignOfFloat) >> 16;
  const uint32_t exponent = (bits >> 23) & 0xFF;
  const uint32_t mantissa = bits & 0x7FFFFF;

  // Infinity stays infinity, and a NaN keeps the upper bits of its mantissa.
  if (exponent == 0xFF) return sign | kInfiniteHalf | (mantissa >> kExtraBits);

  // The exponent tells how many bits of the mantissa a half has room for.
  const auto [exponentBits, numCutBits] = kHalfRules[exponent];
  const uint32_t fullMantissa = mantissa | kLeadingOne;  // floats without this 1 become 0 anyway
  return sign | (exponentBits + CutOffBits(fullMantissa, numCutBits));
}

float Float16::ToFloat(uint32_t bits) {
  const uint32_t signAndExponent = (bits >> 10) & 0x3F;
  const uint32_t mantissa = bits & 0x3FF;

  // The table of mantissas begins with those of subnormal numbers, whose exponent is 0.
  const bool isNormal = bits & 0x7C00;
  const uint32_t firstMantissa = isNormal ? 1024 : 0;
  return std::bit_cast<float>(kToFloat.signAndExponent[signAndExponent] +
                              kToFloat.mantissa[firstMantissa + mantissa]);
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
