#include "qir/Float16.h"

#include <bit>
#include <cstring>

#if defined(__x86_64__)
#include <immintrin.h>
#endif

namespace quiren {
namespace {

// The conversions look the sign and the exponent of a number up in tables, as in "Fast Half Float
// Conversions" (J. van der Zijp, 2008). The names `half` and `halves` stand for half-precision
// numbers. From the highest bit down, a half has 1 bit for the sign, 5 for the exponent and 10 for
// the mantissa, and a float has 1, 8 and 23. Both leave out the leading 1 of the mantissa, unless
// the number is too small for that: then it is called subnormal.

constexpr uint32_t kSignOfHalf = 0x8000, kSignOfFloat = 0x80000000;
constexpr uint32_t kLeadingOne = 0x00800000;    // of a float's mantissa, which doesn't store it
constexpr uint16_t kLeadingOneOfHalf = 0x0400;  // likewise; only subnormal halves store it
constexpr uint16_t kInfiniteHalf = 0x7C00;
constexpr uint32_t kExponentOffset = 127 - 15;  // between the exponents that float and half store
constexpr int kExtraBits = 23 - 10;             // of a float's mantissa, which a half doesn't have

// For converting a float to a half. The index is the sign and the exponent of the float, its
// highest 9 bits. Before rounding,
//   half = base[index] + (mantissa of the float >> shift[index])
struct FromFloatTables {
  uint16_t base[512];
  uint8_t shift[512];
};

// Makes the tables for converting a float to a half. `base` holds the sign and the exponent of the
// half, and `shift` tells how many bits of the float's mantissa are cut off.
constexpr FromFloatTables MakeFromFloatTables() {
  constexpr int kAllBits = 24;  // of a float's mantissa, with its leading 1
  FromFloatTables tables{};
  for (int storedExponent = 0; storedExponent < 256; ++storedExponent) {
    uint16_t& base = tables.base[storedExponent];
    uint8_t& shift = tables.shift[storedExponent];
    const int exponent = storedExponent - 127;
    if (exponent < -24) {  // too small: becomes 0
      base = 0, shift = kAllBits;
    } else if (exponent < -14) {
      // Becomes a subnormal half. All of these have the exponent -14, so the mantissa moves to the
      // right by the difference. Its leading 1 is stored, and `base` holds it: for 2^-16, the
      // difference is 2, and `base` is 0x0400 >> 2.
      const int difference = -14 - exponent;
      base = kLeadingOneOfHalf >> difference, shift = kExtraBits + difference;
    } else if (exponent <= 15) {  // becomes a normal half
      base = (exponent + 15) << 10, shift = kExtraBits;
    } else if (exponent < 128) {  // too large: becomes infinity
      base = kInfiniteHalf, shift = kAllBits;
    } else {  // is infinity, or a NaN, which keeps the upper bits of its mantissa
      base = kInfiniteHalf, shift = kExtraBits;
    }

    // Negative floats are converted alike, but for the sign.
    const int negative = storedExponent + 256;
    tables.base[negative] = base | kSignOfHalf;
    tables.shift[negative] = shift;
  }
  return tables;
}

// For converting a half to a float. `signAndExponent` stands for the highest 6 bits of the half:
//   float = mantissa[offset[signAndExponent] + mantissa of the half] + exponent[signAndExponent]
// The first 1024 entries of `mantissa` are for subnormal halves, the others for normal ones.
struct ToFloatTables {
  uint32_t mantissa[2048];
  uint32_t exponent[64];
  uint16_t offset[64];
};

// Makes the tables for converting a half to a float.
constexpr ToFloatTables MakeToFloatTables() {
  ToFloatTables tables{};

  // A subnormal half becomes a normal float: its mantissa moves to the left until it has a leading
  // 1, which a float doesn't store, and the exponent decreases with each step.
  for (uint32_t i = 1; i < 1024; ++i) {
    uint32_t mantissa = i << 13;
    uint32_t exponent = (kExponentOffset + 1) << 23;
    for (; !(mantissa & kLeadingOne); mantissa <<= 1) exponent -= 1 << 23;
    tables.mantissa[i] = exponent | (mantissa & ~kLeadingOne);
  }

  // All other halves keep their mantissa, and their exponent gets the offset.
  for (uint32_t i = 0; i < 1024; ++i) {
    tables.mantissa[1024 + i] = (kExponentOffset << 23) + (i << 13);
  }

  // What to add to the entries of `mantissa`, which contain kExponentOffset already. The highest
  // exponent stands for infinity and NaN. It is 31 in a half, and 255 in a float.
  for (uint32_t storedExponent = 0; storedExponent < 32; ++storedExponent) {
    const bool isFinite = storedExponent < 31;
    const bool isSubnormal = storedExponent == 0;
    const uint32_t exponent = (isFinite ? storedExponent : 255 - kExponentOffset) << 23;
    const uint16_t offset = isSubnormal ? 0 : 1024;
    const uint32_t negative = storedExponent + 32;
    tables.exponent[storedExponent] = exponent;
    tables.exponent[negative] = exponent | kSignOfFloat;
    tables.offset[storedExponent] = tables.offset[negative] = offset;
  }
  return tables;
}

constexpr FromFloatTables kFromFloat = MakeFromFloatTables();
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
// to another NaN than the tables do, so a block of kBlock numbers that has a NaN is converted
// again, by table.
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
    // Convert a block with a NaN again, since the CPU may have made another NaN than the tables.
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
    // Convert a block with a NaN again, since the CPU may have made another NaN than the tables.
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
  const uint32_t signAndExponent = bits >> 23;
  const uint32_t mantissa = bits & 0x7FFFFF;

  // Round down: the lower bits of the mantissa are cut off.
  const uint32_t shift = kFromFloat.shift[signAndExponent];
  uint32_t half = kFromFloat.base[signAndExponent] + (mantissa >> shift);

  // Floats between 2^-25 and 2^-24, the smallest half-precision number above 0, can be rounded up
  // to the latter. So far, `half` stands for 0, since even the leading 1 of their mantissa is cut
  // off. This 1 isn't in `mantissa`, so add it to the part that was cut off.
  const uint32_t exponent = signAndExponent & 0xFF;
  const bool isLeadingOneCutOff = exponent == 127 - 25;
  const uint32_t cutOff = (mantissa & ((1u << shift) - 1)) | (isLeadingOneCutOff ? kLeadingOne : 0);

  // Round up if the part that was cut off is more than half a step between half-precision numbers,
  // or exactly half a step and `half` is odd. A NaN isn't rounded.
  const uint32_t halfStep = 1u << (shift - 1);
  const bool isOdd = half & 1;
  const bool roundsUp = cutOff > halfStep || (cutOff == halfStep && isOdd);
  const bool isFinite = (half & kInfiniteHalf) != kInfiniteHalf;
  if (roundsUp && isFinite) ++half;
  return static_cast<uint16_t>(half);
}

float Float16::ToFloat(uint32_t bits) {
  const uint32_t signAndExponent = (bits & 0xFFFF) >> 10;
  const uint32_t mantissa = bits & 0x3FF;
  return std::bit_cast<float>(kToFloat.mantissa[kToFloat.offset[signAndExponent] + mantissa] +
                              kToFloat.exponent[signAndExponent]);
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
