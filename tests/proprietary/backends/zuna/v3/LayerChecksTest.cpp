#include <gtest/gtest.h>

#include "proprietary/backends/zuna/v3/LayerChecks.h"

namespace quiren::zuna::V3_0 {
namespace {

using qir::DataType;

// ZUNA 3.0 has few formats for data. All types with the same format belong to one data class.
TEST(LayerChecks, KnowsDataClassesAndHybridConvolutions) {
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

// The pooling engine moves a window over the image. Along each axis, the window can have at most 8
// pixels, and its stride must be neither 0 nor larger than the window. The arguments are the
// window's width and height, and then the stride along both.
TEST(LayerChecks, KnowsWhichWindowsAPoolCanMove) {
  EXPECT_FALSE(IsPoolWindowUnsupported({3, 8}, {3, 1}));
  EXPECT_TRUE(IsPoolWindowUnsupported({9, 3}, {1, 1}));  // the window is too wide
  EXPECT_TRUE(IsPoolWindowUnsupported({3, 3}, {1, 4}));  // the stride is larger than the height
  EXPECT_TRUE(IsPoolWindowUnsupported({0, 3}, {0, 1}));  // the horizontal stride is 0
}

// Despite its name, EncodePoolRecip is for the scales and positions of resizes. It multiplies a
// value by 2^23, and rounds it away from 0 to an integer of 37 bits in two's complement. The result
// has the lower 32 bits first, and then the upper five.
TEST(LayerChecks, NumbersOfResizesBecomeFixedPoint) {
  EXPECT_EQ(EncodePoolRecip(1.0 / 9), (FixedPoint23{0x000E38E4, 0}));      // 932067.6, rounded up
  EXPECT_EQ(EncodePoolRecip(-0.25), (FixedPoint23{0xFFE00000, 0x1F}));     // -2^21
  EXPECT_EQ(EncodePoolRecip(-0x1p-30), (FixedPoint23{0xFFFFFFFF, 0x1F}));  // -2^-7 becomes -1
  EXPECT_EQ(EncodePoolRecip(513), (FixedPoint23{0x00800000, 1}));          // 2^32 + 2^23
}

// If the second operand of an element-wise operation has a single channel, or a single image in its
// batch, the engine can repeat it to match the first operand. Both operands must have the same
// height and width. The extents are batch, height, width and channels.
TEST(LayerChecks, KnowsWhatTheEngineCanRepeat) {
  const struct {
    qir::Dimensions first, second;
    bool repeatsChannel, repeatsBatch;
  } cases[] = {
      {{1, 4, 4, 8}, {1, 4, 4, 1}, true, false},
      // Here the first operand would have to be repeated.
      {{1, 4, 4, 1}, {1, 4, 4, 8}, false, false},
      // Without a batch, an operand counts as a single image.
      {{2, 4, 4, 8}, {4, 4, 8}, false, true},
      {{2, 4, 4, 8}, {1, 4, 4, 1}, true, true},
      // The widths differ.
      {{2, 4, 4, 8}, {1, 4, 1, 8}, false, false},
      // If any extent is dynamic, both functions return false, even if it isn't the one to repeat.
      {{qir::kDynamic, 4, 4, 8}, {1, 4, 4, 1}, false, false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(IsChannelBroadcast(c.first, c.second), c.repeatsChannel) << c.first << c.second;
    EXPECT_EQ(IsBatchBroadcast(c.first, c.second), c.repeatsBatch) << c.first << c.second;
  }
}

}  // namespace
}  // namespace quiren::zuna::V3_0
