#include <gtest/gtest.h>

#include <ostream>

#include "proprietary/backends/zuna/v3/TileCfg.h"

namespace quiren::zuna::V3_0 {

// Prints the tiles when an expectation fails.
void PrintTo(const TileSeries& tiles, std::ostream* os) {
  for (const TileSize* size : {&tiles.first, &tiles.next, &tiles.secondStart, &tiles.step}) {
    *os << "H" << size->h << " W" << size->w << " C" << size->c << ", ";
  }
}

namespace {

using Kind = TileComputationKind;

// Returns a tile with `size` rows and `size` columns.
TileSize Square(uint32_t size, uint32_t channels) { return {size, size, channels}; }

// Returns a layer whose result has `output` rows and columns of 16 channels. The kernel, the stride
// and the padding are the same along both axes.
TileCtx MakeContext(Kind kind, uint32_t kernel, uint32_t stride, uint32_t padding,
                    uint32_t output = 16) {
  return {.kind = kind,
          .kernel = {kernel, kernel},
          .stride = {stride, stride},
          .padding = {padding, padding, padding, padding},
          .output = Square(output, 16)};
}

// Returns the tiles of a layer whose output has tiles of these sizes, and which reads 8 channels at
// a time. Returns std::nullopt if the layer can't be cut like that.
std::optional<TileCfg> Derive(const TileCtx& context, const TileSize& first, const TileSize& next,
                              const RBHistoryType& history = {}) {
  return DeriveTileCfg(context, first, next, /*firstInputChannels=*/8, /*nextInputChannels=*/8,
                       history);
}

// Each case cuts the output of a layer into tiles, and expects the parts of the input that they
// read: the size of the first one and of the others, where the second one begins, and the distance
// from tile to tile. Sizes include the padding before the input, but positions don't count it.
//
// MakeContext takes the kernel, the stride and the padding. The output has 16 rows, 16 columns and
// 16 channels. Square(4, 16) is a tile with 4 rows, 4 columns and 16 channels. All layers but the
// transpose read 8 channels at a time, as Derive demands.
TEST(TileCfg, EachKindOfLayerKnowsWhatItsTilesRead) {
  TileCtx dilated = MakeContext(Kind::DilatedConv, /*kernel=*/3, /*stride=*/1, /*padding=*/1);
  dilated.dilation = {2, 2};
  TileCtx resize = MakeContext(Kind::Resize, /*kernel=*/1, /*stride=*/1, /*padding=*/0);
  resize.scaleX = resize.scaleY = 0.5;  // input rows for each row of the output
  resize.input = Square(8, 16);
  TileCtx exactResize = resize;
  exactResize.readsExactly = true;
  // The last rows of input and output lie at the same position: 15 steps of 7 / 15 make 7 rows.
  TileCtx alignedResize = exactResize;
  alignedResize.scaleX = alignedResize.scaleY = 7 / 15.0;
  const TileSeries refused = {};  // the output can't be cut like that
  const struct {
    const char* name;
    TileCtx context;
    TileSize first, next;  // tiles of the output
    TileSeries input;      // first size, next size, second start, step
  } cases[] = {
      // The first of 4 windows covers 3 rows, and each further one 2 more: 3 + 3 * 2 = 9. The
      // second tile begins at output row 4, which needs the input from row 4 * 2 - 1 on. A
      // convolution reads all channels for each tile, so it has no step along the channels.
      {"convolution",
       MakeContext(Kind::Conv, 3, 2, 1),
       Square(4, 16),
       Square(4, 16),
       {Square(9, 8), Square(9, 8), Square(7, 8), Square(8, 0)}},
      {"pool",
       MakeContext(Kind::Pool, 2, 2, 0),
       Square(4, 8),
       Square(4, 8),
       {Square(8, 8), Square(8, 8), Square(8, 8), Square(8, 8)}},
      // With a dilation of 2, a window of 3 rows spans 5. The windows lie one row apart: 5 + 3 = 8.
      {"dilated convolution",
       dilated,
       Square(4, 16),
       Square(4, 16),
       {Square(8, 8), Square(8, 8), Square(3, 8), Square(4, 0)}},
      {"dilated convolution whose second tile begins at no multiple of the dilation", dilated,
       Square(5, 16), Square(4, 16), refused},
      {"dilated convolution whose third tile begins at no multiple of the dilation", dilated,
       Square(4, 16), Square(5, 16), refused},
      // A first tile of 15 rows has the same fault, but that only matters if a second one follows.
      {"dilated convolution in one tile",
       dilated,
       Square(15, 16),
       Square(0, 16),
       {Square(19, 8), Square(0, 8), Square(14, 8), Square(0, 0)}},
      // The step along the channels is that of the output's tiles.
      {"element-wise",
       MakeContext(Kind::ElementWise, 1, 1, 0),
       Square(4, 16),
       Square(4, 16),
       {Square(4, 8), Square(4, 8), Square(4, 8), Square(4, 16)}},
      // At each position of its window, the convolution computes 2 rows. For 4 rows, a window of 2
      // rows needs 2 positions, which cover 3 rows.
      {"transposed convolution",
       MakeContext(Kind::TransposedConv, 2, 2, 0),
       Square(4, 16),
       Square(4, 0),
       {Square(3, 8), Square(3, 8), Square(2, 8), Square(2, 0)}},
      // A second tile would begin at row 1 - 2, but positions aren't negative.
      {"transposed convolution in one tile that is smaller than the padding",
       MakeContext(Kind::TransposedConv, 3, 1, 2, 1),
       Square(1, 16),
       {},
       {Square(3, 8), {0, 0, 8}, {0, 0, 8}, {}}},
      // With a stride of 2, the convolution always computes 2 rows at once.
      {"transposed convolution in tiles of 5 rows for a stride of 2",
       MakeContext(Kind::TransposedConv, 2, 2, 0), Square(5, 16), Square(4, 0), refused},
      {"transposed convolution in tiles of channels", MakeContext(Kind::TransposedConv, 2, 2, 0),
       Square(4, 8), Square(4, 8), refused},
      // The numbers of these tiles are columns, rows and channels.
      {"transpose of columns and channels",
       MakeContext(Kind::Transpose, 1, 1, 0),
       {16, 4, 8},
       {16, 4, 8},
       {{8, 4, 16}, {8, 4, 16}, {8, 4, 16}, {8, 4, 16}}},
      {"transpose that reads 8 bytes of channels, half a unit of 16",
       MakeContext(Kind::Transpose, 1, 1, 0),
       {8, 4, 8},
       {8, 4, 4},
       refused},
      // Output rows 0 to 3 lie at 0 to 1.5 in the input. They need 3 input rows, but at other
      // positions, 4 output rows can need one more. So each tile reads 4 rows.
      {"resize",
       resize,
       Square(4, 16),
       Square(4, 16),
       {Square(4, 8), Square(4, 8), Square(3, 8), Square(3, 16)}},
      // Each tile reads just the rows that it needs.
      {"exact resize",
       exactResize,
       Square(4, 16),
       Square(4, 16),
       {Square(3, 8), Square(3, 8), Square(2, 8), Square(2, 16)}},
      // Output row 13 lies at 6.5 in the input, so the first tile needs all 8 input rows. From
      // these, the engine would compute all 16 output rows.
      {"exact resize that needs the whole input for the first of two tiles", exactResize,
       Square(14, 16), Square(2, 16), refused},
      // Output row 16 would lie between the input rows 7 and 8, but no tile begins there.
      {"exact resize in one tile that doesn't end at an input row",
       alignedResize,
       Square(16, 16),
       {},
       {Square(8, 8), {0, 0, 8}, Square(7, 8), {}}},
      {"tile larger than the output",
       MakeContext(Kind::Conv, 3, 2, 1),
       Square(17, 16),
       {},
       refused},
      // The padding has 2 rows at each end, and a window covers 2 rows.
      {"first tile that reads only padding", MakeContext(Kind::Conv, 2, 1, 2), Square(1, 16),
       Square(4, 16), refused},
      {"last tile that reads only padding", MakeContext(Kind::Conv, 2, 1, 2), Square(15, 16),
       Square(1, 16), refused},
      {"unset kind", {}, Square(4, 16), Square(4, 16), refused},
  };
  for (const auto& c : cases) {
    const auto cfg = Derive(c.context, c.first, c.next);
    EXPECT_EQ(cfg ? cfg->input : refused, c.input) << c.name;
  }
}

// A resize that doubles the rows makes output row 8 at input row 4, and output row 7 between two
// input rows. Only the former can begin a tile.
TEST(TileCfg, TilesOfExactResizesBeginAtInputRows) {
  TileCtx resize = MakeContext(Kind::Resize, /*kernel=*/1, /*stride=*/1, /*padding=*/0);
  resize.scaleX = resize.scaleY = 0.5;  // input rows for each row of the output
  resize.input = Square(8, 16);
  resize.readsExactly = true;
  for (const uint32_t secondStart : {7, 8}) {
    // There are only two tiles, so they have no step.
    const TileSeries output = {
        Square(8, 16), Square(16 - secondStart, 0), Square(secondStart, 16), {}};
    const TileSeries input = RunTileCfgDerivation(resize, output, /*firstInputChannels=*/16,
                                                  /*nextInputChannels=*/0, /*history=*/{});
    EXPECT_EQ(IsValidDerivation(resize, input, output), secondStart == 8) << secondStart;
  }
}

// Tries all combinations of small kernels, strides, paddings and tiles, and looks at the rows: the
// tiles make the whole output without gaps, and each reads just the rows that its windows cover.
TEST(TileCfg, TilesOfConvolutionsReadWhatTheirWindowsCover) {
  constexpr uint32_t kOutput = 23;  // rows
  uint32_t accepted = 0;            // combinations that DeriveTileCfg allows
  // The factors are the numbers of choices below.
  for (uint32_t combination = 0; combination < 4 * 3 * 3 * 8 * 8 * 2; ++combination) {
    uint32_t rest = combination;
    // Takes one of `count` choices, from 0 to `count` - 1, out of the number of the combination.
    const auto pick = [&](uint32_t count) { return std::exchange(rest, rest / count) % count; };
    const uint32_t kernel = 1 + pick(4), stride = 1 + pick(3), padding = pick(3);
    const uint32_t first = 1 + pick(8), next = 1 + pick(8);
    // Rows that a tile takes over from the one before it instead of loading them again.
    const uint32_t history = pick(2) ? kernel - std::min(kernel, stride) : 0;
    // Here, the first window of the second tile would begin in the padding, which positions don't
    // count.
    if (stride * first < padding) continue;
    const auto cfg =
        Derive(MakeContext(Kind::Conv, kernel, stride, padding, kOutput), Square(first, 16),
               Square(next, 0), {.w = uint16_t(history), .h = uint16_t(history)});
    if (!cfg) continue;
    ++accepted;

    // Go through the tiles. `computedRows` counts the output rows of all tiles so far.
    uint32_t computedRows = 0;
    for (uint32_t tile = 0; tile < cfg->counts.h; ++tile) {
      const auto getStart = [&](const TileSeries& tiles) {
        return int32_t(tiles.secondStart.h + (tile - 1) * tiles.step.h);
      };
      // The tile reads the input rows from `begin` to before `end`. Rows of the padding at the top
      // are negative.
      const int32_t begin = tile == 0 ? -int32_t(padding) : getStart(cfg->input);
      const int32_t end = begin + (tile == 0 ? cfg->input.first : cfg->input.next).h;

      // Its output begins where that of the previous tile ends.
      const uint32_t row = tile == 0 ? 0 : getStart(cfg->output);
      ASSERT_EQ(row, computedRows);
      computedRows += tile == 0 ? first : next;

      // With the rows that it takes over, it has the input from its first window to its last one.
      const int32_t startOfFirstWindow = int32_t(stride * row) - int32_t(padding);
      EXPECT_EQ(begin - int32_t(tile == 0 ? 0 : history), startOfFirstWindow);
      EXPECT_EQ(int32_t(stride * (computedRows - 1) + kernel) - int32_t(padding), end);
    }

    // The tiles make the whole output, and without the last one, they wouldn't.
    EXPECT_GE(computedRows, kOutput);
    EXPECT_LT(computedRows - (cfg->counts.h == 1 ? first : next), kOutput);
  }
  EXPECT_GT(accepted, 1000);  // otherwise the test would have checked too little
}

// A convolution makes whole blocks of 16 channels, so its tiles of 20 become tiles of 32, except
// for the first one. An element-wise layer keeps tiles of 20.
TEST(TileCfg, TilesOfConvolutionsHaveWholeBlocksOfChannels) {
  for (const auto& [kind, channels] : {std::pair(Kind::Conv3D, 32), {Kind::ElementWise, 20}}) {
    TileCtx context = MakeContext(kind, /*kernel=*/1, /*stride=*/1, /*padding=*/0);
    context.output.c = 40;
    const auto cfg = Derive(context, Square(16, 20), Square(0, 20));
    ASSERT_TRUE(cfg);
    EXPECT_EQ(cfg->output.next.c, channels);
    EXPECT_EQ(cfg->counts, (TileSize{1, 1, 2}));  // two tiles along the channels
  }
}

// The layers are two 3 x 3 convolutions with a padding of 1. The tiles that the second one reads
// decide which tiles the first one makes.
TEST(TileCfg, ProducersMakeWhatConsumersRead) {
  TileCtx context = MakeContext(Kind::Conv, /*kernel=*/3, /*stride=*/1, /*padding=*/1);
  context.outputPadding = {1, 1, 1, 1};

  // The second convolution computes its 16 rows in tiles of 9 and 7. For these, it reads 11 and 9
  // rows. One row of each is padding, which the first convolution doesn't make. The second tile
  // begins at row 9 - 1 = 8, and there is no third one, so the step is 0.
  const auto consumer = Derive(context, Square(9, 16), Square(7, 0));
  ASSERT_TRUE(consumer);
  const TileSeries output = InitDerivationFromTileCfg(context, *consumer);
  EXPECT_EQ(output, (TileSeries{Square(10, 8), Square(8, 8), Square(8, 8), Square(0, 0)}));

  // The first convolution then has two tiles as well.
  const TileSeries input = RunTileCfgDerivation(context, output, /*firstInputChannels=*/8,
                                                /*nextInputChannels=*/0, /*history=*/{});
  EXPECT_EQ(MakeTileCfg(input, output, context.output, consumer->mode).counts.h, 2);
  // Two such tiles don't make 40 rows. With a step of 0, there can't be more tiles, so the count of
  // 3 only says that two aren't enough.
  EXPECT_EQ(MakeTileCfg(input, output, Square(40, 16), consumer->mode).counts.h, 3);

  // A whole pool makes a single pixel, which all tiles of its consumer need.
  context.kind = Kind::WholePool;
  EXPECT_EQ(InitDerivationFromTileCfg(context, *consumer).first, Square(1, 8));
}

}  // namespace
}  // namespace quiren::zuna::V3_0
