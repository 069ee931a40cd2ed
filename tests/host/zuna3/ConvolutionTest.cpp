// Convolutions on the simulator of ZUNA 3.0, with results that are computed by hand.

#include "tests/host/zuna3/Commands.h"

namespace quiren::host::zuna3 {
namespace {

using testing::ElementsAre;

// Values of CONV_CFG::dde_it_mode, the type of the input, and of CONV_CFG::rqu_data_out_type, that
// of the result.
constexpr int64_t k8 = 0, k16 = 1, kAsymmetric = 2, kHalves = 3, k16With8BitFilter = 6;
// Numbers in half precision.
constexpr int64_t kHalfOne = 0x3C00, kHalfOneHalf = 0x3800, kHalfTwo = 0x4000;

class Zuna3Convolution : public StageTest {
 protected:
  // Returns the fields for a filter with one row that isn't packed, like one that the network
  // computes. `pixels` has the pixels of the first output's filter, from left to right, then those
  // of the second output, and so on. Each pixel has a weight for each channel of the input. For
  // instance, {{1}, {3}} is a filter for one channel, with two pixels for one output, or with one
  // pixel for each of two outputs. A pixel takes 16 bytes. `size` is that of a weight, in bytes.
  //
  // In a depthwise filter, each pixel has a weight for each output instead.
  Fields Filter(const std::vector<std::vector<int>>& pixels, size_t size = 1) {
    std::vector<uint8_t> bytes(pixels.size() * 16);
    for (size_t i = 0; i < pixels.size(); ++i) {
      for (size_t c = 0; c < pixels[i].size(); ++c) {
        std::memcpy(&bytes[i * 16 + c * size], &pixels[i][c], size);
      }
    }
    return {{CBLD_CFG::wt_src, 2},  // 2: the filter isn't packed
            {CBLD_WT::wt_baddr, InUnits(Put(bytes))},
            {CBLD_WT::wt_c, static_cast<int64_t>(pixels[0].size())}};
  }

  // Returns the fields for a convolution with `outputs` outputs and windows of 1 x `width` pixels.
  // `from` is the type of the input, and `to` that of the result, such as k8.
  //
  // The accelerator multiplies sums of integers by rqu_mul_const / 2^(31 + rqu_shift_const). Here,
  // that is 2^30 / 2^(31 - 1) = 1, so the results are the sums. Tests can replace these fields.
  static Fields Convolve(int64_t outputs, int64_t width, int64_t from, int64_t to) {
    return {{CONV_CFG::dde_func, ConvolutionFunction::kPlain},
            {CONV_CFG::dde_wt_k, outputs},
            {CONV_CFG::dde_wt_h, 1},
            {CONV_CFG::dde_wt_w, width},
            {CONV_CFG::dde_stride_h, 1},
            {CONV_CFG::dde_stride_w, 1},
            {CONV_CFG::dde_it_mode, from},
            {CONV_CFG::rqu_data_out_type, to},
            {CONV_CFG::conv_gcu_tc_en, 1},
            {CONV_CFG::rqu_out_tc_en, 1},
            {CONV_CFG::rqu_use_scale, 1},
            {CONV_CFG::rqu_mul_const, 1 << 30},
            {CONV_CFG::rqu_shift_const, -1}};
  }

  // Convolves `input`, and returns the elements of the result.
  std::vector<float> Run(const Fields& fields, const Tensor& input) {
    return zuna3::Convolve(Commands(fields), tables, input).values;
  }
};

TEST_F(Zuna3Convolution, ComputesWithEachTypeOfInputFilterAndResult) {
  // Each case computes a single sum: the input is one pixel with three channels, and the filter has
  // one weight for each. With the weights 10, 20 and 5, the sum is 10 * 1 + 20 * 2 + 5 * -3 = 35.
  // Convolve(1, 1, from, to) asks for one output and windows of one pixel. The names of the cases
  // tell how the result is computed from the sum.
  const std::vector<float> x = {1, 2, -3};
  const struct {
    const char* name;
    Type type;
    Fields fields;
    float result;
  } kCases[] = {
      {"8 bits", kInt8, Filter({{10, 20, 5}}) + Convolve(1, 1, k8, k8), 35},
      {"rescaled: 5 + 35 * 3 * 2^29 * 2^(-31-1)", kInt8,
       Filter({{10, 20, 5}}) + Convolve(1, 1, k8, k8) +
           Fields{{CONV_CFG::rqu_mul_const, 3 << 29},
                  {CONV_CFG::rqu_shift_const, 1},
                  {CONV_CFG::rqu_add_const, 5}},
       18},
      // The filter's zero point 2 is multiplied by the sum of the input, 1 + 2 - 3 = 0, and the
      // input's zero point 1 by the sum of the weights, 35.
      {"both zero points: 35 - 2 * 0 - 1 * 35", kInt8,
       Filter({{10, 20, 5}}) + Convolve(1, 1, k8, k8) +
           Fields{{CONV_CFG::conv_quant_mul_const, 2}, {CONV_CFG::conv_quant_mulwt_const, 1}},
       0},
      // An unsigned input has 253 in place of -3.
      {"unsigned, the filter's zero point is 2: 10 + 40 + 5 * 253 - 2 * (1 + 2 + 253)", kUInt8,
       Filter({{10, 20, 5}}) + Convolve(1, 1, kAsymmetric, k16) +
           Fields{{CONV_CFG::conv_gcu_tc_en, 0}, {CONV_CFG::conv_quant_mul_const, 2}},
       10 + 40 + 5 * 253 - 2 * 256},
      // The sum is shifted by conv_acc40b_shift + 1 bits.
      {"16 bits, shifted by 3: (1000 + 4000 - 24) / 8", kInt16,
       Filter({{1000, 2000, 8}}, 2) + Convolve(1, 1, k16, k16) +
           Fields{{CONV_CFG::conv_acc40b_en, 1}, {CONV_CFG::conv_acc40b_shift, 2}},
       622},
      {"16 bits, Int8 filter, where 255 is -1: 100 - 200 + 3", kInt16,
       Filter({{100, -100, 255}}) + Convolve(1, 1, k16With8BitFilter, k16), -97},
      {"halves", kHalf,
       Filter({{kHalfOne, kHalfOneHalf, kHalfTwo}}, 2) + Convolve(1, 1, kHalves, kHalves) +
           Fields{{CONV_CFG::rqu_use_scale, 0}},
       1 + 1 - 6},
      // If the input or the result has half precision, rqu_fp_exp_bias changes the shift.
      {"halves, Int8 filter: 35 * 2^30 * 2^(20+1-57)", kHalf,
       Filter({{10, 20, 5}}) + Convolve(1, 1, kHalves, kHalves) +
           Fields{{CONV_CFG::dde_dynamic_quant_enable, 1}, {CONV_CFG::rqu_fp_exp_bias, 20}},
       35 / 64.f},
      {"halves to integers: 3 + -4 * 2^30 * 2^(120-149)", kHalf,
       Filter({{kHalfOne, kHalfOneHalf, kHalfTwo}}, 2) + Convolve(1, 1, kHalves, k8) +
           Fields{{CONV_CFG::rqu_fp_exp_bias, 149}, {CONV_CFG::rqu_add_const, 3}},
       -5},
      {"integers to halves: 35 * 2^30 * 2^(20+1-57)", kInt8,
       Filter({{10, 20, 5}}) + Convolve(1, 1, k8, kHalves) +
           Fields{{CONV_CFG::rqu_fp_exp_bias, 20}},
       35 / 64.f},
  };
  for (const auto& [name, type, fields, result] : kCases) {
    std::vector<float> values = x;
    if (!type.isSigned) values[2] = 253;
    EXPECT_THAT(Run(fields, MakeTensor(type, {1, 1, 1, 3}, values)), ElementsAre(result)) << name;
  }
}

// Adds a bias of INT32_MAX to a sum of 1, which gives 2^31: too much for a signed 32-bit number.
TEST_F(Zuna3Convolution, SumsOf8BitNumbersWrapAroundAndThoseOf16BitNumbersSaturate) {
  const auto loadBias = [&](int32_t addend) {
    LoadTables({{CFLD_CFG::conv_add_upd, 1},
                {CFLD_CONV::add_const_addr, InUnits(Put<int32_t>({addend}))}});
  };
  loadBias(INT32_MAX);
  // The shift divides the sums by 2^25, so that they fit into the result: -2^31 becomes -64, and
  // 2^31 - 1 becomes 64.
  const Fields bias = {{CONV_CFG::conv_bias_en, 1}, {CONV_CFG::rqu_shift_const, 24}};
  EXPECT_THAT(Run(Filter({{1}}) + Convolve(/*outputs=*/1, /*width=*/1, k8, k8) + bias,
                  MakeTensor(kInt8, {1, 1, 1, 1}, {1})),
              ElementsAre(-64));
  EXPECT_THAT(Run(Filter({{1}}, /*size=*/2) + Convolve(/*outputs=*/1, /*width=*/1, k16, k16) + bias,
                  MakeTensor(kInt16, {1, 1, 1, 1}, {1})),
              ElementsAre(64));
}

TEST_F(Zuna3Convolution, EachOutputCanHaveItsOwnBiasAndFactor) {
  // Load tables to place 3 on the chip. They have two entries, one for each output: biases (100 and
  // 200), zero points of the filter (1 and -1), and factors. A factor is multiplier / 2^(31 +
  // shift), so the factors are 1 and 3/16.
  LoadTables({{CFLD_CFG::conv_add_upd, 1},
              {CFLD_CFG::conv_mul_upd, 1},
              {CFLD_CFG::rqu_mul_upd, 1},
              {CFLD_CFG::rqu_shift_upd, 1},
              {CFLD_CONV::sram_startptr_0, 3},
              {CFLD_CONV::add_const_addr, InUnits(Put<int32_t>({100, 200}))},
              {CFLD_CONV::mul_const_addr, InUnits(Put<int8_t>({1, -1}))},
              {CFLD_RQU::mul_const_addr, InUnits(Put<int32_t>({1 << 30, 3 << 29}))},
              {CFLD_RQU::shift_const_addr, InUnits(Put<int8_t>({-1, 2}))}});
  const Fields convolve =
      Filter({{1}, {3}}) + Convolve(/*outputs=*/2, /*width=*/1, k8, k8) +
      Fields{{CONV_CFG::conv_bias_en, 1}, {CONV_CFG::conv_rqu_const_channelwise_en, 1}};
  const Tensor input = MakeTensor(kInt8, {1, 1, 1, 1}, {5});
  // 100 + 5 * (1 - 1) and (200 + 5 * (3 + 1)) * 3 * 2^(29-31-2)
  EXPECT_THAT(Run(convolve + Fields{{CONV_CFG::conv_const_sram_startptr_0, 3}}, input),
              ElementsAre(100, 41));

  // Without conv_const_sram_startptr_0, the convolution looks for the tables at place 0.
  EXPECT_THAT([&] { Run(convolve, input); },
              testing::ThrowsMessage<CommandError>(testing::HasSubstr(
                  "CONV_CFG conv_const_sram_startptr_0 is 0x0: the table was loaded to 0x3")));
}

// The filter has the weights 1 and 10, so the digits of a result tell which two numbers of the
// input its window has: 21 is 1 * 1 + 10 * 2.
TEST_F(Zuna3Convolution, WindowsCanHaveStridesDilationPaddingAndThreeDimensions) {
  const Tensor row = MakeTensor(kInt8, {1, 1, 5, 1}, {1, 2, 3, 4, 5});
  const Fields filter = Filter({{1}, {10}}),
               convolve = filter + Convolve(/*outputs=*/1, /*width=*/2, k8, k8);
  EXPECT_THAT(Run(convolve, row), ElementsAre(21, 32, 43, 54));
  EXPECT_THAT(Run(convolve + Fields{{CONV_CFG::dde_stride_w, 2}}, row), ElementsAre(21, 43));
  // A dilated convolution has its dilation in the field for the stride.
  EXPECT_THAT(
      Run(convolve + Fields{{CONV_CFG::dde_stride_w, 3}, {CONV_CFG::dde_dilated_en, 1}}, row),
      ElementsAre(41, 52));
  EXPECT_THAT(
      Run(convolve +
              Fields{{CBLD_CFG::pad_left, 1}, {CBLD_CFG::pad_right, 1}, {CBLD_CFG::pad_value, 7}},
          row),
      ElementsAre(17, 21, 32, 43, 54, 75));

  // A convolution in three dimensions: the filter has a depth of 2, and the input has one of 3 with
  // one layer of padding at the end. Such a filter must be packed (wt_src is 1). The weights of its
  // second layer begin at byte 4.
  EXPECT_THAT(Run(Fields{{CBLD_CFG::wt_src, 1},
                         {CBLD_WT::wt_baddr, InUnits(Put([] {
                            std::vector<int8_t> packed(256);
                            packed[0] = 1, packed[4] = 10;
                            return packed;
                          }()))},
                         {CBLD_WT::wt_bank_pitch, 1},
                         {CBLD_WT::wt_c, 1},
                         {CBLD_CFG::conv3d_en, 1},
                         {CBLD_CFG::conv3d_di, 3},
                         {CBLD_CFG::conv3d_df, 2},
                         {CBLD_CFG::conv3d_d_pad_b, 1}} +
                      Convolve(/*outputs=*/1, /*width=*/1, k8, k8),
                  MakeTensor(kInt8, {3, 1, 1, 1}, {1, 2, 3})),
              ElementsAre(21, 32, 3));
}

TEST_F(Zuna3Convolution, AnOutputOfADepthwiseConvolutionReadsOneChannel) {
  // The filter has two pixels, with a weight for each of the four outputs.
  const Fields depthwise =
      Filter({{1, 2, 3, 4}, {10, 20, 30, 25}}) + Convolve(/*outputs=*/4, /*width=*/2, k8, k8);

  // The input has two pixels with four channels, one for each output. The first output is
  // 1 * 1 + 10 * 1, and the second one 2 * 2 + 20 * 0.
  EXPECT_THAT(Run(depthwise + Fields{{CONV_CFG::dde_func, ConvolutionFunction::kDepthwise}},
                  MakeTensor(kInt8, {1, 1, 2, 4}, {1, 2, 3, 4, 1, 0, 1, 0})),
              ElementsAre(11, 4, 39, 16));

  // With kDepthMultiplied, several outputs read the same channel: two, if dde_dw1ton_size is 0. The
  // first two outputs are 1 * 1 + 10 * 3 and 2 * 1 + 20 * 3, and the third one is 3 * 2 + 30 * 4.
  EXPECT_THAT(Run(depthwise + Fields{{CONV_CFG::dde_func, ConvolutionFunction::kDepthMultiplied}},
                  MakeTensor(kInt8, {1, 1, 2, 2}, {1, 2, 3, 4})),
              ElementsAre(31, 62, 126, 108));
}

TEST_F(Zuna3Convolution, ATransposedConvolutionInterleavesTheResultsOfItsSlices) {
  // With strides of 2, the filter has four slices, one for each pixel of 2 x 2 in the result. Each
  // slice has one weight here, and a row of 16 addends, of which only the first one is used, since
  // there is one output. The weights are 1, 2, 3 and 4, and the addends 0, 100, 0 and 50. The
  // distance between the rows is conv_const_sram_shift, in units of 16 addends.
  std::vector<int8_t> packed(4 * 256);
  for (int slice = 0; slice < 4; ++slice) packed[slice * 16] = slice + 1;
  std::vector<int32_t> addends(64);
  addends[16] = 100, addends[48] = 50;
  LoadTables({{CFLD_CFG::conv_add_upd, 1}, {CFLD_CONV::add_const_addr, InUnits(Put(addends))}});
  const Fields transposed = Fields{{CBLD_CFG::wt_src, 1},
                                   {CBLD_WT::wt_baddr, InUnits(Put(packed))},
                                   {CBLD_WT::wt_bank_pitch, 4},
                                   {CBLD_WT::wt_c, 1}} +
                            Convolve(/*outputs=*/1, /*width=*/1, kAsymmetric, k8) +
                            Fields{{CONV_CFG::dde_deconv_en, 1},
                                   {CONV_CFG::dde_stride_h, 2},
                                   {CONV_CFG::dde_stride_w, 2},
                                   {CONV_CFG::conv_bias_en, 1},
                                   {CONV_CFG::conv_const_sram_shift, 1}};
  // The pixels 1 and 5 become two rows of four pixels. The first row is 1 * 1, 2 * 1 + 100, 1 * 5
  // and 2 * 5 + 100. The second row is computed from the other two slices.
  EXPECT_THAT(Run(transposed, MakeTensor(kInt8, {1, 1, 2, 1}, {1, 5})),
              ElementsAre(1, 102, 5, 110, 3, 54, 15, 70));
}

TEST_F(Zuna3Convolution, ReportsTheFieldThatIsWrong) {
  // A valid convolution of a single 8-bit number. Each case changes some of its fields, so that
  // they contradict the input or each other, or ask for something that doesn't exist.
  const Tensor input = MakeTensor(kInt8, {1, 1, 1, 1}, {1});
  const Fields convolve = Filter({{1}}) + Convolve(/*outputs=*/1, /*width=*/1, k8, k8);
  const struct {
    Fields fields;
    const char* text;
  } kCases[] = {
      {{{CONV_CFG::dde_it_mode, kHalves}}, "CONV_CFG dde_it_mode is 0x3: the input has another"},
      // Only convolutions in half precision have no factor.
      {{{CONV_CFG::rqu_use_scale, 0}}, "CONV_CFG rqu_use_scale is 0x0"},
      {{{CONV_CFG::dde_stride_w, 0}}, "CONV_CFG dde_stride_w is 0x0"},
      // The window has two columns, and the input only one.
      {Filter({{1}, {1}}) + Fields{{CONV_CFG::dde_wt_w, 2}}, "no window fits"},
      {{{CBLD_WT::wt_c, 2}}, "CBLD_WT wt_c is 0x2: there are 1 channels"},
      // No filter comes from source 0.
      {{{CBLD_CFG::wt_src, 0}}, "CBLD_CFG wt_src is 0x0"},
      // No biases were loaded.
      {{{CONV_CFG::conv_bias_en, 1}}, "CFLD_CONV add_const_addr is 0x0: there is no such table"},
      // There is no memory at this address.
      {{{CBLD_WT::wt_baddr, 1}}, "CBLD_WT wt_baddr is 0x1: no 16 bytes at offset 0"},
  };
  for (const auto& [fields, text] : kCases) {
    EXPECT_THAT([&] { Run(convolve + fields, input); },
                testing::ThrowsMessage<CommandError>(testing::HasSubstr(text)));
  }
}

}  // namespace
}  // namespace quiren::host::zuna3
