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

// Returns a connection between these engines. Its tile and its kind of block aren't set.
SBCtx MakeContext(const ConnectionForm& form) {
  SBCtx sb;
  sb.producer = form.producer;
  sb.producerData = form.producerData;
  sb.consumers = form.consumer;
  if (form.consumerData.index()) sb.consumerData = {form.consumerData};
  return sb;
}

// In each case, one engine passes a tile to another one through the share buffer. The size is the
// room that the more demanding one of them needs there, in bytes.
//
// A layout has the columns, rows and channels of the tile, the kind of its blocks, and their order.
// Each block has 512 bytes:
// - kGBlk0 and kTnpsBlk0 have 8 columns, 4 rows and 16 channels
// - kGBlk9 has 16 columns, 8 rows and 4 channels
// - kPool8Blk3 has a single pixel with 512 channels
TEST(ShareBufferSize, IsWhatTheEnginesNeed) {
  using enum BlkWalkerMode;
  constexpr uint64_t kBlockBytes = 512;
  const ConvData convolution;
  const EweData ewe;
  const PoolData global = {.isGlobal = true}, window = {.filterHeight = 3};
  const struct {
    const char* name;
    ConnectionForm form;
    BlockLayout layout;
    uint64_t size;
  } cases[] = {
      // A convolution needs four blocks for its result.
      {"convolutions",
       {kConv, convolution, kConv, convolution},
       {{8, 4, 16}, kGBlk0, XYC},
       4 * kBlockBytes},
      // The reading convolution takes over two rows from the previous tile. It also reads two rows
      // at a time, so no read touches two blocks that lie one below the other.
      {"convolution that keeps two rows",
       {kConv, convolution, kConv, ConvData{.histY = 2}},
       {{80, 4, 16}, kGBlk0, XYC},
       4 * kBlockBytes},
      // The loader needs room for a row of 80 / 16 blocks, and for one more.
      {"blocks of 4 channels",
       {kSbl, {}, kEwe, ewe},
       {{80, 4, 4}, kGBlk9, CXY},
       (80 / 16 + 1) * kBlockBytes},
      // The loader needs room for all channels of the first columns: 128 / 16 blocks.
      {"channels first", {kSbl, {}, kEwe, ewe}, {{8, 8, 128}, kGBlk0, CXY}, 128 / 16 * kBlockBytes},
      // The loader needs room up to the last channels of the first columns. There are 2 blocks
      // along the width and 8 along the channels, so 7 pairs of blocks come before.
      {"columns first",
       {kSbl, {}, kEwe, ewe},
       {{16, 8, 128}, kGBlk0, XCY},
       (7 * 2 + 1) * kBlockBytes},
      // A window of 3 rows can touch 2 rows of blocks. Each of them has 2 blocks along the width
      // and 2 along the channels.
      {"pool", {kSbl, {}, kPool, window}, {{16, 8, 32}, kGBlk0, XCY}, 2 * 2 * 2 * kBlockBytes},
      {"global pool", {kPool, global, kSte, SteData{}}, {{1, 1, 16}, kPool8Blk3, XCY}, kBlockBytes},
      // The transposer needs as much as the pool that reads its result.
      {"transposer",
       {kTnps, {}, kPool, window},
       {{16, 4, 32}, kTnpsBlk0, XCY},
       2 * 2 * 2 * kBlockBytes},
      // The decoder needs room for 16 columns, which can touch 3 blocks, with 64 / 16 blocks along
      // the channels.
      {"decoder", {kAdec, {}, kEwe, ewe}, {{32, 4, 64}, kGBlk0, CXY}, 3 * 4 * kBlockBytes},
      // The encoder begins when it has all channels of columns 0 to 16. These are in the buffer
      // after the first channels of the whole row, 4 blocks, and the last channels of 3 blocks.
      {"encoder that begins with all channels",
       {kAdec, {}, kAenc, AencData{}},
       {{32, 4, 32}, kGBlk0, XCY},
       (4 + 3) * kBlockBytes},
      // The encoder begins when it has the first channels of all columns. Before the last of the 8
      // blocks along the width, there are 7 with 2 blocks of channels each.
      {"encoder that begins with a whole row",
       {kAdec, {}, kAenc, AencData{.dramBlkMode = 2}},
       {{64, 4, 32}, kGBlk0, CXY},
       (2 * 7 + 1) * kBlockBytes},
      // A resize to half the height needs 4 groups of rows at once. Each takes 2 rows of blocks,
      // which have 2 blocks along the width and 2 along the channels.
      {"resize",
       {kSbl, {}, kResz, ReszData{.scaleFactorH = 2}},
       {{16, 8, 32}, kGBlk0, CXY},
       4 * 2 * 2 * 2 * kBlockBytes},
      // A resize can read at most 32 KB.
      {"large resize",
       {kSbl, {}, kResz, ReszData{.scaleFactorH = 2}},
       {{99, 8, 32}, kGBlk0, CXY},
       kNoSize},
  };
  for (const auto& c : cases) {
    SBCtx sb = MakeContext(c.form);
    EXPECT_EQ(GetShareBufferSize(sb, c.layout), c.size) << c.name;

    // If the connection has a cached size, in units of 4 KB, this one is returned instead.
    sb.cachedSize = 3;
    sb.tile = c.layout.tile;
    sb.block = c.layout.block;
    EXPECT_EQ(GetShareBufferSize(sb), 3 * 4096) << c.name;
  }
}

// A connection needs a tile and a kind of block before its size can be computed. MakeContext sets
// neither, so the log gets an error with a description of the connection.
TEST(ShareBufferSize, TheLogDescribesAnIncompleteConnection) {
  SBCtx sb = MakeContext({kSbl, {}, kEwe, EweData{}});
  host::TakeLogTexts();  // forget earlier texts
  EXPECT_EQ(GetShareBufferSize(sb), kNoSize);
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

// Data lies in the share buffer in blocks, of which there are many kinds. BlockCandidates returns
// the kinds in which one engine can write its result and the other one can read it. The second
// argument has the kinds that the input of the writing engine can have.
TEST(BlockCandidates, AreWrittenAndReadByTheEnginesOfTheConnection) {
  // A global pool of 16-bit data can read kGBlk0, but not kGBlk1. It writes other kinds than it
  // reads.
  const PoolData global = {.isGlobal = true};
  OneConnection pool({kPool, global, kConv, ConvData{}});
  pool.connection.sb.is16Bit = true;
  EXPECT_EQ(BlockCandidates(pool.connection, BlockMask(kGBlk1)), 0u);
  EXPECT_EQ(BlockCandidates(pool.connection, BlockMask(kGBlk0)), BlockMask(kPool16Blk3, kPoolBlk4));

  // The loader can write kGBlk9 for the element-wise engine, but this kind only has room for four
  // channels.
  const ConnectionForm load = {kSbl, {}, kEwe, EweData{}};
  EXPECT_TRUE(BlockCandidates(OneConnection(load, /*channels=*/4).connection, /*incoming=*/0) &
              BlockMask(kGBlk9));
  EXPECT_FALSE(BlockCandidates(OneConnection(load, /*channels=*/5).connection, /*incoming=*/0) &
               BlockMask(kGBlk9));
}

// Walker modes are orders in which engines go through blocks: CXY, for example, begins with all
// channels (C) of the first columns (X). AllowedWalkerModes returns the orders that a connection
// can have. The second argument has those that the input of the writing engine can have.
TEST(AllowedWalkerModes, FollowFromTheWriterAndItsInput) {
  // The transposer exchanges columns and channels, in the order as well.
  const OneConnection transposer({kTnps, {}, kEwe, EweData{}});
  EXPECT_EQ(AllowedWalkerModes(transposer.connection, kOrderCXY), kOrderXCY);
  EXPECT_EQ(AllowedWalkerModes(transposer.connection, kOrderXCY), kOrderCXY);

  // A fully connected layer writes in an order of its own.
  const OneConnection fullyConnected({kConv, ConvData{.isFullyConnected = true}, kSte, SteData{}});
  EXPECT_EQ(AllowedWalkerModes(fullyConnected.connection, kNormalOrders), kOrderOfFullyConnected);
}

// The channel mode that a connection requires of its blocks can be 4 or 16. The test asks for 4,
// but a resize with more than 2.5 input rows for each row of its result gets 16 instead.
TEST(SetBlockCModeRequirement, StronglyShrinkingResizesNeedSixteenChannels) {
  for (const auto& [scale, mode] : {std::pair(2.5f, 4u), {2.6f, 16u}}) {
    OneConnection resize({kSbl, {}, kResz, ReszData{.scaleFactorH = scale}});
    SetBlockCModeRequirement(resize.connection, /*value=*/4);
    EXPECT_EQ(resize.connection.blockCModeRequirement, mode);
  }
}

// PlaceTables finds places on the chip for tables with values for the channels, such as the slopes
// of PReLU. Here, the slopes don't fit into their buffer as a whole, so each tile loads its own, to
// two places in turn. The second operands of the element-wise engine are then loaded tile by tile
// as well.
//
// A place has two addresses, in units of 16 bytes, and tells whether tiles use them in turn.
TEST(PlaceTables, SlopesAndOperandsAreLoadedTileByTileTogether) {
  constexpr auto kSlopes = size_t(TableKind::Slopes), kOperands = size_t(TableKind::Operands),
                 kConvolution = size_t(TableKind::Convolution);
  // The layer has 1,024 channels in two tiles.
  TileCfg cfg;
  cfg.output.first.c = cfg.output.next.c = 512;
  cfg.counts = {1, 1, 2};

  // The buffer for slopes has room for 1,024 values. One table fills it, and another one has a
  // single value more.
  TableRequests requests;
  requests[kSlopes] = {{&cfg}, {&cfg, /*rows=*/1, /*isScalar=*/true}};
  requests[kOperands] = {{&cfg}};
  requests[kConvolution] = {{&cfg}};
  TablePlaces places;
  ASSERT_TRUE(PlaceTables(requests, places));

  // The 512 values of a tile take 32 units. The addresses of slopes begin with 64, and both tables
  // of slopes share their places.
  EXPECT_EQ(places[kSlopes][0], (TablePlace{64, 64 + 32, /*isPingPong=*/true}));
  EXPECT_EQ(places[kSlopes][1], places[kSlopes][0]);
  EXPECT_EQ(places[kOperands][0], (TablePlace{0, 32, /*isPingPong=*/true}));
  // The parameters of convolutions have a larger buffer, into which the whole table fits.
  EXPECT_EQ(places[kConvolution][0], (TablePlace{0, 0, /*isPingPong=*/false}));

  // Two places for 528 values each are too large for the buffer.
  cfg.output.first.c = 528;
  EXPECT_FALSE(PlaceTables(requests, places));
}

}  // namespace
}  // namespace quiren::zuna::V3_0
