// How the simulator of ZUNA 3.0 checks that engines and cores wait for each other, and that data on
// the chip doesn't overwrite other data that is still needed.

#include <random>
#include <set>

#include "host/platform/LogRecords.h"
#include "host/zuna3/ConvolutionBuffer.h"
#include "host/zuna3/EngineSignals.h"
#include "host/zuna3/MemoryRegion.h"
#include "host/zuna3/TableMemory.h"
#include "tests/host/zuna3/Stream.h"

namespace quiren::host::zuna3 {
namespace {

using testing::Contains;
using testing::HasSubstr;

// Another value for a field of a stream. The packets are counted through all batches.
struct PacketChange {
  size_t packet;
  FieldValue field;
};

std::vector<uint32_t> Change(std::vector<uint32_t> stream,
                             const std::vector<PacketChange>& changes) {
  for (const auto& [packet, field] : changes) {
    StreamReader reader(stream);
    for (size_t i = 0; i < packet; ++i) reader.Next();
    const auto changed = reader.Next();
    const Command* const command = changed ? changed->Find(field.command) : nullptr;
    EXPECT_TRUE(command) << "packet " << packet << " has no such command";
    if (!command) continue;
    uint32_t* const words = &stream[command->words - stream.data()];
    EXPECT_TRUE(command->info->fields[field.field].Write(words, field.value));
  }
  return stream;
}

class Zuna3Schedule : public Zuna3Core {
 protected:
  // Checks a stream with a single batch. Returns the text of the error, or an empty one.
  static std::string Check(const std::vector<uint32_t>& stream) {
    std::vector<Packet> batch;
    for (StreamReader reader(stream); auto packet = reader.Next();) batch.push_back(*packet);
    try {
      const std::vector<Step> steps = InferTiles(batch);
      ShareBuffer().CheckBatch(batch);
      CheckConvolutionBuffer(steps);
      CheckTableMemory(steps);
      CheckEngineSignals(steps);
      return "";
    } catch (const CommandError& error) {
      return error.what();
    }
  }
};

TEST_F(Zuna3Schedule, EnginesWaitForEachOtherAndOverwriteNothing) {
  // Returns the fields for CBLD and CONV of a convolution with windows of `size` x `size` pixels
  // and 16 outputs. CBLD loads the filter into the convolution buffer, from row `filter` on.
  const auto load = [](int64_t padding, int64_t filter) {
    return Fields{{CBLD_CFG::pad_top, padding},  {CBLD_CFG::pad_bottom, padding},
                  {CBLD_CFG::pad_left, padding}, {CBLD_CFG::pad_right, padding},
                  {CBLD_CFG::wt_src, 1},         {CBLD_CFG::tile_ic, 16},
                  {CBLD_WT::wt_c, 16},           {CBLD_WT::wt_bank_pitch, 50},
                  {CBLD_WT::wt0_start, filter},  {CBLD_WT::wt1_start, filter}};
  };
  const auto convolve = [](int64_t size, int64_t bank) {
    return Fields{{CONV_CFG::dde_func, ConvolutionFunction::kPlain},
                  {CONV_CFG::dde_wt_h, size},
                  {CONV_CFG::dde_wt_w, size},
                  {CONV_CFG::dde_wt_k, 16},
                  {CONV_CFG::dde_stride_h, 1},
                  {CONV_CFG::dde_stride_w, 1},
                  {CONV_CFG::dde_tile_ic, 16},
                  {CONV_CFG::conv_bias_en, 1},
                  {CONV_CFG::rqu_wsbuf_startaddr, bank}};
  };
  const auto loadTable = [](int64_t position) {
    return Fields{{CFLD_CFG::oc, 16},
                  {CFLD_CONV::sram_startptr_0, position},
                  {CFLD_CONV::sram_startptr_1, position}};
  };

  // Two convolutions of 8 x 4 pixels. The first one computes 5 rows and then 3. With its windows of
  // 3 x 3 pixels, the second one needs 2 of the first rows again, which HSFL keeps. A PReLU with a
  // slope for each channel follows, and then another tensor is added.
  enum {
    kFlow,
    kTable1,
    kLoad1,
    kConvolve1,
    kTable2,
    kLoad2,
    kKeep,
    kConvolve2,
    kSlopes,
    kOperand,
    kCombine,
    kStore
  };
  const std::vector<uint32_t> stream = MakeStream(
      {{{{CFG_FLOW::act_n, 1},
         {CFG_FLOW::act_h, 8},
         {CFG_FLOW::act_w, 4},
         {CFG_FLOW::act_c, 16},
         {CFG_FLOW::first_tile_h, 5},
         {CFG_FLOW::tile_h, 3},
         {CFG_FLOW::first_tile_step_y, 5},
         {CFG_VER::major_ver, 18}},
        loadTable(0),
        load(/*padding=*/0, /*filter=*/1000) + Fields{{CBLD_ACT::pitch_w, 64}},
        convolve(/*size=*/1, /*bank=*/0),
        loadTable(1),
        load(/*padding=*/1, /*filter=*/1100) + Fields{{CBLD_CFG::af_src, 1},
                                                      {CBLD_CFG::act0_start, 500},
                                                      {CBLD_CFG::act1_start, 500},
                                                      {CBLD_CFG::pitch_c, 16},
                                                      {CBLD_TH::size_h, 2},
                                                      {CBLD_TH::fifo_size, 4},
                                                      {CBLD_TH::pitch_w, 64}},
        {{HSFL_CFG::pitch_c, 16},
         {HSFL_B::size_h, 2},
         {HSFL_B::fifo_size, 4},
         {HSFL_B::pitch_w, 64}},
        convolve(/*size=*/3, /*bank=*/1),
        {{CFLD_CFG::oc, 16}, {CFLD_PRELU::sram_startptr_0, 64}, {CFLD_PRELU::sram_startptr_1, 64}},
        LoadSecond(/*address=*/0, /*channels=*/16, /*bank=*/2),
        Add(1, 2, 3) + Fields{{EWE_CFG::prelu_const_channelwise_en, 1}},
        Store(/*address=*/0, /*channels=*/16, /*bank=*/3)}});
  EXPECT_EQ(Check(stream), "");

  // Each case changes some fields of this batch. The log then has the text.
  const struct {
    std::vector<PacketChange> changes;
    const char* text;
  } kCases[] = {
      // The share buffer.
      {{{kConvolve1, {CONV_CFG::rqu_wsbuf_consumer, 8}}},
       "rqu_wsbuf_consumer is 0x8: the engines that read it are 0x28"},
      {{{kOperand, {SBLD_CFG::act2_wsbuf_startaddr, 1}},
        {kCombine, {EWE_CFG::act2_rsbuf_startaddr, 1}}},
       "SBLD_CFG act2_wsbuf_startaddr is 0x1: CONV uses the banks from 1 to 1"},
      // The convolution buffer. Each of the two filters takes 50 rows, from 1000 and 1100 on.
      {{{kConvolve2, {CONV_CFG::dde_cb_wt0_start, 0}}},
       "dde_cb_wt0_start is 0x0: wt0_start has 0x44c"},
      {{{kLoad2, {CBLD_WT::wt0_start, 1049}}, {kConvolve2, {CONV_CFG::dde_cb_wt0_start, 1049}}},
       "wt0_start is 0x419: 50 rows overwrite those from 1000 on"},
      {{{kLoad2, {CBLD_WT::wt0_start, 2000}}, {kConvolve2, {CONV_CFG::dde_cb_wt0_start, 2000}}},
       "wt0_start is 0x7d0: 50 rows don't fit there"},
      // CBLD loads the filter for the next 16 outputs while CONV still uses the one before.
      {{{kFlow, {CFG_FLOW::first_tile_c, 16}},
        {kFlow, {CFG_FLOW::tile_c, 16}},
        {kConvolve1, {CONV_CFG::dde_wt_k, 32}},
        {kLoad1, {CBLD_CFG::cbld_dde_w_tr_dist, 1}}},
       "wt1_start is 0x3e8: the next part"},
      // The tables.
      {{{kTable2, {CFLD_CONV::sram_startptr_1, 0}}},
       "sram_startptr_1 is 0x0: the other place is 0x1"},
      {{{kTable2, {CFLD_CONV::sram_startptr_0, 0}}, {kTable2, {CFLD_CONV::sram_startptr_1, 0}}},
       "sram_startptr_0 is 0x0: another table begins at 0x0"},
      // Signals that are given and not taken, or the other way round.
      {{{kTable2, {CFLD_CFG::wakeup_cfld_conv, 0}}}, "dde_wait_cfld_conv is 0x1: nobody gives"},
      {{{kCombine, {EWE_CFG::wait_cfld_ewe_const, 0}}},
       "wakeup_cfld_ewe_const is 0x1: nobody waits"},
      // Signals that are missing.
      {{{kTable2, {CFLD_CFG::wakeup_cfld_conv, 0}},
        {kConvolve2, {CONV_CFG::dde_wait_cfld_conv, 0}}},
       "dde_wait_cfld_conv is 0x0: it reads what packet 4 makes ready"},
      {{{kKeep, {HSFL_CFG::wakeup_hsfl_cbld, 0}}, {kLoad2, {CBLD_CFG::wait_hsfl_cbld, 0}}},
       "wait_hsfl_cbld is 0x0: CBLD_TH loads an edge of the tile before"},
  };
  for (const auto& [changes, text] : kCases) {
    EXPECT_THAT(Check(Change(stream, changes)), HasSubstr(text));
  }
}

TEST_F(Zuna3Schedule, IgnoresLoadsWithoutBanksUnlessTheyAreRead) {
  // The first packet for SBLD loads two tensors, but lacks SBLD_CFG, which has the fields for their
  // banks.
  const Fields loader = {{SBLD_ACT1::pitch_c, 1}, {SBLD_ACT2::pitch_c, 1}};
  EXPECT_EQ(
      Check(MakeStream({{Flow(4, 1), loader, Load(0, 1, /*bank=*/1), Store(0, 1, /*bank=*/1)}})),
      "");
}

TEST_F(Zuna3Schedule, LoadsAndStoresWaitForEachOther) {
  // Copies x to y, and then y to z. The first batch also keeps edges of tiles, in the 16 bytes
  // before x.
  const uint32_t edges = Put(std::vector<int8_t>(16 + 4)), x = edges + 16,
                 y = Put(std::vector<int8_t>(4)), z = Put(std::vector<int8_t>(4));
  enum { kFlow1, kLoad1, kKeep1, kStore1, kFlow2, kLoad2, kStore2 };
  const Fields keep = {{HSFL_CFG::pitch_c, 1},
                       {HSFL_R::size_w, 1},
                       {HSFL_R::fifo_size, 16},
                       {HSFL_R::start_addr, InUnits(edges)}};
  const Fields give = {{STE_CFG::wakeup_ste_sbld, 1}}, take = {{SBLD_CFG::wait_ste_sbld, 1}};
  const std::vector<uint32_t> stream =
      MakeStream({{Flow(4, 1), Load(x, 1), keep, Store(y, 1) + give},
                  {Flow(4, 1), Load(y, 1) + take, Store(z, 1)}});
  EXPECT_EQ(Start(stream)->Run(), State::kDone);

  const struct {
    std::vector<PacketChange> changes;
    const char* text;
  } kCases[] = {
      {{{kLoad2, {SBLD_CFG::wait_ste_sbld, 0}}},
       "batch 0 stores there, and nothing waits for that"},
      {{{kStore1, {STE_CFG::wakeup_ste_sbld, 0}}},
       "batch 1: SBLD_CFG wait_ste_sbld is 0x1: no store before gives this signal"},
      {{{kStore2, {STE_CFG::wakeup_ste_sbld, 1}}},
       "STE_CFG wakeup_ste_sbld is 0x1: 1 more are given than SBLD_CFG takes"},
      {{{kStore1, {STE_CFG::act_addr, InUnits(x)}}}, "the batch still loads from there"},
      {{{kKeep1, {HSFL_R::fifo_size, 17}}}, "the batch still loads from there"},
      {{{kLoad2, {SBLD_ACT1::addr, InUnits(edges)}}}, "HSFL has written edges of tiles there"},
      // The second batch uses another bank of the share buffer, so it has to wait for the first
      // one.
      {{{kLoad2, {SBLD_CFG::act1_wsbuf_endaddr, 1}}, {kStore2, {STE_CFG::rsbuf_endaddr, 1}}},
       "batch 1: CFG_FLOW wait_prev_flow_done is 0x0: the batch before uses"},
  };
  for (const auto& [changes, text] : kCases) {
    TakeLogTexts();
    EXPECT_EQ(Start(Change(stream, changes))->Run(), State::kFailed) << text;
    EXPECT_THAT(TakeLogTexts(), Contains(HasSubstr(text)));
  }
}

TEST_F(Zuna3Schedule, CoresWaitForEachOther) {
  // One core copies x to y, and another one copies y to z. The second one waits for signal 9.
  const uint32_t x = Put<int8_t>({1, 2, 3, 4}), y = Put(std::vector<int8_t>(4)),
                 z = Put(std::vector<int8_t>(4));
  const Batch first = {Flow(4, 1), Load(x, 1), Store(y, 1, /*bank=*/0, /*signal=*/9)};
  const Batch second = {Wait(9, 255), Flow(4, 1), Load(y, 1), Store(z, 1)};
  const auto run = [&](const Batch& a, const Batch& b) {
    TakeLogTexts();
    const auto jobs = {Start(MakeStream({a})), Start(MakeStream({b}))};
    for (const auto& job : jobs) {
      if (job->Run() != State::kDone) return TakeLogTexts();
    }
    return std::vector<std::string>();
  };
  EXPECT_THAT(run(first, second), testing::IsEmpty());

  // Without the signal, the second core could load y too early. Or it could store to x, while the
  // first core still loads that.
  const Batch secondAtOnce(second.begin() + 1, second.end());
  EXPECT_THAT(run(first, secondAtOnce),
              Contains(HasSubstr("batch 0 of another core can use it at the same time")));
  EXPECT_THAT(run(first, {Flow(4, 1), Load(z, 1), Store(x, 1)}),
              Contains(HasSubstr("STE_CFG act_addr")));
}

// Compares regions of random tensors with the sets of their bytes.
TEST_F(Zuna3Schedule, KnowsWhetherTensorsHaveBytesInCommon) {
  const uint32_t address = Put(std::vector<int8_t>(1 << 12));
  std::mt19937 random(1);
  const auto draw = [&](int64_t low, int64_t high) {
    return std::uniform_int_distribution<int64_t>(low, high)(random);
  };
  struct Drawn {
    MemoryRegion region;
    std::set<int64_t> bytes;
  };
  const auto drawTensor = [&] {
    const zuna::Extents extents = {
        static_cast<uint32_t>(draw(1, 2)), static_cast<uint32_t>(draw(1, 4)),
        static_cast<uint32_t>(draw(1, 4)), static_cast<uint32_t>(draw(1, 4))};
    const int64_t pitches[] = {0, 4, 6, 12, 24, 48, 96, -24};
    const zuna::TensorMemory layout = {.offset = 1000 + draw(0, 100),
                                       .batchPitch = pitches[draw(0, 7)],
                                       .rowPitch = pitches[draw(0, 7)],
                                       .columnPitch = pitches[draw(0, 7)],
                                       .extents = extents};
    std::set<int64_t> bytes;
    for (int64_t n = 0; n < extents.batches; ++n) {
      for (int64_t h = 0; h < extents.rows; ++h) {
        for (int64_t w = 0; w < extents.columns; ++w) {
          for (int64_t c = 0; c < extents.channels; ++c) {
            bytes.insert(layout.offset + n * layout.batchPitch + h * layout.rowPitch +
                         w * layout.columnPitch + c);
          }
        }
      }
    }
    const FieldAddress place(memory, SBLD_ACT1::addr, InUnits(address));
    return Drawn{MemoryRegion(TensorPlace<SBLD_ACT1::Field>{place, layout, kInt8}), bytes};
  };

  int overlaps = 0;
  constexpr int kPairs = 10'000;
  for (int i = 0; i < kPairs; ++i) {
    const Drawn a = drawTensor(), b = drawTensor();
    const bool overlap =
        std::ranges::any_of(a.bytes, [&](int64_t at) { return b.bytes.contains(at); });
    ASSERT_EQ(a.region.Overlaps(b.region), overlap) << "pair " << i;
    overlaps += overlap;
  }
  EXPECT_GT(overlaps, kPairs / 10);
  EXPECT_LT(overlaps, kPairs * 9 / 10);
}

}  // namespace
}  // namespace quiren::host::zuna3
