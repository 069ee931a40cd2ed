// Element-wise operations and activations on the simulator of ZUNA 3.0, with results that are
// computed by hand.

#include <cmath>

#include "tests/host/zuna3/Commands.h"

namespace quiren::host::zuna3 {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

class Zuna3ElementWise : public StageTest {
 protected:
  // Apply the element-wise operation or the activation that the fields ask for. Return the elements
  // of the result.
  std::vector<float> Combine(const Fields& fields, const Tensor& a, const Tensor& b, Type result) {
    return zuna3::Combine(Commands(fields), tables, a, &b, result).values;
  }
  std::vector<float> Activate(const Fields& fields, const Tensor& x, Type result) {
    return zuna3::Activate(Commands(fields), tables, x, result).values;
  }
};

// The multiplier that stands for a factor of 1 if the result has 8 bits. A factor is
// multiplier / 2^(11 + shift).
constexpr int64_t kOne = 1 << 11;

TEST_F(Zuna3ElementWise, ComputesEachOperationOfTwoTensors) {
  // The zero points of a, b and the result are 1, 2 and 10. So a is 4, -2, and b is -3, 8. The
  // factors are 2 for a, and 0.5 for b: the shift for b is the sum of both shifts. For instance,
  // kNone gives 2 * 4 + 10 and 2 * -2 + 10.
  const Fields fields = {
      {EWE_CFG::ewe_requant_en, 1},       {EWE_REQUANT::act1_mul_const, kOne << 3},
      {EWE_REQUANT::act1_shift_const, 2}, {EWE_REQUANT::act2_mul_const, kOne << 3},
      {EWE_REQUANT::act2_shift_const, 2}, {EWE_REQUANT::act1_add_const, 1},
      {EWE_REQUANT::act2_add_const, 2},   {EWE_REQUANT::add_out_const, 10},
  };
  const Tensor a = MakeTensor(kInt8, {1, 1, 1, 2}, {5, -1});
  const Tensor b = MakeTensor(kInt8, {1, 1, 1, 2}, {-1, 10});
  const struct {
    ElementWiseFunction function;
    Fields more;
    std::vector<float> results;
  } kCases[] = {
      {ElementWiseFunction::kNone, {}, {18, 6}},
      {ElementWiseFunction::kAbs, {}, {18, 14}},
      {ElementWiseFunction::kAdd, {}, {17, 10}},  // 16.5, rounded away from the zero point 10
      {ElementWiseFunction::kSubtract, {}, {20, 2}},
      {ElementWiseFunction::kSubtractFrom, {}, {0, 18}},
      // Products are multiplied by multiplier / 2^31, which is 0.5 here.
      {ElementWiseFunction::kMultiply,
       {{EWE_REQUANT::act1_mul_const, 1 << 30}, {EWE_REQUANT::act1_shift_const, 0}},
       {4, 2}},
      {ElementWiseFunction::kLarger, {}, {18, 28}},  // b has the zero point of a here: it is -2, 9
      {ElementWiseFunction::kSmaller, {}, {6, 6}},
      {ElementWiseFunction::kNegate, {}, {2, 14}},
      {ElementWiseFunction::kSquare,
       {{EWE_REQUANT::act1_mul_const, 1 << 30}, {EWE_REQUANT::act1_shift_const, 0}},
       {18, 12}},
      // a and b are exchanged, but the zero points are not: a is -2, 9, and b is 3, -3.
      {ElementWiseFunction::kSubtract, {{EWE_CFG::large_scale_for_2nd_tensor, 1}}, {4, 30}},
  };
  for (const auto& [function, more, results] : kCases) {
    EXPECT_THAT(Combine(fields + Fields{{EWE_CFG::ewe_func, function}} + more, a, b, kInt8),
                ElementsAreArray(results))
        << static_cast<int>(function);
  }
}

TEST_F(Zuna3ElementWise, TheSecondTensorCanBeBroadcastOrATable) {
  const Tensor a = MakeTensor(kHalf, {1, 1, 2, 2}, {1, 2, 3, 4});  // two pixels, two channels
  const Fields add = {{EWE_CFG::ewe_func, ElementWiseFunction::kAdd}};
  const auto with = [](Broadcast broadcast) {
    return Fields{{EWE_CFG::broadcast_mode, broadcast}};
  };

  // A single pixel is added to all pixels, and a single channel to all channels.
  EXPECT_THAT(
      Combine(add + with(Broadcast::kPixel), a, MakeTensor(kHalf, {1, 1, 1, 2}, {10, 20}), kHalf),
      ElementsAre(11, 22, 13, 24));
  EXPECT_THAT(
      Combine(add + with(Broadcast::kChannel), a, MakeTensor(kHalf, {1, 1, 2, 1}, {10, 20}), kHalf),
      ElementsAre(11, 12, 23, 24));

  // Load a table with a number for each channel, 1 and -2 in half precision, to place 5 on the
  // chip.
  LoadTables({{CFLD_CFG::bn_mul_upd, 1},
              {CFLD_BN::sram_startptr_0, 5},
              {CFLD_BN::mul_addr, InUnits(Put<uint16_t>({0x3C00, 0xC000}))}});
  const Fields table =
      add + with(Broadcast::kTable) + Fields{{EWE_CFG::bn_const_sram_startptr_0, 5}};
  EXPECT_THAT(Combine(table, a, a, kHalf), ElementsAre(2, 0, 4, 2));
  // With bn_1ch_en, the first number of the table is used for all channels.
  EXPECT_THAT(Combine(table + Fields{{EWE_CFG::bn_1ch_en, 1}}, a, a, kHalf),
              ElementsAre(2, 3, 4, 5));
  // Without bn_const_sram_startptr_0, the operation looks for the table at place 0.
  EXPECT_THAT([&] { Combine(add + with(Broadcast::kTable), a, a, kHalf); },
              testing::ThrowsMessage<CommandError>(
                  testing::HasSubstr("bn_const_sram_startptr_0 is 0x0: the table was loaded to")));
}

TEST_F(Zuna3ElementWise, ActivatesIntegers) {
  LoadTables({{CFLD_CFG::prelu_mul_upd, 1},
              {CFLD_CFG::prelu_shift_upd, 1},
              {CFLD_PRELU::mul_addr, InUnits(Put<int32_t>({kOne, kOne, kOne}))},
              {CFLD_PRELU::shift_addr, InUnits(Put<int8_t>({-1, 0, 0}))}});
  // The input has the zero point 5, the result 1. The factor is 2, which PReLU applies to numbers
  // above the zero point only. Below it, PReLU has the factor 1, or a factor for each channel from
  // the tables above: 2, 1 and 1. Clamps limit the input to -10 and 30.
  const Fields fields = {{EWE_CFG::func_order, 1},
                         {EWE_REQUANT::act1_add_const, 5},
                         {EWE_REQUANT::add_out_const, 3},
                         {EWE_REQUANT::act2_add_const, 9},
                         {EWE_ACT_PRELU::acti_prelu_zp, 1},
                         {EWE_ACT_PRELU::pos_mul_const, kOne * 4},
                         {EWE_ACT_PRELU::pos_shift_const, 1},
                         {EWE_ACT_RELU::acti_relu_min, -10},
                         {EWE_ACT_RELU::acti_relu_max, 30},
                         {EWE_ACT_PRELU::neg_mul_const, kOne}};
  const Tensor x = MakeTensor(kInt8, {1, 1, 1, 3}, {-20, 5, 40});
  const Fields rescales = {{EWE_CFG::acti_func, ActivationFunction::kClampReLU1},
                           {EWE_CFG::acti_requant_en, 1}};
  const struct {
    const char* name;
    Fields more;
    std::vector<float> results;
  } kCases[] = {
      {"clamp without rescaling",
       {{EWE_CFG::acti_func, ActivationFunction::kClampReLU6}},
       {-10, 5, 30}},
      // (-10 - 5) * 2 + 1, (5 - 5) * 2 + 1 and (30 - 5) * 2 + 1
      {"clamp", rescales, {-29, 1, 51}},
      {"ReLU clamps, too",
       rescales + Fields{{EWE_CFG::acti_func, ActivationFunction::kReLU}},
       {-29, 1, 51}},
      {"PReLU", {{EWE_CFG::acti_func, ActivationFunction::kPReLU}}, {-24, 1, 71}},
      {"PReLU by channel",
       {{EWE_CFG::acti_func, ActivationFunction::kPReLU}, {EWE_CFG::prelu_const_channelwise_en, 1}},
       {-49, 1, 71}},
      // If an element-wise operation comes before or after the activation, other fields can hold
      // the zero points. Only the activation is computed here. Its input has the zero point 3 in
      // this case.
      {"clamp after an element-wise operation",
       rescales +
           Fields{{EWE_CFG::func_order, 0}, {EWE_CFG::ewe_func, ElementWiseFunction::kNegate}},
       {-25, 5, 55}},
      {"clamp before one, as its operand a",
       rescales + Fields{{EWE_CFG::ewe_func, ElementWiseFunction::kNegate}},
       {-29, 1, 51}},
      // The result has the zero point 9.
      {"clamp before one, as its operand b",
       rescales + Fields{{EWE_CFG::ewe_func, ElementWiseFunction::kAdd},
                         {EWE_CFG::large_scale_for_2nd_tensor, 1}},
       {-21, 9, 59}},
  };
  for (const auto& [name, more, results] : kCases) {
    EXPECT_THAT(Activate(fields + more, x, kInt8), ElementsAreArray(results)) << name;
  }
}

TEST_F(Zuna3ElementWise, LooksUpIntegersInATable) {
  // For 8-bit numbers, an entry is the result. For 16-bit numbers, it holds a value and, in its
  // upper half, the step to the next one. The 256 entries are used for all types, but the index of
  // a number depends on its type.
  std::vector<uint32_t> table(256);
  table[108] = 7, table[236] = 0xFF;
  table[131] = 20 << 16 | 1000, table[0] = 0xFFFEu << 16 | 0xFFFF;  // a step of -2 from -1
  LoadTables({{CFLD_CFG::lut_upd, 1}, {CFLD_ACT_LUT::lut_addr, InUnits(Put(table))}});
  const Fields sigmoid = {{EWE_CFG::acti_func, ActivationFunction::kSigmoid},
                          {EWE_CFG::func_order, 1}};

  // Symmetric 8-bit numbers: the index is the number + 128. 0xFF stands for -1.
  EXPECT_THAT(Activate(sigmoid, MakeTensor(kInt8, {1, 1, 1, 2}, {-20, 108}), kInt8),
              ElementsAre(7, -1));
  // Asymmetric 8-bit numbers: the index is the number, or the number + 256 if it is negative. The
  // result is unsigned, so 0xFF stands for 255.
  constexpr Type kAsymmetricInt8 = {zuna1::DataClass::kAsymmetric8, true};
  EXPECT_THAT(Activate(sigmoid, MakeTensor(kAsymmetricInt8, {1, 1, 1, 2}, {-20, 108}), kUInt8),
              ElementsAre(255, 7));
  // 16-bit numbers: the index is (number + 32768) / 256, and the remainder interpolates. The
  // results are 1000 + 20 * 64 / 256 and -1 - 2 * 128 / 256.
  EXPECT_THAT(Activate(sigmoid, MakeTensor(kInt16, {1, 1, 1, 2}, {3 * 256 + 64, -32640}), kInt16),
              ElementsAre(1005, -2));
}

TEST_F(Zuna3ElementWise, ComputesActivationsInHalfPrecision) {
  using enum ActivationFunction;
  // Returns function(x). Clamps limit x to -1 and 6. The last field is the factor for negative
  // numbers, which PReLU and ELU use.
  const auto run = [&](ActivationFunction function, float x) {
    const Fields fields = {{EWE_CFG::acti_func, function},
                           {EWE_CFG::func_order, 1},
                           {EWE_ACT_RELU::acti_relu_min, -0x4400},   // 0xBC00: -1
                           {EWE_ACT_RELU::acti_relu_max, 0x4600},    // 6
                           {EWE_ACT_PRELU::neg_mul_const, 0x4000}};  // 2
    return Activate(fields, MakeTensor(kHalf, {1, 1, 1, 1}, {x}), kHalf)[0];
  };
  const struct {
    ActivationFunction function;
    float x;
    double result;
  } kCases[] = {
      {kSigmoid, 1, 1 / (1 + std::exp(-1.0))},
      {kTanh, 0.5, std::tanh(0.5)},
      {kExp, -1, std::exp(-1.0)},
      {kExp, 20, 65504},  // the largest number in half precision
      {kClampReLU1, -3, -1},
      {kClampReLU6, 9, 6},
      {kReLU, -3, 0},
      {kReLU, 9, 9},
      {kPReLU, -3, -6},
      {kPReLU, 3, 3},
      {kElu, -1, 2 * std::expm1(-1.0)},
      {kElu, 3, 3},
      {kReciprocal, 4, 0.25},
      {kSquareRoot, 9, 3},
  };
  // Half precision has 11 significant bits, so rounding changes a number by at most 2^-11 of it.
  for (const auto& [function, x, result] : kCases) {
    EXPECT_NEAR(run(function, x), result, std::abs(result) * 0x1p-11)
        << static_cast<int>(function) << " of " << x;
  }
}

}  // namespace
}  // namespace quiren::host::zuna3
