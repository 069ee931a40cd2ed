// Whole streams on the simulator of ZUNA 3.0.

#include <random>

#include "host/platform/LogRecords.h"
#include "tests/host/zuna3/Stream.h"

namespace quiren::host::zuna3 {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::HasSubstr;

// A convolution of 4 x 4 pixels with 16 channels and 3 x 3 windows. Only the middle of a window has
// weights: output o is 64 times channel o, plus a bias of 64 * o. The result is divided by 64.
class Zuna3ConvolutionStream : public Zuna3Core {
 protected:
  std::vector<uint32_t> MakeConvolution() {
    std::vector<int8_t> input(256), filter(16 * 9 * 16);
    std::vector<int32_t> addends(16);
    for (int i = 0; i < 256; ++i) input[i] = i % 100;
    for (int o = 0; o < 16; ++o) {
      // The filter has a lane of 9 * 16 bytes for each output. In it, the weights of four channels
      // at a time lie side by side, first those of channels 0 to 3 for all 9 pixels of the window.
      // Pixel 4 is the middle one.
      filter[o * 9 * 16 + (o / 4 * 9 + 4) * 4 + o % 4] = 64;
      addends[o] = 64 * o;
    }
    return MakeStream(
        {{{{CFG_FLOW::act_n, 1},
           {CFG_FLOW::act_h, 4},
           {CFG_FLOW::act_w, 4},
           {CFG_FLOW::act_c, 16},
           {CFG_FLOW::data_tc_en, 1},
           {CFG_VER::major_ver, 18}},
          {{CFLD_CFG::conv_add_upd, 1}, {CFLD_CONV::add_const_addr, InUnits(Put(addends))}},
          {{CBLD_CFG::wt_src, 1},
           {CBLD_CFG::pad_left, 1},
           {CBLD_CFG::pad_right, 1},
           {CBLD_CFG::pad_top, 1},
           {CBLD_CFG::pad_bottom, 1},
           {CBLD_CFG::pitch_c, 16},
           {CBLD_ACT::pitch_h, 16},
           {CBLD_ACT::pitch_w, 64},
           {CBLD_ACT::baddr, InUnits(Put(input))},
           {CBLD_WT::wt_bank_pitch, 9},
           {CBLD_WT::wt_psize, 9},
           {CBLD_WT::wt_c, 16},
           {CBLD_WT::wt_baddr, InUnits(Put(filter))}},
          {{CONV_CFG::dde_func, ConvolutionFunction::kPlain},
           {CONV_CFG::dde_stride_w, 1},
           {CONV_CFG::dde_stride_h, 1},
           {CONV_CFG::dde_wt_w, 3},
           {CONV_CFG::dde_wt_h, 3},
           {CONV_CFG::dde_wt_k, 16},
           {CONV_CFG::conv_gcu_tc_en, 1},
           {CONV_CFG::conv_bias_en, 1},
           {CONV_CFG::rqu_out_tc_en, 1},
           {CONV_CFG::rqu_use_scale, 1},
           {CONV_CFG::rqu_mul_const, 0x40000000},
           {CONV_CFG::rqu_shift_const, 5}},
          Store(result_, 16) + Fields{{STE_CFG::act_pitch_h, 16}, {STE_CFG::act_pitch_w, 64}}}});
  }

  const uint32_t result_ = Put(std::vector<int8_t>(256));
};

TEST_F(Zuna3ConvolutionStream, ComputesAConvolution) {
  EXPECT_EQ(Start(MakeConvolution())->Run(), State::kDone);
  std::vector<int> expected(256);
  // Element i belongs to channel i % 16. The input is i % 100, and the bias adds the channel's
  // number.
  for (int i = 0; i < 256; ++i) expected[i] = i % 100 + i % 16;
  EXPECT_EQ(Read(result_, 256), expected);
}

// A stream that uses all engines but CBLD and CONV, on a row of four pixels with two channels.
class Zuna3StreamOfOtherEngines : public Zuna3Core {
 protected:
  // A comment behind a packet gives the tensor that it computes.
  std::vector<uint32_t> MakeStreamOfAll() {
    const uint32_t x = Put<int8_t>({1, -2, 3, -4, 5, -6, 7, -8}), box = Put<float>({0, 0, 1, 0});
    return MakeStream({{Flow(/*columns=*/4, /*channels=*/2),
                        // Load x and resize it, from 4 to 4 columns. That changes nothing.
                        {{CAL_SF::rd0, 1},
                         {CAL_SF::rd1, 2},
                         {CAL_SF::rd2, 3},
                         {CAL_SF::imm1, 4},
                         {CAL_SF::imm2, 4},
                         {CAL_SF::addr, box}},
                        Load(x, 2) + Fields{{SBLD_BL::sfx_tile_31_0, 1},
                                            {SBLD_BL::sfx_tile_31_0_idf, 1},
                                            {SBLD_BL::input_act_h, 1},
                                            {SBLD_BL::input_act_w, 4}},
                        {{POOL_CFG::func, PoolFunction::kBilinear}},
                        // A PReLU that multiplies negative numbers of the second channel by 2.
                        {{CFLD_CFG::prelu_mul_upd, 1},
                         {CFLD_CFG::prelu_shift_upd, 1},
                         {CFLD_PRELU::mul_addr, InUnits(Put<int32_t>({0, 1 << 12}))},
                         {CFLD_PRELU::shift_addr, InUnits(Put<int8_t>({0, 0}))}},
                        {{EWE_CFG::acti_func, ActivationFunction::kPReLU},
                         {EWE_CFG::func_order, 1},
                         {EWE_CFG::out_tc_en, 1},
                         {EWE_CFG::prelu_const_channelwise_en, 1},
                         {EWE_ACT_PRELU::pos_mul_const, 1 << 11}},  // 1, -4, 3, -8, 5, -12, 7, -16
                        // Keep this tensor for the addition below.
                        {{HSFL_CFG::middle_en, 1}, {HSFL_M::start_addr1, 1}},
                        // Take every second pixel.
                        {{POOL_CFG::func, PoolFunction::kLargest},
                         {POOL_CFG::size_w, 1},
                         {POOL_CFG::size_h, 1},
                         {POOL_CFG::stride_w, 2},
                         {POOL_CFG::stride_h, 1}},  // 1, -4, 5, -12
                        // Add the first two pixels of the kept tensor.
                        {{SBLD_CFG::act2_wsbuf_startaddr, 1}, {SBLD_MH::start_addr1, 1}},
                        Add(0, 1, 0),  // 2, -8, 8, -20
                        // Exchange columns and channels: 2, 8, -8, -20. Then store the numbers two
                        // bytes apart.
                        {{TNPS_CFG::wsbuf_startaddr, 2}},
                        Store(result_, 0, 2) + Fields{{STE_CFG::reshape_en, 1},
                                                      {STE_CFG::s2b_pitch_h, 2},
                                                      {STE_RESHAPE::act_out_size_w, 2},
                                                      {STE_RESHAPE::act_out_size_c, 2},
                                                      {STE_RESHAPE::reshape_size_h, 1},
                                                      {STE_RESHAPE::reshape_size_w, 1},
                                                      {STE_RESHAPE::reshape_size_c, 1}}}});
  }

  const uint32_t result_ = Put(std::vector<int8_t>(8));
};

TEST_F(Zuna3StreamOfOtherEngines, HandTensorsFromOneToTheNext) {
  EXPECT_EQ(Start(MakeStreamOfAll())->Run(), State::kDone);
  EXPECT_THAT(Read(result_, 8), ElementsAre(2, 0, 8, 0, -8, 0, -20, 0));
}

// Runs the stream many times, each time with another bit changed. The simulator may refuse it or
// compute something else, but must not crash. Many of the runs must fail, but not all: some bits
// only change what is computed.
void RunWithDamagedBits(const std::vector<uint32_t>& stream,
                        const std::function<State(const std::vector<uint32_t>&)>& run) {
  std::mt19937 random(1);
  int failed = 0;
  constexpr int kRuns = 2000;
  for (int i = 0; i < kRuns; ++i) {
    std::vector<uint32_t> damaged = stream;
    damaged[random() % (stream.size() - kWordsBehind)] ^= 1u << random() % 32;
    failed += run(damaged) == State::kFailed;
  }
  EXPECT_GT(failed, kRuns / 4);
  EXPECT_LT(failed, kRuns);
}

TEST_F(Zuna3ConvolutionStream, SurvivesDamage) {
  RunWithDamagedBits(MakeConvolution(), [&](const auto& stream) { return Start(stream)->Run(); });
}

TEST_F(Zuna3StreamOfOtherEngines, SurvivesDamage) {
  RunWithDamagedBits(MakeStreamOfAll(), [&](const auto& stream) { return Start(stream)->Run(); });
}

TEST_F(Zuna3Core, EnginesReadWhatOthersLeaveInTheShareBuffer) {
  const uint32_t x = Put<int8_t>({1, 2, 3, 4}), y = Put<int8_t>({10, 20, 30, 40});
  const uint32_t z = Put(std::vector<int8_t>(4));
  // Computes (x + y) + x, where x is in bank 0 of the share buffer, and y in bank 1. An engine may
  // write to the bank that it reads from. Add(a, b, result) takes the numbers of the banks.
  EXPECT_EQ(Run({{Flow(/*columns=*/4, /*channels=*/1),
                  Load(x, /*channels=*/1) + LoadSecond(y, /*channels=*/1, /*bank=*/1), Add(0, 1, 1),
                  Add(1, 0, 0), Store(z, /*channels=*/1)}}),
            State::kDone);
  EXPECT_THAT(Read(z, 4), ElementsAre(12, 24, 36, 48));

  // Adds the larger of two neighbours in y, and y itself from its second column on, which HSFL
  // keeps for later. 77 is the place on the chip where it is kept.
  const Fields pool = {{POOL_CFG::func, PoolFunction::kLargest},
                       {POOL_CFG::size_w, 2},
                       {POOL_CFG::size_h, 1},
                       {POOL_CFG::stride_w, 1},
                       {POOL_CFG::stride_h, 1},
                       {POOL_CFG::wsbuf_startaddr, 1}};
  const Fields keep = {{HSFL_M::start_addr1, 77}, {HSFL_M::first_tile_start_w, 1}};
  const Fields bring = {{SBLD_CFG::act2_wsbuf_startaddr, 2}, {SBLD_MH::start_addr1, 77}};
  EXPECT_EQ(Run({{Flow(4, 1), Load(y, 1), keep + Fields{{HSFL_CFG::rsbuf_startaddr, 0}}, pool,
                  bring, Add(1, 2, 3), Store(z, 1, 3)}}),
            State::kDone);
  // There are three pairs of neighbours. The last number is still that of the first run.
  EXPECT_THAT(Read(z, 4), ElementsAre(40, 60, 80, 48));
}

// A convolution can read some of its channels from memory and the others from the share buffer.
// EWE gets the result directly, not through the share buffer.
TEST_F(Zuna3Core, ConvolvesChannelsFromMemoryAndTheShareBuffer) {
  // There are two pixels. Two of their channels (x) are in the share buffer, and one (y) in memory.
  // The filter multiplies the first channel by 1, the second one by 2 and the third one by 10.
  const uint32_t x = Put<int8_t>({1, 2, 3, 4}), y = Put<int8_t>({5, 6});
  const uint32_t z = Put(std::vector<int8_t>(4));
  // If `source` is 0, the channels from the share buffer come first. If it is 1, they come last.
  const auto convolve = [&](int64_t source) {
    return Batch{Flow(2, 2),
                 Load(x, 2),
                 {{CBLD_CFG::wt_src, 2},
                  {CBLD_CFG::fuse_concat_en, 1},
                  {CBLD_CFG::af_src, source},
                  {CBLD_CFG::pitch_c, 1},
                  {CBLD_ACT::baddr, InUnits(y)},
                  {CBLD_WT::wt_c, 3},
                  {CBLD_WT::wt_baddr,
                   InUnits(Put<int8_t>({1, 2, 10, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}))}},
                 {{CONV_CFG::dde_func, ConvolutionFunction::kFullyConnected},
                  {CONV_CFG::dde_stride_w, 1},
                  {CONV_CFG::dde_stride_h, 1},
                  {CONV_CFG::dde_wt_w, 1},
                  {CONV_CFG::dde_wt_h, 1},
                  {CONV_CFG::dde_wt_k, 1},
                  {CONV_CFG::conv_gcu_tc_en, 1},
                  {CONV_CFG::rqu_out_tc_en, 1},
                  {CONV_CFG::rqu_use_scale, 1},
                  {CONV_CFG::rqu_direct2ewe, 1},
                  {CONV_CFG::rqu_mul_const, 1 << 30},
                  {CONV_CFG::rqu_shift_const, -1}},
                 {{EWE_CFG::rqu_acti_link, 1},
                  {EWE_CFG::out_tc_en, 1},
                  {EWE_CFG::func_order, 1},
                  {EWE_CFG::acti_func, ActivationFunction::kClampReLU1},
                  {EWE_CFG::wsbuf_startaddr, 7},
                  {EWE_ACT_RELU::acti_relu_max, 70}},
                 Store(z, 1, 7)};
  };
  EXPECT_EQ(Run({convolve(0)}), State::kDone);
  // The second sum is 3 + 8 + 60, but EWE limits it to 70.
  EXPECT_THAT(Read(z, 2), ElementsAre(1 + 4 + 50, 70));
  EXPECT_EQ(Run({convolve(1)}), State::kDone);
  EXPECT_THAT(Read(z, 2), ElementsAre(5 + 2 + 20, 6 + 6 + 40));
}

TEST_F(Zuna3Core, WaitsUntilAllSignalsAreThere) {
  const uint32_t x = Put<int8_t>({1, 2, 3, 4}), y = Put(std::vector<int8_t>(4)),
                 z = Put(std::vector<int8_t>(4));
  // Returns a batch that copies four numbers, and then sends a signal.
  const auto copy = [](uint32_t from, uint32_t to, int64_t signal) {
    return Batch{Flow(4, 1), Load(from, 1), Store(to, 1, 0, signal)};
  };
  // This batch copies y to z, but first waits until signal 9 has been sent twice.
  Batch waiting = copy(y, z, /*signal=*/255);
  waiting.insert(waiting.begin() + 1, Wait(9, 9));
  const auto reader = Start(MakeStream({waiting}));
  EXPECT_EQ(reader->Run(), State::kWaiting);

  // Send the signal once. `signals_` counts it under the key {~0u, 9}. This batch copies only
  // zeros, so that z gets other numbers from the waiting batch alone.
  EXPECT_EQ(Run({copy(y, z, /*signal=*/9)}), State::kDone);
  EXPECT_EQ(reader->Run(), State::kWaiting) << "one of two signals";
  EXPECT_EQ((signals_[{~0u, 9}]), 1u) << "waiting takes both signals or none";

  // Send it again, after x was copied to y. So z gets the numbers of x.
  EXPECT_EQ(Run({copy(x, y, /*signal=*/9)}), State::kDone);
  EXPECT_EQ(reader->Run(), State::kDone);
  EXPECT_THAT(Read(z, 4), ElementsAre(1, 2, 3, 4));
  EXPECT_EQ((signals_[{~0u, 9}]), 0u);
}

// Engines work at the same time. So a batch that loads what it has stored must wait for a signal in
// between.
TEST_F(Zuna3Core, RefusesToLoadWhatWasStoredWithoutWaiting) {
  const uint32_t y = Put(std::vector<int8_t>(4)), z = Put(std::vector<int8_t>(4));
  // Returns a batch that copies x to y, sends signal 9, waits for `signal`, and copies y to z.
  const auto copyTwice = [&](const std::vector<int8_t>& x, int64_t signal) {
    return Batch{Flow(4, 1),        Load(Put(x), 1), Store(y, 1, 0, 9),
                 Wait(signal, 255), Load(y, 1, 1),   Store(z, 1, 1)};
  };
  EXPECT_EQ(Run({copyTwice({1, 2, 3, 4}, /*signal=*/9)}), State::kDone);
  EXPECT_THAT(Read(z, 4), ElementsAre(1, 2, 3, 4));

  // 255 stands for no signal. The numbers must be new ones: the simulator only notices the fault if
  // the store changes what is loaded.
  TakeLogTexts();
  EXPECT_EQ(Run({copyTwice({5, 6, 7, 8}, /*signal=*/255)}), State::kFailed);
  EXPECT_THAT(TakeLogTexts(), ElementsAre(HasSubstr("the batch has just stored there")));
}

TEST_F(Zuna3Core, WritesTheTimesOfEachBatchIfTheMetadataAsksForIt) {
  const uint32_t x = Put<int8_t>({1, 2, 3, 4}), y = Put(std::vector<int8_t>(4));
  std::vector<Batch> batches(3, {Flow(4, 1), Load(x, 1), Store(y, 1)});
  for (int i = 0; i < 3; ++i) batches[i][0].emplace_back(CFG_FLOW::flow_id, i + 5);

  // The metadata has the numbers of the buffers for performance counters. Start makes six buffers,
  // and the last one, number 5, gets the times.
  kolvex::Zuna3Metadata metadata;
  metadata.counterConfig = 3, metadata.counterHeader = 4, metadata.counterOutput = 5;
  EXPECT_EQ(Start(MakeStream(batches), metadata)->Run(), State::kDone);

  // There is a record of 16 words for each batch. It begins with the batch's flow_id and the time
  // when the batch ended. A fourth record would begin at word 48.
  const auto* words = reinterpret_cast<const uint32_t*>(counters_.host);
  EXPECT_THAT((std::vector{words[0], words[16], words[32], words[48]}), ElementsAre(5, 6, 7, 0));
  EXPECT_LE(words[1], words[17]);
  EXPECT_LE(words[17], words[33]);

  metadata.counterOutput = 6;  // there is no such buffer
  EXPECT_EQ(Start(MakeStream(batches), metadata), nullptr);
}

TEST_F(Zuna3Core, LogsTheFieldThatIsWrong) {
  const uint32_t x = Put<int8_t>({1, 2, 3, 4}), y = Put(std::vector<int8_t>(4));
  // A valid batch with three packets, which loads four numbers and stores them again. Each case
  // runs it, and then a batch with a fault. The log calls the faulty one batch 1, since it counts
  // from 0.
  const Batch copy = {Flow(/*columns=*/4, /*channels=*/1), Load(x, 1), Store(y, 1)};
  // Returns the batch above with more fields in one of its packets.
  const auto with = [&](size_t packet, const Fields& fields) {
    Batch batch = copy;
    batch[packet] = batch[packet] + fields;
    return batch;
  };
  // Keeps the bottom edge of a tile on the chip, with a distance of 2 between its pixels. `edges`
  // reads such an edge, but expects a distance of 1.
  const Fields keep = {{HSFL_CFG::pitch_c, 2}, {HSFL_B::size_h, 1}};
  const Fields edges = {{CBLD_CFG::pitch_c, 1}, {CBLD_TH::size_h, 1}};
  const struct {
    Batch batch;
    const char* text;
  } kCases[] = {
      // The version must be 18, and there is no data type 4.
      {with(0, {{CFG_VER::major_ver, 17}}), "batch 1: CFG_VER major_ver is 0x11"},
      {with(0, {{CFG_FLOW::data_type, 4}}), "batch 1: CFG_FLOW data_type is 0x4"},
      // The batch computes only two of four columns.
      {with(0, {{CFG_FLOW::first_tile_w, 2}}), "batch 1: CFG_FLOW first_tile_w is 0x2"},
      // The tensor to load has no rows.
      {with(0, {{CFG_FLOW::act_h, 0}}), "SBLD_ACT1 addr is"},
      {with(1, {{SBLD_ACT1::addr, 7}}), "batch 1: SBLD_ACT1 addr is 0x7: no 4 bytes"},
      {with(1, {{SBLD_ACT1::pitch_c_idf, 1}}), "SBLD_ACT1 pitch_c_idf is 0x1: it is always 0"},
      // Nothing was written to bank 5 of the share buffer.
      {with(2, {{STE_CFG::rsbuf_startaddr, 5}}), "STE_CFG rsbuf_startaddr is 0x5: nothing was"},
      {with(2, {{STE_CFG::rvd_1, 5}}), "STE_CFG rvd_1 is 0x5"},
      // The simulator doesn't support the engine ADEC.
      {{copy[0], Load(x, 1), {{ADEC_CFG::op_index, 1}}, copy[2]}, "ADEC_CFG isn't understood"},
      // The batch doesn't begin with a packet for CFG.
      {{copy[1], copy[2]}, "batch 1: CFG_FLOW is missing"},
      // EWE expects the result of a convolution, but there is none.
      {{copy[0], {{EWE_CFG::rqu_acti_link, 1}}, copy[2]}, "EWE_CFG rqu_acti_link is 0x1"},
      // SBLD should load a tensor that HSFL has kept, but there is none.
      {{copy[0], {{SBLD_MH::start_addr1, 1}}, copy[2]}, "SBLD_MH start_addr1 is 0x1"},
      // Only an operation with two operands tells how large the second one is.
      {{copy[0], LoadSecond(x, 1, 0), copy[2]}, "STE_CFG rsbuf_startaddr is 0x0: nothing tells"},
      // CBLD loads no input and no filter for the convolution.
      {{copy[0], {{CONV_CFG::dde_func, ConvolutionFunction::kPlain}}, copy[2]},
       "CBLD_CFG is missing"},
      {{copy[0], copy[1], edges, keep, copy[2]}, "HSFL_CFG pitch_c is 0x2: CBLD_CFG"},
  };
  for (const auto& [batch, text] : kCases) {
    TakeLogTexts();
    EXPECT_EQ(Run({copy, batch}), State::kFailed) << text;
    EXPECT_THAT(TakeLogTexts(), testing::Contains(HasSubstr(text)));
  }

  // No batch may reach across a multiple of 1 MiB in the stream. This one begins 16 bytes before,
  // behind words that are 0.
  std::vector<uint32_t> stream(((1 << 20) - 16) / 4);
  const std::vector<uint32_t> second = MakeStream({copy});
  stream.insert(stream.end(), second.begin(), second.end());
  EXPECT_EQ(Start(stream)->Run(), State::kFailed);
  EXPECT_THAT(TakeLogTexts(), testing::Contains(HasSubstr("reaches across a multiple of 1 MiB")));

  stream = MakeStream({copy, copy});
  stream.resize(stream.size() - kWordsBehind - 10);  // cuts off the last 10 words
  EXPECT_EQ(Start(stream)->Run(), State::kFailed);
  EXPECT_THAT(TakeLogTexts(), testing::Contains(HasSubstr("longer than the stream")));

  // A stream of zeros has no packet that marks its end.
  EXPECT_EQ(Start(std::vector<uint32_t>(100))->Run(), State::kFailed);
  EXPECT_THAT(TakeLogTexts(), testing::Contains(HasSubstr("the stream doesn't end")));
}

}  // namespace
}  // namespace quiren::host::zuna3
