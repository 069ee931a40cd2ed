#include <gtest/gtest.h>

#include "proprietary/backends/zuna/v3/LayerChecks.h"

namespace quiren::zuna::V3_0 {
namespace {

using qir::DataType;

// ZUNA 3.0 has few formats for data. All types with the same format belong to one data class.
TEST(LayerChecks, TypesBelongToDataClasses) {
  const struct {
    DataType type;
    std::optional<DataClass> expected;
  } cases[] = {
      {DataType::Int8Symmetric, DataClass::kSymmetric8Bit},
      {DataType::Int8Asymmetric, DataClass::kAsymmetric8Bit},
      {DataType::UInt8Asymmetric, DataClass::kAsymmetric8Bit},
      {DataType::Int32, DataClass::k16Bit},
      {DataType::Float32, DataClass::kHalf},
      {DataType::DLFloat16, DataClass::kDLHalf},
      {DataType::Int64, std::nullopt},
  };
  for (const auto& c : cases) EXPECT_EQ(GetDataClass(c.type), c.expected) << c.type;

  // A hybrid convolution computes in half precision with a symmetric 8-bit filter.
  EXPECT_TRUE(IsHybridFloatConv(DataType::Float32, DataType::Int8Symmetric));
  EXPECT_FALSE(IsHybridFloatConv(DataType::Float32, DataType::Int8Asymmetric));
  EXPECT_FALSE(IsHybridFloatConv(DataType::Int64, DataType::Int8Symmetric));
}

// Along each axis a window has at most 8 pixels, and its stride is neither 0 nor larger than the
// window.
TEST(LayerChecks, KnowsWhichWindowsAPoolCanMove) {
  EXPECT_FALSE(IsPoolWindowUnsupported({3, 8}, {3, 1}));
  EXPECT_TRUE(IsPoolWindowUnsupported({9, 3}, {1, 1}));
  EXPECT_TRUE(IsPoolWindowUnsupported({3, 3}, {1, 4}));
  EXPECT_TRUE(IsPoolWindowUnsupported({0, 3}, {0, 1}));
}

// The value times 2^23, rounded away from 0, as two's complement: the low 32 bits and five more.
TEST(LayerChecks, FactorsOfPoolsBecomeFixedPointNumbers) {
  EXPECT_EQ(EncodePoolRecip(1.0 / 9), (FixedPoint23{0x000E38E4, 0}));
  EXPECT_EQ(EncodePoolRecip(-0.25), (FixedPoint23{0xFFE00000, 0x1F}));
  EXPECT_EQ(EncodePoolRecip(-0x1p-30), (FixedPoint23{0xFFFFFFFF, 0x1F}));
  EXPECT_EQ(EncodePoolRecip(513), (FixedPoint23{0x00800000, 1}));
}

// The engine can repeat the second operand's only channel or only batch element, where rows and
// columns are those of the first operand.
TEST(LayerChecks, KnowsWhatTheEngineCanRepeat) {
  const struct {
    qir::Dimensions first, second;
    bool repeatsChannel, repeatsBatch;
  } cases[] = {
      {{1, 4, 4, 8}, {1, 4, 4, 1}, true, false},
      {{1, 4, 4, 1}, {1, 4, 4, 8}, false, false},
      {{2, 4, 4, 8}, {4, 4, 8}, false, true},
      {{2, 4, 4, 8}, {1, 4, 4, 1}, true, true},
      {{2, 4, 4, 8}, {1, 4, 1, 8}, false, false},
      {{qir::kDynamic, 4, 4, 8}, {1, 4, 4, 1}, false, false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(IsChannelBroadcast(c.first, c.second), c.repeatsChannel) << c.first << c.second;
    EXPECT_EQ(IsBatchBroadcast(c.first, c.second), c.repeatsBatch) << c.first << c.second;
  }
}

}  // namespace
}  // namespace quiren::zuna::V3_0
