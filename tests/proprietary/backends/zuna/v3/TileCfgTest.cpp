#include <gtest/gtest.h>

#include <ostream>

#include "proprietary/backends/zuna/v3/TileCfg.h"

namespace quiren::zuna::V3_0 {

void PrintTo(const TileSeries& tiles, std::ostream* os) {
  for (const TileSize* size : {&tiles.first, &tiles.next, &tiles.secondStart, &tiles.step}) {
    *os << "H" << size->h << " W" << size->w << " C" << size->c << ", ";
  }
}

namespace {

using Kind = TileComputationKind;

TileSize Square(uint32_t size, uint32_t channels) { return {size, size, channels}; }

// Returns a layer whose result has `output` rows and columns of 16 channels.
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
// from tile to tile.
TEST(TileCfg, EachKindOfLayerKnowsWhatItsTilesRead) {
  TileCtx dilated = MakeContext(Kind::DilatedConv, 3, 1, 1);
  dilated.dilation = {2, 2};
  TileCtx resize = MakeContext(Kind::Resize, 1, 1, 0);
  resize.scaleX = resize.scaleY = 0.5;
  resize.input = Square(8, 16);
  TileCtx exactResize = resize;
  exactResize.readsExactly = true;
  const TileSeries refused = {};  // the output can't be cut like that
  const struct {
    const char* name;
    TileCtx context;
    TileSize first, next;  // tiles of the output
    TileSeries input;
  } cases[] = {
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
      {"dilated convolution",
       dilated,
       Square(4, 16),
       Square(4, 16),
       {Square(8, 8), Square(8, 8), Square(3, 8), Square(4, 0)}},
      {"dilated convolution whose second tile begins at no multiple of the dilation", dilated,
       Square(5, 16), Square(4, 16), refused},
      {"dilated convolution in one tile",
       dilated,
       Square(15, 16),
       Square(0, 16),
       {Square(19, 8), Square(0, 8), Square(14, 8), Square(0, 0)}},
      {"element-wise",
       MakeContext(Kind::ElementWise, 1, 1, 0),
       Square(4, 16),
       Square(4, 16),
       {Square(4, 8), Square(4, 8), Square(4, 8), Square(4, 16)}},
      {"transposed convolution",
       MakeContext(Kind::TransposedConv, 2, 2, 0),
       Square(4, 16),
       Square(4, 0),
       {Square(3, 8), Square(3, 8), Square(2, 8), Square(2, 0)}},
      {"transposed convolution in one tile that is smaller than the padding",
       MakeContext(Kind::TransposedConv, 3, 1, 2, 1),
       Square(1, 16),
       {},
       {Square(3, 8), {0, 0, 8}, {0, 0, 8}, {}}},
      {"transposed convolution in tiles of 5 rows for a stride of 2",
       MakeContext(Kind::TransposedConv, 2, 2, 0), Square(5, 16), Square(4, 0), refused},
      {"transposed convolution in tiles of channels", MakeContext(Kind::TransposedConv, 2, 2, 0),
       Square(4, 8), Square(4, 8), refused},
      {"transpose of columns and channels",
       MakeContext(Kind::Transpose, 1, 1, 0),
       {16, 4, 8},
       {16, 4, 8},
       {{8, 4, 16}, {8, 4, 16}, {8, 4, 16}, {8, 4, 16}}},
      {"transpose that reads 8 bytes of channels, half a unit",
       MakeContext(Kind::Transpose, 1, 1, 0),
       {8, 4, 8},
       {8, 4, 4},
       refused},
      {"resize",
       resize,
       Square(4, 16),
       Square(4, 16),
       {Square(4, 8), Square(4, 8), Square(3, 8), Square(3, 16)}},
      {"exact resize",
       exactResize,
       Square(4, 16),
       Square(4, 16),
       {Square(3, 8), Square(3, 8), Square(2, 8), Square(2, 16)}},
      {"tile larger than the output",
       MakeContext(Kind::Conv, 3, 2, 1),
       Square(17, 16),
       {},
       refused},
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

// Tries all combinations of small kernels, strides, paddings and tiles, and looks at the rows: the
// tiles make the whole output without gaps, and each reads just the rows that its windows cover.
TEST(TileCfg, TilesOfConvolutionsReadWhatTheirWindowsCover) {
  constexpr uint32_t kOutput = 23;
  uint32_t accepted = 0;
  for (uint32_t combination = 0; combination < 4 * 3 * 3 * 8 * 8 * 2; ++combination) {
    uint32_t rest = combination;
    const auto pick = [&](uint32_t count) { return std::exchange(rest, rest / count) % count; };
    const uint32_t kernel = 1 + pick(4), stride = 1 + pick(3), padding = pick(3);
    const uint32_t first = 1 + pick(8), next = 1 + pick(8);
    // Rows that a tile takes over from the one before it instead of loading them again.
    const uint32_t history = pick(2) ? kernel - std::min(kernel, stride) : 0;
    if (stride * first < padding) continue;
    const auto cfg =
        Derive(MakeContext(Kind::Conv, kernel, stride, padding, kOutput), Square(first, 16),
               Square(next, 0), {.w = uint16_t(history), .h = uint16_t(history)});
    if (!cfg) continue;
    ++accepted;
    uint32_t made = 0;
    for (uint32_t tile = 0; tile < cfg->counts.h; ++tile) {
      const auto getStart = [&](const TileSeries& tiles) {
        return int32_t(tiles.secondStart.h + (tile - 1) * tiles.step.h);
      };
      const int32_t begin = tile == 0 ? -int32_t(padding) : getStart(cfg->input);
      const int32_t end = begin + (tile == 0 ? cfg->input.first : cfg->input.next).h;
      const uint32_t row = tile == 0 ? 0 : getStart(cfg->output);
      ASSERT_EQ(row, made);
      made += tile == 0 ? first : next;
      const int32_t firstRead = int32_t(stride * row) - int32_t(padding);
      EXPECT_EQ(begin - int32_t(tile == 0 ? 0 : history), firstRead);
      EXPECT_EQ(int32_t(stride * (made - 1) + kernel) - int32_t(padding), end);
    }
    EXPECT_GE(made, kOutput);
    EXPECT_LT(made - (cfg->counts.h == 1 ? first : next), kOutput);
  }
  EXPECT_GT(accepted, 1000);
}

// A convolution makes whole blocks of 16 channels, so its tiles of 20 become tiles of 32.
TEST(TileCfg, TilesOfConvolutionsHaveWholeBlocksOfChannels) {
  for (const auto& [kind, channels] : {std::pair(Kind::Conv3D, 32), {Kind::ElementWise, 20}}) {
    TileCtx context = MakeContext(kind, 1, 1, 0);
    context.output.c = 40;
    const auto cfg = Derive(context, Square(16, 20), Square(0, 20));
    ASSERT_TRUE(cfg);
    EXPECT_EQ(cfg->output.next.c, channels);
    EXPECT_EQ(cfg->counts, (TileSize{1, 1, 2}));
  }
}

// The layers are two 3 x 3 convolutions with a padding of 1. The tiles that the second one reads
// decide which tiles the first one makes.
TEST(TileCfg, ProducersMakeWhatConsumersRead) {
  TileCtx context = MakeContext(Kind::Conv, 3, 1, 1);
  context.outputPadding = {1, 1, 1, 1};
  const auto consumer = Derive(context, Square(9, 16), Square(7, 0));
  ASSERT_TRUE(consumer);
  const TileSeries output = InitDerivationFromTileCfg(context, *consumer);
  EXPECT_EQ(output, (TileSeries{Square(10, 8), Square(8, 8), Square(8, 8), Square(0, 0)}));
  const TileSeries input = RunTileCfgDerivation(context, output, 8, 0, {});
  EXPECT_EQ(MakeTileCfg(input, output, context.output, consumer->mode).counts.h, 2);
  // Two tiles don't make 40 rows. All later ones count as one, since their step is 0.
  EXPECT_EQ(MakeTileCfg(input, output, Square(40, 16), consumer->mode).counts.h, 3);

  context.kind = Kind::WholePool;
  EXPECT_EQ(InitDerivationFromTileCfg(context, *consumer).first, Square(1, 8));
}

}  // namespace
}  // namespace quiren::zuna::V3_0
