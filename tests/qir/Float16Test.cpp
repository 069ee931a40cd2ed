#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <cstring>
#include <limits>
#include <vector>

#include "qir/Float16.h"

namespace quiren {
namespace {

// Converts floats to the bits of half-precision numbers. Of two numbers that are equally near, the
// result is the one whose last bit is 0. The largest finite half-precision number is 65504, and the
// smallest above 0 is 2^-24.
TEST(Float16, RoundsToNearestEven) {
  const struct {
    float value;
    uint16_t bits;
  } cases[] = {
      {1.0f, 0x3C00},
      {-2.0f, 0xC000},
      {-0.0f, 0x8000},
      {65504.0f, 0x7BFF},
      // The number after 65504 would be 65536. From the middle between them on, floats become
      // infinity.
      {65519.0f, 0x7BFF},
      {65520.0f, 0x7C00},
      {-1.0e10f, 0xFC00},
      // Near 0, the numbers are multiples of 2^-24: here 1, 0.5, 0.75 and 1.5 times 2^-24.
      {std::ldexp(1.0f, -24), 0x0001},
      {std::ldexp(1.0f, -25), 0x0000},
      {std::ldexp(1.5f, -25), 0x0001},
      {std::ldexp(1.5f, -24), 0x0002},
      // Between 1 and 2, they are 2^-10 apart. These floats are in the middle between two of them.
      {1.0f + std::ldexp(1.0f, -11), 0x3C00},
      {1.0f + std::ldexp(3.0f, -11), 0x3C02},
      {std::bit_cast<float>(0x7FC02000u), 0x7E01},  // a NaN keeps its high ten bits
  };
  for (const auto& c : cases) EXPECT_EQ(Float16::FromFloat(c.value), c.bits) << c.value;
}

TEST(Float16, EveryValueIsTheSameAfterConversionToFloatAndBack) {
  EXPECT_EQ(Float16::ToFloat(0x3555), 0.333251953125f);  // the nearest number to 1/3
  EXPECT_EQ(Float16::ToFloat(0xABCD0001), std::ldexp(1.0f, -24)) << "only the low 16 bits count";
  EXPECT_EQ(Float16::ToFloat(0xFC00), -std::numeric_limits<float>::infinity());
  for (uint32_t bits = 0; bits < 0x10000; ++bits) {
    const float value = Float16::ToFloat(bits);
    // The format has a sign bit, 5 bits of exponent and 10 of mantissa. The highest exponent stands
    // for infinities and NaNs, the exponent 0 for numbers without the leading 1.
    const int exponent = (bits >> 10) & 0x1F;
    if (exponent < 31) {
      const int mantissa = exponent ? 1024 + (bits & 0x3FF) : bits & 0x3FF;
      const float magnitude = std::ldexp(mantissa, (exponent ? exponent : 1) - 25);
      ASSERT_EQ(value, bits & 0x8000 ? -magnitude : magnitude) << bits;
    }
    ASSERT_EQ(Float16::FromFloat(value), bits);
  }
}

// Arrays are converted by faster code, which could treat NaNs, odd lengths or odd addresses
// differently.
TEST(Float16, ArraysConvertLikeSingleValues) {
  // Convert floats from the whole range, NaNs included. The conversion begins at element 1, so that
  // the addresses are odd multiples of the element's size.
  std::vector<float> floats;
  for (uint64_t bits = 0; bits <= 0xFFFFFFFF; bits += 0x4321) {
    floats.push_back(std::bit_cast<float>(static_cast<uint32_t>(bits)));
  }
  std::vector<uint16_t> halves(floats.size());
  Float16::FromFloats(floats.data() + 1, halves.data() + 1, floats.size() - 1);
  for (size_t i = 1; i < floats.size(); ++i) {
    ASSERT_EQ(halves[i], Float16::FromFloat(floats[i])) << std::bit_cast<uint32_t>(floats[i]);
  }

  // Convert back every value of 16 bits.
  halves.resize(0x10000);
  for (size_t i = 0; i < halves.size(); ++i) halves[i] = static_cast<uint16_t>(i);
  floats.resize(halves.size());
  Float16::ToFloats(halves.data() + 1, floats.data() + 1, halves.size() - 1);
  for (size_t i = 1; i < halves.size(); ++i) {
    ASSERT_EQ(std::bit_cast<uint32_t>(floats[i]), std::bit_cast<uint32_t>(Float16::ToFloat(i)));
  }
}

// The memory of callers need not be aligned. Sanitizers report code that relies on it.
//
// The two numbers 0 and 1 are converted to floats and back. They first lie at halves + 1, and in
// the end at halves. So the upper byte of the 1 ends up in halves[3].
TEST(Float16, ArraysMayLieAtOddAddresses) {
  uint8_t floats[9] = {}, halves[5] = {};
  const uint16_t one = 0x3C00;
  std::memcpy(halves + 3, &one, sizeof(one));
  Float16::ToFloats(reinterpret_cast<uint16_t*>(halves + 1), reinterpret_cast<float*>(floats + 1),
                    /*count=*/2);
  Float16::FromFloats(reinterpret_cast<float*>(floats + 1), reinterpret_cast<uint16_t*>(halves),
                      /*count=*/2);
  EXPECT_EQ(halves[3], one >> 8);
}

}  // namespace
}  // namespace quiren
