#include <gtest/gtest.h>

#include <cmath>

#include "proprietary/backends/zuna/v3/ElementWiseMultiplier.h"

namespace quiren::zuna::V3_0 {
namespace {

using qir::DataType;

// The engine scales its results by a factor, which it needs as `multiplier * 2^-shift`. A factor is
// too large if it needs a smaller shift than the engine supports. `isProduct` tells whether the
// engine multiplies two operands. The smallest shifts are:
//
//   products of integers         31
//   other results of integers    11 for 8 bits, 19 for more
//   floats                       0
//
// {} stands for a factor or a type that the engine doesn't support.
TEST(ElementWiseMultiplier, FactorsAreQuantizedForTheirType) {
  constexpr int32_t kHalf = 1 << 30;  // 0.5 as a multiplier with 31 fractional bits
  const struct {
    DataType type;
    bool isProduct;
    float factor;
    QuantizedMultiplier expected;
  } cases[] = {
      // For 8-bit products, and only for these, 0.5 has a form of its own.
      {DataType::Int8Asymmetric, true, 0.5f, {INT32_MAX, 32}},
      {DataType::Int8Asymmetric, false, 0.5f, {kHalf, 31}},
      {DataType::Int16Symmetric, true, 0.5f, {kHalf, 31}},
      // Products of integers can't be scaled by exactly 1, so 1 becomes the next smaller factor.
      {DataType::UInt8Asymmetric, true, 1.000001f, {INT32_MAX, 31}},  // counts as 1
      {DataType::UInt8Asymmetric, true, 1.00001f, {}},                // too large
      // 2^19 is 2^30 * 2^-11, so it needs a shift of 11.
      {DataType::UInt8Asymmetric, false, 0x1p19f, {kHalf, 11}},
      {DataType::Int32, false, 0x1p19f, {}},  // too large
      {DataType::Float16, true, 0x1p19f, {kHalf, 11}},
      {DataType::Int64, false, 0.5f, {}},  // the engine doesn't support this type
  };
  for (const auto& c : cases) {
    EXPECT_EQ(GetElwMultiplierAndShifts(c.type, c.factor, c.isProduct), c.expected)
        << c.type << " " << c.factor;
  }
}

// The engine must scale the products of two operands to the scale of the result. For 8-bit results,
// it can do that with factors from 2^-32 to 1. Smaller ones need a larger shift than the command
// can hold. Here the factor is the scale of `second`, since the other scales are 1. `type` is that
// of the result.
TEST(ElementWiseMultiplier, KnowsWhichProductsCanBeScaled) {
  const struct {
    DataType type;
    float scale;
    bool isRepresentable;
  } cases[] = {
      {DataType::Int8Asymmetric, 1, true},         {DataType::Int8Asymmetric, 2, false},
      {DataType::Int8Asymmetric, 0x1p-32f, true},  {DataType::Int8Asymmetric, 0x1p-33f, false},
      {DataType::Int8Asymmetric, INFINITY, false}, {DataType::Float16, 1, true},
      {DataType::Float16, INFINITY, false},        {DataType::Int64, 0.5f, false},
  };
  for (const auto& c : cases) {
    const qir::Shape operand(DataType::Int8Asymmetric, {1, 1, 1, 1}, 1, 0);
    const qir::Shape second(DataType::Int8Asymmetric, {1, 1, 1, 1}, c.scale, 0);
    const qir::Shape result(c.type, {1, 1, 1, 1}, 1, 0);
    EXPECT_EQ(IsElwRequantRepresentable(operand, result, second), c.isRepresentable)
        << c.type << " " << c.scale;
  }
}

}  // namespace
}  // namespace quiren::zuna::V3_0
