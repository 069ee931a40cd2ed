#include <gmock/gmock.h>

#include "proprietary/backends/zuna/v1/tiling/ConstantPlaces.h"

namespace quiren::zuna::V1_X::tile {
namespace {

using testing::ElementsAre;
using testing::Optional;

constexpr auto kHalf = qir::DataType::Float16;

// What a channel-wise layer does with its constants: values of MemberInfo::channelWiseClass.
constexpr uint8_t kAdds = 1, kMultiplies = 2, kMultipliesAndAdds = 3;

// Says which layers with constants for each channel a command has. Without any, it has a ReLU.
struct Command {
  bool convolves = false;
  uint8_t channelWise = 0;  // kAdds, for example, or 0 if there is no channel-wise layer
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
//
// The six expected numbers say where the constants begin: two numbers each for the channel-wise
// layer, the PReLU and the convolution. The two are for two tiles, or equal if there is only one.
// They count blocks of 16 channels. In the first case, a tile has 432 = 27 * 16 channels, so the
// numbers are 27 apart.
TEST(ConstantPlaces, AreFoundForOneCommand) {
  const auto find = [](const Command& command, uint32_t channels, bool isCut) {
    return LookupConfigBuffer(command.GetInfo(), channels, isCut);
  };
  const Command addsAndActivates{.channelWise = kAdds, .hasPRelu = true};
  EXPECT_THAT(find(addsAndActivates, 432, /*isCut=*/true),
              Optional(ElementsAre(99, 72, 45, 18, 0, 0)));
  EXPECT_EQ(find(addsAndActivates, 433, /*isCut=*/true), std::nullopt);  // no room for one more
  EXPECT_THAT(find({.channelWise = kMultipliesAndAdds, .hasPRelu = true}, 384, /*isCut=*/true),
              Optional(ElementsAre(104, 80, 56, 32, 0, 0)));  // 384 = 24 * 16

  // Only for 8-bit layers are there places for constants that multiply and add.
  EXPECT_EQ(find({.channelWise = kMultipliesAndAdds, .type = kHalf}, 16, /*isCut=*/false),
            std::nullopt);

  // A tile can have up to 2048 channels, even if there are no constants.
  EXPECT_THAT(find({.hasPRelu = true, .type = kHalf}, 2048, /*isCut=*/false),
              Optional(ElementsAre(0, 0, 0, 0, 0, 0)));
  EXPECT_EQ(find({}, 2049, /*isCut=*/false), std::nullopt);
}

// Two fused commands share the configuration buffer. The expected numbers are like those of the
// test above, but of each two, one is for the first command and one for the second. There is always
// room for a convolution in the second command, even if it has none here.
TEST(ConstantPlaces, AreFoundForTwoCommands) {
  const auto find = [](const Command& first, uint32_t firstChannels, const Command& second,
                       uint32_t secondChannels) {
    return LookupFusedCfgBufConfig(first.GetInfo(), firstChannels, second.GetInfo(),
                                   secondChannels);
  };
  EXPECT_THAT(find({.convolves = true, .channelWise = kAdds}, 1024, {}, 8),
              Optional(ElementsAre(17, 0, 0, 0, 4, 0)));
  EXPECT_THAT(find({.convolves = true, .channelWise = kMultiplies, .hasPRelu = true, .type = kHalf},
                   304, {.channelWise = kMultiplies, .hasPRelu = true, .type = kHalf}, 512),
              Optional(ElementsAre(109, 58, 90, 16, 96, 0)));

  // Here, each layer needs one of the first 128 places in the buffer for every 16 channels. In the
  // first case, that makes 32 for each of the two layers of the first command, and 64 for the
  // convolution of the second command: exactly 128. The other two cases would need 33 + 33 + 64 and
  // 1 + 64 + 64.
  EXPECT_THAT(find({.convolves = true, .channelWise = kMultipliesAndAdds}, 512, {}, 1024),
              Optional(ElementsAre(96, 0, 0, 0, 64, 0)));
  EXPECT_EQ(find({.convolves = true, .channelWise = kMultipliesAndAdds}, 513, {}, 1024),
            std::nullopt);
  EXPECT_EQ(find({.convolves = true}, 8, {.channelWise = kMultipliesAndAdds}, 1024), std::nullopt);

  // All constants must have one type.
  EXPECT_EQ(find({.convolves = true}, 8, {.convolves = true, .type = kHalf}, 8), std::nullopt);

  // Without constants, all numbers are 0. But a tile can still have no more than 1024 channels.
  EXPECT_THAT(find({}, 8, {}, 1024), Optional(ElementsAre(0, 0, 0, 0, 0, 0)));
  EXPECT_EQ(find({}, 8, {}, 1025), std::nullopt);
}

}  // namespace
}  // namespace quiren::zuna::V1_X::tile
