#include <gmock/gmock.h>

#include "proprietary/backends/zuna/v1/tiling/ConstantPlaces.h"

namespace quiren::zuna::V1_X::tile {
namespace {

using testing::ElementsAre;
using testing::Optional;

struct Command {
  bool convolves = false;
  uint8_t channelWise = 0;
  bool hasPRelu = false;
  qir::DataType type = qir::DataType::Int8Symmetric;

  TileLayerInfo GetInfo() const {
    TileLayerInfo info;
    const auto add = [&](qir::LayerKind kind) {
      MemberInfo& member = info.members.emplace_back();
      member.kind = kind;
      member.input.type = member.output.type = type;
      member.channelWiseClass = channelWise;
    };
    if (convolves) add(qir::LayerKind::Conv2DLayer);
    if (channelWise != 0) add(qir::LayerKind::ChannelWiseAddLayer);
    if (hasPRelu) add(qir::LayerKind::PReluLayer);
    if (info.members.empty()) add(qir::LayerKind::ReLULayer);
    return info;
  }
};

TEST(ConstantPlaces, OfOneCommand) {
  const auto find = [](const Command& command, uint32_t channels, bool isCut) {
    return LookupConfigBuffer(command.GetInfo(), channels, isCut);
  };
  const Command both{false, 1, true};
  EXPECT_THAT(find(both, 432, true), Optional(ElementsAre(99, 72, 45, 18, 0, 0)));
  EXPECT_EQ(find(both, 433, true), std::nullopt);
  EXPECT_THAT(find({false, 3, true}, 384, true), Optional(ElementsAre(104, 80, 56, 32, 0, 0)));
  EXPECT_EQ(find({false, 3, false, qir::DataType::Float16}, 16, false), std::nullopt);
  const Command prelu{false, 0, true, qir::DataType::Float16};
  EXPECT_THAT(find(prelu, 2048, false), Optional(ElementsAre(0, 0, 0, 0, 0, 0)));
  EXPECT_EQ(find({}, 2049, false), std::nullopt);
}

TEST(ConstantPlaces, OfTwoCommands) {
  constexpr auto kHalf = qir::DataType::Float16;
  const auto find = [](const Command& first, uint32_t a, const Command& second, uint32_t b) {
    return LookupFusedCfgBufConfig(first.GetInfo(), a, second.GetInfo(), b);
  };
  EXPECT_THAT(find({true, 1}, 1024, {}, 8), Optional(ElementsAre(17, 0, 0, 0, 4, 0)));
  EXPECT_THAT(find({true, 2, true, kHalf}, 304, {false, 2, true, kHalf}, 512),
              Optional(ElementsAre(109, 58, 90, 16, 96, 0)));
  EXPECT_THAT(find({true, 3}, 512, {}, 1024), Optional(ElementsAre(96, 0, 0, 0, 64, 0)));
  EXPECT_EQ(find({true, 3}, 513, {}, 1024), std::nullopt);
  EXPECT_EQ(find({true}, 8, {false, 3}, 1024), std::nullopt);
  EXPECT_EQ(find({true}, 8, {true, 0, false, kHalf}, 8), std::nullopt);  // of two types
  EXPECT_THAT(find({}, 8, {}, 1024), Optional(ElementsAre(0, 0, 0, 0, 0, 0)));
  EXPECT_EQ(find({}, 8, {}, 1025), std::nullopt);
}

}  // namespace
}  // namespace quiren::zuna::V1_X::tile
