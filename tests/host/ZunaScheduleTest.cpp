// Tests that the simulator of ZUNA 1.5 to 2.1 notices commands that schedule their work wrongly:
// how they cut tensors into tiles, where they keep the tiles on the chip, and which commands wait
// for each other. It must accept correct commands, and refuse them as soon as one field is wrong.

#include <random>

#include "host/zuna/Order.h"
#include "host/zuna/Schedule.h"
#include "tests/host/ZunaCommands.h"

namespace quiren::host::zuna {
namespace {

using testing::HasSubstr;
using testing::StartsWith;
using testing::ThrowsMessage;
using zuna1::Convolution;
using zuna1::PoolFunction;
using enum zuna1::Field;

class ZunaSchedule : public SimulatorTest {
 protected:
  // Throws an exception if a command has a wrong schedule. The command is a group by itself.
  void Check(const zuna1::CommandRecord& record) const {
    const Command command(record, memory);
    CheckTiles(command, nullptr);
    CheckRoomInShareBuffer(command);
    CheckBanksOfShareBuffer(command, nullptr);
    CheckConvolutionBuffer(command, nullptr);
    GetAccesses(command, /*isSecond=*/false);
  }
};

constexpr auto kInput = zuna1::ConvolutionSource::kInput;

// Returns a command for 8-bit elements that stores its result. `extents` are the extents of its
// input and of its result, unless `stages` sets other ones. The whole result is a single tile,
// unless `tiles` sets the fields for several tiles.
zuna1::CommandRecord MakeCommand(const Extents& extents, const Fields& stages,
                                 const Fields& tiles) {
  zuna1::CommandRecord record = MakeRecord({{inputBatches, extents.batches},
                                            {inputRows, extents.rows},
                                            {inputColumns, extents.columns},
                                            {inputChannels, extents.channels},
                                            {outputBatches, extents.batches},
                                            {outputRows, extents.rows},
                                            {outputColumns, extents.columns},
                                            {outputChannels, extents.channels},
                                            {endsGroup, 1}});
  Set(record, stages);
  SetSchedule(record);
  Set(record, tiles);
  return record;
}

// Correct commands. The tests change single fields of them.
struct Examples {
  // A 3 x 3 convolution of 16 x 20 pixels with 16 channels, in tiles of 8 x 8 pixels. Windows reach
  // one pixel beyond their tile, and the tiles on the right only have 4 columns.
  zuna1::CommandRecord convolution = MakeCommand({1, 16, 20, 16},
                                                 {{convolutionSource, kInput},
                                                  {Field::convolution, Convolution::kPlain},
                                                  {filterHeight, 3},
                                                  {filterWidth, 3},
                                                  {filterOutputs, 16},
                                                  {stepX, 1},
                                                  {stepY, 1},
                                                  {padTop, 1},
                                                  {padBottom, 1},
                                                  {padLeft, 1},
                                                  {padRight, 1}},
                                                 {{tilesX, 3},
                                                  {tilesY, 2},
                                                  {tiles, 6},
                                                  {inputTileWidth, 10},
                                                  {inputTileHeight, 10},
                                                  {inputTileStepX, 8},
                                                  {inputTileStepY, 8},
                                                  {inputTileEdgeLeft, 1},
                                                  {inputTileEdgeRight, 5},
                                                  {inputTileEdgeTop, 1},
                                                  {inputTileEdgeBottom, 1},
                                                  {computedTileWidth, 8},
                                                  {computedTileHeight, 8},
                                                  {computedTileEdgeRight, 4},
                                                  {outputTileWidth, 8},
                                                  {outputTileHeight, 8},
                                                  {outputTileEdgeRight, 4}});

  // A transposed convolution that makes 24 columns of 12, in three tiles. It inserts a column
  // between any two columns of the input.
  zuna1::CommandRecord transposed = MakeCommand({1, 1, 24, 16},
                                                {{convolutionSource, kInput},
                                                 {Field::convolution, Convolution::kTransposed},
                                                 {inputColumns, 12},
                                                 {insertedColumns, 1},
                                                 {filterHeight, 1},
                                                 {filterWidth, 3},
                                                 {filterOutputs, 16},
                                                 {stepX, 1},
                                                 {stepY, 1},
                                                 {padLeft, 1},
                                                 {padRight, 2}},
                                                {{tilesX, 3},
                                                 {tiles, 3},
                                                 {inputTileWidth, 5},
                                                 {inputTileStepX, 4},
                                                 {inputTileEdgeRight, 1},
                                                 {windowGapLeft, 1},
                                                 {computedTileWidth, 8},
                                                 {outputTileWidth, 8}});

  // A transposed convolution that makes 16 columns of 9, and a pool that takes the largest of 3
  // columns each. It skips the last computed column. So the last tile only needs the columns 6 and
  // 7 of the input, and an inserted one behind them, but it also loads column 8.
  zuna1::CommandRecord transposedAndPooled =
      MakeCommand({1, 1, 5, 16},
                  {{convolutionSource, kInput},
                   {Field::convolution, Convolution::kTransposed},
                   {inputColumns, 9},
                   {insertedColumns, 1},
                   {filterHeight, 1},
                   {filterWidth, 3},
                   {filterOutputs, 16},
                   {stepX, 1},
                   {stepY, 1},
                   {padLeft, 1},
                   {poolFunction, PoolFunction::kLargest},
                   {windowWidth, 3},
                   {windowHeight, 1},
                   {windowStepX, 3},
                   {windowStepY, 1}},
                  {{tilesX, 3},
                   {tiles, 3},
                   {inputTileWidth, 4},
                   {inputTileStepX, 3},
                   {inputTileEdgeRight, 1},
                   {windowGapLeft, 1},
                   {computedTileWidth, 6},
                   {computedTileEdgeRight, 3},
                   {outputTileWidth, 2},
                   {outputTileEdgeRight, 1},
                   {blockWalk, 2}});

  // Takes the largest of 2 x 2 pixels each, in two tiles.
  zuna1::CommandRecord pool = MakeCommand({1, 8, 8, 16},
                                          {{poolFunction, PoolFunction::kLargest},
                                           {windowWidth, 2},
                                           {windowHeight, 2},
                                           {windowStepX, 2},
                                           {windowStepY, 2},
                                           {outputRows, 4},
                                           {outputColumns, 4}},
                                          {{tilesY, 2},
                                           {tiles, 2},
                                           {inputTileHeight, 4},
                                           {inputTileStepY, 4},
                                           {computedTileHeight, 4},
                                           {outputTileHeight, 2},
                                           {blockWalk, 2}});

  // Makes an image twice as high, in two tiles.
  zuna1::CommandRecord resize = MakeCommand({1, 8, 8, 16},
                                            {{poolFunction, PoolFunction::kBilinear},
                                             {scaleX, 1 << 23},
                                             {scaleY, 1 << 22},
                                             {outputRows, 16}},
                                            {{tilesY, 2},
                                             {tiles, 2},
                                             {inputTileHeight, 6},
                                             {computedTileHeight, 8},
                                             {outputTileHeight, 8}});

  // Adds two batches with 48 channels, in tiles of 32 channels.
  zuna1::CommandRecord addition = MakeCommand(
      {2, 4, 8, 48}, {{function, zuna1::Function::kAdd}},
      {{tilesC, 2}, {tiles, 4}, {loader, 2}, {computedTileChannels, 32}, {outputTileChannels, 32}});
};

TEST_F(ZunaSchedule, IsRefusedIfAWordIsWrong) {
  const Examples examples;
  const struct {
    const zuna1::CommandRecord& command;  // is accepted as it is
    Field field;                          // is set to `value`, which is wrong
    int64_t value;
    const char* text;  // of the error
  } kCases[] = {
      // --- Tiles ---
      {examples.convolution, tilesX, 2, "tiles is 0x6: there are 2 x 2 x 1 x 1"},
      {examples.convolution, outputTileWidth, 7,
       "computedTileWidth is 0x8: tile 1 has 0 to 7, but "
       "needs 0 to 6"},
      {examples.convolution, outputTileEdgeRight, 5,
       "computedTileWidth is 0x8: tile 3 has 16 to 19, but needs 16 to 18"},
      {examples.convolution, computedTileHeight, 9,
       "computedTileHeight is 0x9: tile 1 has 0 to 8, but needs 0 to 7"},
      {examples.convolution, inputTileWidth, 9,
       "inputTileWidth is 0x9: tile 1 has 0 to 7, but needs 0 to 8"},
      {examples.convolution, inputTileStepX, 9,
       "inputTileWidth is 0xa: tile 2 has 8 to 17, but needs 7 to 16"},
      {examples.convolution, inputTileEdgeBottom, 2,
       "inputTileHeight is 0xa: tile 2 has 7 to 14, but needs 7 to 15"},
      {examples.convolution, padRight, 2,
       "padRight is 0x2: the windows of tile 3 reach 1 further than its input"},
      {examples.transposed, inputTileStepX, 5,
       "inputTileWidth is 0x5: tile 2 has 5 to 9, but needs 4 to 8"},
      {examples.transposed, windowGapLeft, 0,
       "windowGapLeft is 0x0: the windows of tile 2 reach 1 further than its input"},
      {examples.transposedAndPooled, inputTileEdgeRight, 0,
       "inputTileWidth is 0x4: tile 3 has 6 to 9, but needs 6 to 7"},
      {examples.pool, inputTileHeight, 5,
       "inputTileHeight is 0x5: tile 1 has 0 to 4, but needs 0 to 3"},
      {examples.pool, windowStepY, 1,
       "computedTileHeight is 0x4: tile 1 has 0 to 3, but needs 0 to 2"},
      {examples.resize, inputTileHeight, 4, "inputTileHeight is 0x4: tile 1 needs 0 to 4"},
      {examples.resize, convolutionSource, static_cast<int64_t>(kInput),
       "stepX is 0x0: that is no stride"},
      {examples.addition, outputTileChannels, 24,
       "outputTileChannels is 0x18: the next tile would begin between 16 channels"},
      {examples.addition, computedTileChannels, 16,
       "computedTileChannels is 0x10: 2 such tiles don't fit 48 channels"},
      {examples.addition, tilesN, 1, "tiles is 0x4: there are 1 x 1 x 2 x 1"},
      // --- Convolution buffer ---
      {examples.convolution, inputPage2, 0,
       "inputPage2 is 0x0: 1 pages from there on overlap those from inputPage 0x0 on"},
      {examples.convolution, filterPage, 64,
       "filterPage is 0x40: 1 pages from there on overlap those from inputPage2 0x40 on"},
      {examples.convolution, inputPage, 128, "inputPage is 0x80: there are only 128 pages"},
      // --- Share buffer ---
      {examples.convolution, storeBankLast, 1,
       "storeBankLast is 0x1: the data lies elsewhere, as convolutionBankLast is 0x0"},
      {examples.pool, poolResultBankFirst, 0,
       "poolResultBankFirst is 0x0: banks from there on overlap those from loadBankFirst 0x0 on"},
      {examples.addition, functionInputBankLast, 3,
       "functionInputBankLast is 0x3: the data lies elsewhere, as loadBankLast is 0x0"},
      {examples.addition, inputClass, static_cast<int64_t>(zuna1::DataClass::k16),
       "loadBankLast is 0x0: 8192 bytes don't fit from bank 0x0 on"},
  };
  for (const auto& [command, field, value, text] : kCases) {
    EXPECT_NO_THROW(Check(command)) << command.ToText();
    zuna1::CommandRecord wrong = command;
    Set(wrong, {{field, value}});
    EXPECT_THAT([&] { Check(wrong); }, ThrowsMessage<CommandError>(HasSubstr(text)));
  }
}

// Commands come from files that anybody may have changed. Whatever they hold must not crash the
// process, or keep it busy for long.
TEST_F(ZunaSchedule, SurvivesDamagedCommands) {
  const Examples examples;
  std::minstd_rand random(1);
  size_t refused = 0;
  for (const zuna1::CommandRecord* example :
       {&examples.convolution, &examples.transposed, &examples.pool, &examples.resize,
        &examples.addition}) {
    for (int i = 0; i < 400; ++i) {
      zuna1::CommandRecord damaged = *example;
      for (int j = 0; j < 3; ++j) damaged.words[random() % 112] = random();
      try {
        Check(damaged);
      } catch (const std::exception&) {
        ++refused;
      }
    }
  }
  EXPECT_GT(refused, 500u) << "of 2000 damaged commands";
}

// A group of one command, and the core that executes it.
struct Group {
  uint32_t core;
  zuna1::CommandRecord command;
};

class ZunaOrder : public SimulatorTest {
 protected:
  // Returns a command that copies 4 bytes from address `from` to `to`.
  static zuna1::CommandRecord Copy(uint32_t from, uint32_t to, const Fields& fields = {}) {
    zuna1::CommandRecord record =
        MakeCommand({1, 1, 1, 4}, {{inputAddress, from}, {outputAddress, to}}, fields);
    return record;
  }

  // Passes the groups to Order, as the simulator does when it executes them in this order. Returns
  // why a group is refused, or an empty text if all are accepted.
  std::string Run(const std::vector<Group>& groups) {
    Order order;
    for (const auto& [core, command] : groups) order.CountSignals(core, command);
    try {
      for (const auto& [core, record] : groups) {
        const Command command(record, memory);
        order.CheckSignals(core, command);
        order.AddGroup(core, command, nullptr);
      }
    } catch (const CommandError& error) {
      return error.what();
    }
    return "";
  }
};

TEST_F(ZunaOrder, RefusesCommandsThatDontWaitForTheMemoryThatTheyUse) {
  const uint32_t x = 0x1000, y = 0x2000, z = 0x3000;  // addresses; nothing is read there
  const Fields kNextDepends = {{nextDepends, 1}}, kDepends = {{depends, 1}};
  // Let core 1 wait for core 0.
  const Fields kSignals = {{signals, 1 << 1}}, kWaits = {{waits, 1 << 0}};
  const struct {
    std::vector<Group> groups;
    const char* text;  // how the error begins; empty if the groups are correct
  } kCases[] = {
      // The second command of a core reads what the first one writes.
      {{{0, Copy(x, y, kNextDepends)}, {0, Copy(y, z, kDepends)}}, ""},
      {{{0, Copy(x, y, kNextDepends)}, {0, Copy(y, z)}}, "depends is 0x0: "},
      {{{0, Copy(x, y)}, {0, Copy(y, z, kDepends)}}, "depends is 0x1: "},
      {{{0, Copy(x, y)}, {0, Copy(x, z)}}, ""},
      // Core 1 reads what core 0 writes.
      {{{0, Copy(x, y, kSignals)}, {1, Copy(y, z, kWaits)}}, ""},
      {{{0, Copy(x, y)}, {1, Copy(y, z)}}, "waits is 0x0: core 0 may still"},
      {{{0, Copy(x, y)}, {1, Copy(x, z)}}, ""},
      // Core 1 overwrites what core 0 reads.
      {{{0, Copy(x, y)}, {1, Copy(z, x + 3)}}, "waits is 0x0: core 0 may still"},
      // The signal comes too early: only the second command of core 0 writes y.
      {{{0, Copy(x, z, kSignals)}, {0, Copy(x, y)}, {1, Copy(y, z + 8, kWaits)}},
       "waits is 0x1: core 0 may still"},
      // Core 1 knows from core 2 that core 0 has written y.
      {{{0, Copy(x, y, {{signals, 1 << 2}})},
        {2, Copy(x, z, {{waits, 1 << 0}, {signals, 1 << 1}})},
        {1, Copy(y, z + 8, {{waits, 1 << 2}})}},
       ""},
      // Signals without a counterpart.
      {{{0, Copy(x, y, kSignals)}}, "signals is 0x2: core 1 waits for 0 signals"},
      {{{1, Copy(x, y, kWaits)}}, "waits is 0x1: core 0 sends 0 signals"},
      // A command may write each element where it has read it.
      {{{0, Copy(x, x)}}, ""},
      {{{0, Copy(x, x + 1)}}, "outputAddress is 0x1001: "},
  };
  for (const auto& [groups, text] : kCases) {
    const std::string error = Run(groups);
    const bool isCorrect = std::string_view(text).empty();
    if (isCorrect) {
      EXPECT_EQ(error, "");
    } else {
      EXPECT_THAT(error, StartsWith(text));
    }
  }
}

TEST(ZunaMemory, OverlapsOnlyIfTwoTensorsShareAnElement) {
  // 3 x 5 x 7 pixels with 4 channels in an image that has 8, and more rows and columns.
  const TensorMemory tensor = {
      .batchPitch = 1000, .rowPitch = 100, .columnPitch = 8, .extents = {3, 5, 7, 4}};
  const auto move = [&](int64_t distance) {
    TensorMemory moved = tensor;
    moved.offset += distance;
    return moved;
  };
  EXPECT_TRUE(Overlap(tensor, move(3)));
  EXPECT_FALSE(Overlap(tensor, move(4))) << "the other channels";
  EXPECT_TRUE(Overlap(tensor, move(2000 + 400 + 6 * 8))) << "the last pixel";
  EXPECT_FALSE(Overlap(tensor, move(7 * 8))) << "the columns on the right";
  EXPECT_FALSE(Overlap(tensor, move(500))) << "the rows below";

  // The same pixels, but with the rows from bottom to top.
  TensorMemory reversed = move(400);
  reversed.rowPitch = -100;
  EXPECT_TRUE(Overlap(reversed, tensor));
  reversed.offset += 4;
  EXPECT_FALSE(Overlap(reversed, tensor));

  // Pixels side by side can also be described as a single row.
  const TensorMemory rows = {
      .batchPitch = 400, .rowPitch = 40, .columnPitch = 8, .extents = {2, 10, 5, 4}};
  const TensorMemory row = {.offset = 4, .columnPitch = 8, .extents = {1, 1, 100, 4}};
  EXPECT_FALSE(Overlap(rows, row));
}

}  // namespace
}  // namespace quiren::host::zuna
