#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "host/platform/LogRecords.h"
#include "proprietary/backends/zuna/v3/buffer/Placement.h"
#include "proprietary/backends/zuna/v3/buffer/ShareBufferSize.h"

namespace quiren::zuna::V3_0 {
namespace {

// Which engine hands data to which other one through the share buffer.
struct ConnectionForm {
  Engine producer;
  EngineData producerData;
  Engine consumer;
  EngineData consumerData;
};

SBCtx MakeContext(const ConnectionForm& form) {
  SBCtx sb;
  sb.producer = form.producer;
  sb.producerData = form.producerData;
  sb.consumers = form.consumer;
  if (form.consumerData.index()) sb.consumerData = {form.consumerData};
  return sb;
}

// In each case, one engine passes a tile to another one through the share buffer. The size is the
// room that both need there, in bytes.
TEST(ShareBufferSize, IsWhatTheEnginesNeed) {
  using enum BlkWalkerMode;
  const ConvData convolution;
  const EweData ewe;
  const PoolData global = {.isGlobal = true}, window = {.filterHeight = 3};
  const struct {
    const char* name;
    ConnectionForm form;
    BlockLayout layout;
    uint64_t size;
  } cases[] = {
      // A convolution writes two rows of blocks at once.
      {"convolutions", {kConv, convolution, kConv, convolution}, {{8, 4, 16}, kGBlk0, XYC}, 2048},
      {"many rows",
       {kConv, convolution, kConv, ConvData{.histY = 2}},
       {{80, 4, 16}, kGBlk0, XYC},
       2048},
      {"wide blocks", {kSbl, {}, kEwe, ewe}, {{80, 4, 4}, kGBlk9, CXY}, 3072},
      {"channels first", {kSbl, {}, kEwe, ewe}, {{8, 8, 128}, kGBlk0, CXY}, 4096},
      {"rows first", {kSbl, {}, kEwe, ewe}, {{16, 8, 128}, kGBlk0, XCY}, 15 * 512},
      {"pool", {kSbl, {}, kPool, window}, {{16, 8, 32}, kGBlk0, XCY}, 2 * 2 * 2 * 512},
      {"global pool", {kPool, global, kSte, SteData{}}, {{1, 1, 16}, kPool8Blk3, XCY}, 512},
      {"transposer", {kTnps, {}, kPool, window}, {{16, 4, 32}, kTnpsBlk0, XCY}, 4096},
      {"decoder", {kAdec, {}, kEwe, ewe}, {{32, 4, 64}, kGBlk0, CXY}, 3 * 4 * 512},
      {"encoder", {kAdec, {}, kAenc, AencData{}}, {{32, 4, 32}, kGBlk0, XCY}, (4 + 3) * 512},
      {"encoder of columns",
       {kAdec, {}, kAenc, AencData{.dramBlkMode = 2}},
       {{64, 4, 32}, kGBlk0, CXY},
       (2 * 7 + 1) * 512},
      {"resize", {kSbl, {}, kResz, ReszData{.scaleFactorH = 2}}, {{16, 8, 32}, kGBlk0, CXY}, 16384},
      {"large resize",
       {kSbl, {}, kResz, ReszData{.scaleFactorH = 2}},
       {{99, 8, 32}, kGBlk0, CXY},
       kNoSize},
  };
  for (const auto& c : cases) {
    SBCtx sb = MakeContext(c.form);
    EXPECT_EQ(GetShareBufferSize(sb, c.layout), c.size) << c.name;
    sb.cachedSize = 3;  // from now on the size, in units of 4 KB
    sb.tile = c.layout.tile;
    sb.block = c.layout.block;
    EXPECT_EQ(GetShareBufferSize(sb), 3 * 4096) << c.name;
  }
}

TEST(ShareBufferSize, TheLogDescribesAnInvalidRegion) {
  SBCtx sb = MakeContext({kSbl, {}, kEwe, EweData{}});
  host::TakeLogTexts();
  EXPECT_EQ(GetShareBufferSize(sb), kNoSize);  // there is no tile
  const auto texts = host::TakeLogTexts();
  ASSERT_EQ(texts.size(), 1u);
  EXPECT_THAT(texts[0],
              testing::StartsWith("ERROR: The given SBCtx is invalid==== SBCtx: ====\naddr: "));
  EXPECT_THAT(texts[0], testing::HasSubstr("{ Sbl ==> Ewe, } \n8Bit "));
}

// A connection between two engines, with the layer and the tiles of the one that writes.
struct OneConnection {
  explicit OneConnection(const ConnectionForm& form, uint32_t channels = 64) {
    step.input = step.output = {8, 8, channels};
    connection.step = &step;
    connection.cfg = &cfg;
    connection.sb = MakeContext(form);
  }
  TileCtx step;
  TileCfg cfg;
  EngLinkCtx connection;
};

// Blocks are the units in which data lies in the share buffer. The second argument has those of the
// writer's input.
TEST(BlockCandidates, AreWrittenAndReadByTheEnginesOfTheConnection) {
  const PoolData global = {.isGlobal = true};
  OneConnection pool({kPool, global, kConv, ConvData{}});
  pool.connection.sb.is16Bit = true;
  EXPECT_EQ(BlockCandidates(pool.connection, BlockMask(kGBlk1)), 0u);
  EXPECT_EQ(BlockCandidates(pool.connection, BlockMask(kGBlk0)), BlockMask(kPool16Blk3, kPoolBlk4));

  // kGBlk9 has room for four channels.
  const ConnectionForm load = {kSbl, {}, kEwe, EweData{}};
  EXPECT_TRUE(BlockCandidates(OneConnection(load, 4).connection, 0) & BlockMask(kGBlk9));
  EXPECT_FALSE(BlockCandidates(OneConnection(load, 5).connection, 0) & BlockMask(kGBlk9));
}

// Walker modes are orders in which engines walk through blocks. The second argument has those of
// the writer's input.
TEST(AllowedWalkerModes, FollowFromTheWriterAndItsInput) {
  const OneConnection transposer({kTnps, {}, kEwe, EweData{}});
  EXPECT_EQ(AllowedWalkerModes(transposer.connection, kOrderCXY), kOrderXCY);
  EXPECT_EQ(AllowedWalkerModes(transposer.connection, kOrderXCY), kOrderCXY);
  const OneConnection fully({kConv, ConvData{.isFullyConnected = true}, kSte, SteData{}});
  EXPECT_EQ(AllowedWalkerModes(fully.connection, kNormalOrders), kOrderOfFullyConnected);
}

// A resize that makes an image more than 2.5 times smaller reads 16 channels side by side, not 4.
TEST(SetBlockCModeRequirement, StronglyShrinkingResizesNeedSixteenChannels) {
  for (const auto& [scale, mode] : {std::pair(2.5f, 4u), {2.6f, 16u}}) {
    OneConnection resize({kSbl, {}, kResz, ReszData{scale}});
    SetBlockCModeRequirement(resize.connection, 4);
    EXPECT_EQ(resize.connection.blockCModeRequirement, mode);
  }
}

// The slopes don't fit into their buffer as a whole, so each tile loads its own, to two places in
// turn. Operands are loaded tile by tile as well then.
TEST(PlaceTables, SlopesAndOperandsAreLoadedTileByTileTogether) {
  TileCfg cfg;
  cfg.output.first.c = cfg.output.next.c = 512;
  cfg.counts = {1, 1, 2};
  TableRequests requests;
  requests[0] = {{&cfg}, {&cfg, 1, /*isScalar=*/true}};  // 1,025 values, one too many
  requests[1] = {{&cfg}};
  requests[2] = {{&cfg}};
  TablePlaces places;
  ASSERT_TRUE(PlaceTables(requests, places));
  EXPECT_EQ(places[0][0], (TablePlace{64, 96, true}));
  EXPECT_EQ(places[0][1], places[0][0]);
  EXPECT_EQ(places[1][0], (TablePlace{0, 32, true}));
  EXPECT_EQ(places[2][0], (TablePlace{0, 0, false}));
  cfg.output.first.c = 528;
  EXPECT_FALSE(PlaceTables(requests, places));
}

}  // namespace
}  // namespace quiren::zuna::V3_0
