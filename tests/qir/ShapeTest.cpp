#include <gmock/gmock.h>

#include "qir/Parameters.h"
#include "qir/Shape.h"

namespace quiren::qir {
namespace {

constexpr uint32_t D = kDynamic;

TEST(DataType, NamesArePrintedWithTheirSuffixButParsedWithout) {
  EXPECT_EQ(fmt::format("{}", DataType::UInt8Asymmetric), "UInt8-Asymmetric");
  // Int8 with the bit for asymmetric types (0x40), but without the one for quantised types (0x80).
  // Only both together make a type asymmetric.
  EXPECT_EQ(fmt::format("{}", static_cast<DataType>(0x4B)), "Int8");
  EXPECT_EQ(ParseDataType("Float32"), DataType::Float32);
  EXPECT_EQ(ParseDataType("float32"), DataType::Invalid);
  EXPECT_EQ(ParseDataType("Int8-Symmetric"), DataType::Invalid);
}

// Dimensions::W names the width of an image and of a volume, a number just the position of an
// extent.
TEST(Dimensions, CanBeReadByTheNameOfTheAxis) {
  const Dimensions volume{1, 2, 3, 4, 5};  // batch, depth, height, width, channels
  EXPECT_EQ(volume[Dimensions::W], 4u);
  EXPECT_EQ(volume[2], 3u);
  EXPECT_EQ(volume.Get(4), 5u);
  EXPECT_EQ((Dimensions{1, 2, 3, 4}[Dimensions::W]), 3u);
}

// If there are fewer than four axes, some are added, and if there are more, the first ones are
// merged. The result is std::nullopt if there are more than four and one extent is dynamic. A
// dynamic first extent is the batch, so it stays in front.
TEST(Dimensions, CanBeBroughtToFourAxes) {
  const struct {
    Dimensions in;
    std::optional<Dimensions> out;
  } cases[] = {
      {{}, Dimensions{1, 1, 1, 1}},     {{5}, Dimensions{1, 1, 1, 5}},
      {{2, 3}, Dimensions{1, 1, 2, 3}}, {{2, 3, 4, 5, 6, 7}, Dimensions{24, 5, 6, 7}},
      {{D, 7}, Dimensions{D, 1, 1, 7}}, {{D, 3, 4}, Dimensions{D, 1, 3, 4}},
      {{2, D, 4, 5, 6}, std::nullopt},  {{D, 2, 4, 5, 6}, std::nullopt},
  };
  for (const auto& c : cases) EXPECT_EQ(TryNormalizeTo4D(c.in), c.out) << c.in;

  // Where TryNormalizeTo4D returns std::nullopt, NormalizeTo4D ends the process.
  EXPECT_DEATH(NormalizeTo4D({2, D, 4, 5, 6}), "supports only fixed shape if rank > 4");
  EXPECT_DEATH(NormalizeTo4D({D, 2, 4, 5, 6}), "supports only 1D~4D. Got : 5");
}

// GetBroadcastMultiples returns how often the second operand must be repeated along each axis to
// get the extents of the first one.
TEST(Dimensions, FindsTheBroadcastMultiples) {
  EXPECT_EQ(GetBroadcastMultiples({2, 3, 4}, {3, 1}), (Dimensions{2, 1, 4}));
  EXPECT_EQ(GetBroadcastMultiples({3, 4}, {2, 3, 4}), std::nullopt);  // the second has more axes

  // Along a dynamic axis, the second operand must be dynamic, too, or lack the axis. The multiple
  // is then 1.
  EXPECT_EQ(GetBroadcastMultiples({D, 4}, {D, 4}), (Dimensions{1, 1}));
  EXPECT_EQ(GetBroadcastMultiples({D, 4}, {4}), (Dimensions{1, 1}));
  EXPECT_EQ(GetBroadcastMultiples({D, 4}, {1, 4}), std::nullopt);
}

// ComputeStridedOffset returns where an element lies in a padded layout. Its parameters are the
// extents, the number of the element, and the distance between neighbours along each axis.
TEST(Dimensions, ComputesTheOffsetOfAnElementFromStrides) {
  // There are five images with two rows of three elements. Rows begin 4 elements apart, images 10.
  // The element is number 2 in row 1 of image 4, counted from 0.
  const uint32_t element = 2 + 3 * (1 + 2 * 4);
  EXPECT_EQ(ComputeStridedOffset({3, 2, 5}, element, {1, 4, 10}), 2u + 4 + 40);
  // A distance of 0 ends the list, so the number of the image doesn't count.
  EXPECT_EQ(ComputeStridedOffset({3, 2, 5}, element, {1, 4, 0}), 2u + 4);
}

TEST(Shape, OnlyTheByteSizeOf64BitsIsRightForLargeShapes) {
  const Shape large(DataType::Int8, {65536, 65536});  // 2^32 bytes
  EXPECT_EQ(large.GetByteSize(), 0u);                 // only the lower 32 bits
  EXPECT_EQ(large.GetByteSize64(), uint64_t{1} << 32);
  EXPECT_EQ(Shape(DataType::Int8, {D}).GetByteSize64(), std::nullopt);
  // D - 1 is the largest extent that isn't dynamic. Three of them need more than 64 bits.
  EXPECT_EQ(Shape(DataType::Int8, {D - 1, D - 1, D - 1}).GetByteSize64(), std::nullopt);
}

// A QuantInfo refers to the array of its scales. If all of them are equal, a copy of the QuantInfo
// holds this scale itself, and no longer needs the array. Different scales stay in the array.
TEST(QuantInfo, ACopyHoldsOneScaleForEqualChannels) {
  std::vector<float> scales{0.5f, 0.5f, 0.5f};
  auto source =
      std::make_unique<Shape>(DataType::Int8Symmetric, Dimensions{3}, QuantInfo(scales, {}));
  const Shape copy = *source;
  // Neither the array nor the original has the scale 0.5 any more.
  scales = {1, 1, 1};
  source.reset();
  EXPECT_THAT(copy.quant.GetScales(), testing::ElementsAre(0.5f));

  scales = {0.5f, 0.25f, 2.0f};
  const Shape channels(DataType::Int8Symmetric, {3}, QuantInfo(scales, {}));
  EXPECT_EQ(channels.quant.GetScales().data(), scales.data());
  EXPECT_THAT(channels.ForChannels(1, 2).GetScales(), testing::ElementsAre(0.25f, 2.0f));
}

TEST(Shape, ScalesThatAreNearlyTheSameCountAsEqual) {
  const Shape a(DataType::Int8Asymmetric, {4}, 1.0f), b(DataType::Int8Asymmetric, {4}, 1.0000004f),
      c(DataType::Int8Asymmetric, {4}, 1.00001f), f(DataType::Float32, {4}, 3.0f);
  EXPECT_EQ(a, b);  // their scales differ only by a rounding error
  EXPECT_FALSE(a == c);
  EXPECT_FALSE(HasSameQuantization(a, c));
  EXPECT_TRUE(HasSameQuantization(a, f));  // always true for a type that isn't quantised
  EXPECT_FALSE(HasSameQuantization(a, {a.type, {1}, a.GetScale(), a.GetZeroPoint() + 1}));
}

TEST(Parameters, ArePrintedWithTheNamesOfTheirFields) {
  EXPECT_EQ(fmt::format("{}", NNSize{3, 2}), "(W:3, H:2)");
  EXPECT_EQ(fmt::format("{}", NNPadding{1, 2, 3, 4}), "(T:1, R:2, B:3, L:4)");
  EXPECT_EQ(fmt::format("{}", NNPadding3D{1, 2, 3, 4, 5, 6}),
            "(Front:1, Back:2, T:3, R:4, B:5, L:6)");
  // A pitch is printed as distances: 4 * 4 * 2 elements from image to image, 4 * 2 from row to row,
  // and 2 from pixel to pixel.
  EXPECT_EQ(fmt::format("{}", Pitch{4, 4, 2}), "(H:32, W:8, C:2)");
  EXPECT_EQ(fmt::format("{}", Pitch{}), "<invalid>");
  EXPECT_EQ(fmt::format("{}", static_cast<ResizeMode>(7)), "");  // no mode has this number
}

}  // namespace
}  // namespace quiren::qir
