#include <gmock/gmock.h>

#include "proprietary/backends/zuna/v1/tiling/ConstantPlaces.h"

namespace quiren::zuna::V1_X::tile {
namespace {

using testing::ElementsAre;
using testing::Optional;

constexpr auto kHalf = qir::DataType::Float16;

// A command with those of its layers that have constants for each channel.
struct Command {
  bool convolves = false;
  uint8_t channelWise = 0;  // MemberInfo::channelWiseClass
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

// The constants of a command must fit into the configuration buffer. When its channels are cut into
// tiles, there must also be room for the constants of the next tile.
TEST(ConstantPlaces, AreFoundForOneCommand) {
  const auto find = [](const Command& command, uint32_t channels, bool isCut) {
    return LookupConfigBuffer(command.GetInfo(), channels, isCut);
  };
  const Command addsAndActivates{.channelWise = 1, .hasPRelu = true};
  EXPECT_THAT(find(addsAndActivates, 432, /*isCut=*/true),
              Optional(ElementsAre(99, 72, 45, 18, 0, 0)));
  EXPECT_EQ(find(addsAndActivates, 433, /*isCut=*/true), std::nullopt);  // no room for one more
  EXPECT_THAT(find({.channelWise = 3, .hasPRelu = true}, 384, /*isCut=*/true),
              Optional(ElementsAre(104, 80, 56, 32, 0, 0)));
  EXPECT_EQ(find({.channelWise = 3, .type = kHalf}, 16, /*isCut=*/false), std::nullopt);
  EXPECT_THAT(find({.hasPRelu = true, .type = kHalf}, 2048, /*isCut=*/false),
              Optional(ElementsAre(0, 0, 0, 0, 0, 0)));
  EXPECT_EQ(find({}, 2049, /*isCut=*/false), std::nullopt);
}

// Two commands that share their tiles also share the buffer.
TEST(ConstantPlaces, AreFoundForTwoCommands) {
  const auto find = [](const Command& first, uint32_t firstChannels, const Command& second,
                       uint32_t secondChannels) {
    return LookupFusedCfgBufConfig(first.GetInfo(), firstChannels, second.GetInfo(),
                                   secondChannels);
  };
  EXPECT_THAT(find({.convolves = true, .channelWise = 1}, 1024, {}, 8),
              Optional(ElementsAre(17, 0, 0, 0, 4, 0)));
  EXPECT_THAT(find({.convolves = true, .channelWise = 2, .hasPRelu = true, .type = kHalf}, 304,
                   {.channelWise = 2, .hasPRelu = true, .type = kHalf}, 512),
              Optional(ElementsAre(109, 58, 90, 16, 96, 0)));
  EXPECT_THAT(find({.convolves = true, .channelWise = 3}, 512, {}, 1024),
              Optional(ElementsAre(96, 0, 0, 0, 64, 0)));
  EXPECT_EQ(find({.convolves = true, .channelWise = 3}, 513, {}, 1024), std::nullopt);
  EXPECT_EQ(find({.convolves = true}, 8, {.channelWise = 3}, 1024), std::nullopt);
  // All constants must have one type.
  EXPECT_EQ(find({.convolves = true}, 8, {.convolves = true, .type = kHalf}, 8), std::nullopt);
  EXPECT_THAT(find({}, 8, {}, 1024), Optional(ElementsAre(0, 0, 0, 0, 0, 0)));
  EXPECT_EQ(find({}, 8, {}, 1025), std::nullopt);
}

}  // namespace
}  // namespace quiren::zuna::V1_X::tile
