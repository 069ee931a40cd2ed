// Runs operations of the simulated VPU, a DSP for images, on small tensors with results that are
// computed by hand. Comments give the numbers that the stored elements stand for.

#include "examples/plugin/subtract_product.h"
#include "tests/host/xrp/Cases.h"

namespace quiren::host::xrp {
namespace {

TEST(Activations, ComputeIn8Bits) {
  // For the logistic function and tanh, the input has a scale of 1/8. Their records hold this scale
  // multiplied by 2^27.
  const Factor eighth(0.125 * (1 << 27));
  const vpu::LogisticParams logistic{.input = {5, 1, 1},
                                     .batch = 1,
                                     .zeroPtInput = 128,
                                     .input_multiplier = eighth.multiplier,
                                     .input_left_shift = eighth.GetLeftShift()};
  const vpu::TanhParams tanh{.input = {5, 1, 1},
                             .batch = 1,
                             .zeroPtInput = 128,
                             .zeroPtOutput = 128,
                             .input_multiplier = eighth.multiplier,
                             .input_left_shift = eighth.GetLeftShift()};

  // For the hard swish, the input has a scale of 1/16, and the output has one of 1/32. The record
  // holds the input's scale multiplied by 32768 / 384, and the quotient of both scales divided by
  // 128. Its multipliers have only 16 bits, so they are the upper halves of those in `Factor`.
  const Factor reluish(32768.0 / 384 / 16), output(32.0 / 16 / 128);
  vpu::HardSwishParams hardSwish{.input = {5, 1, 1},
                                 .output = {5, 1, 1},
                                 .batchOut = 1,
                                 .batchIn = 1,
                                 .max = 255,
                                 .zeroPtInput = 128,
                                 .zeroPtOutput = 20};
  hardSwish.outMultiplier = output.multiplier / 65536;
  hardSwish.outShift = output.GetLeftShift();
  hardSwish.reluishMultiplier = (reluish.multiplier + 32768) / 65536;
  hardSwish.reluishShift = reluish.GetLeftShift();

  // For the softmax, the input has a scale of 0.5, which the record holds multiplied by 2^26.
  const Factor beta(0.5 * (1 << 26));
  vpu::SoftmaxParams softmax{.input = {1, 3, 1},
                             .batch = 1,
                             .input_beta_multiplier = beta.multiplier,
                             .input_beta_left_shift = beta.GetLeftShift(),
                             .axis = 2,  // the columns; the channels would be 1
                             .elemSize = 1};

  const Bytes x = {0, 120, 128, 136, 255};
  Expect({
      // 256 / (1 + e^-x) for x = -16, -1, 0, 1, 15.875
      {"logistic", RunOperation(OpType::LOGISTIC, logistic, {x}, {5}), {0, 69, 128, 187, 255}},
      // 128 + 128 tanh(x) for the same x
      {"tanh", RunOperation(OpType::TANH, tanh, {x}, {5}), {0, 31, 128, 225, 255}},
      // Here, x is -8, -0.5, 0, 0.5, 7.9. The result is 0 below -3, x above 3, and x (x + 3) / 6
      // between them. It is stored as 20 + 32 * result, and at most 255.
      {"hard swish", RunOperation(OpType::HARDSWISH, hardSwish, {x}, {5}), {20, 13, 20, 29, 255}},
      // 1, e^0.5 and e, divided by their sum 5.367 and multiplied by 256
      {"softmax", RunOperation(OpType::SOFTMAX, softmax, {{10, 11, 12}}, {3}), {48, 79, 130}},
  });
}

TEST(Activations, PReluMultipliesNegativeNumbersByASlope) {
  // These factors convert to the scale of the result: `above` numbers from 0 on, and `below` the
  // products of negative numbers and their slopes.
  const Factor above(1.5), below(0.25);
  vpu::PReluParams params{.input = {2, 2, 1},
                          .batch = 1,
                          .max = 255,
                          .zeroPtInput = 10,
                          .zeroPtOutput = 100,
                          .zeroPtAlpha = 5,
                          .posOutMultiplier = above.multiplier,
                          .negOutMultiplier = below.multiplier,
                          .posOutShift = static_cast<int8_t>(above.GetLeftShift()),
                          .negOutShift = static_cast<int8_t>(below.GetRightShift()),
                          .elementCount = 2};
  const std::vector<Bytes> operands = {{10, 14, 6, 6}, {7, 3}};  // 0, 4, -4, -4 and slopes of 2, -2
  // The zero point is 100. The results are 0, 4 * 1.5, -4 * 2 * 0.25 and -4 * -2 * 0.25.
  Expect({{"factor", RunOperation(OpType::PRELU, params, operands, {4}), {100, 106, 98, 102}}});

  // A record without the first factor leaves numbers from 0 on as they are.
  params.posOutMultiplier = 0;
  params.posOutShift = 0;
  Expect({{"no factor", RunOperation(OpType::PRELU, params, operands, {4}), {100, 104, 98, 102}}});

  // Four elements can't have three slopes in turn.
  params.elementCount = 3;
  EXPECT_EQ(RunOperation(OpType::PRELU, params, {{1, 2, 3, 4}, {1, 2, 3}}, {4}).code,
            kInvalidArgument);
}

// For 0 and negative numbers, the root is 0, and the reciprocal is the largest possible number.
TEST(Activations, ComputeRootsAndTheirReciprocals) {
  const vpu::TensorArithmeticParams halves{
      .input = {3, 1, 1}, .output = {3, 1, 1}, .batchOut = 1, .batchIn = 1, .elemSize = 2};
  vpu::TensorArithmeticQuantParams bytes{.input = {4, 1, 1},
                                         .output = {4, 1, 1},
                                         .batchOut = 1,
                                         .batchIn = 1,
                                         .elemSize = 1,
                                         .zeroPtInput = 10,
                                         .zeroPtOutput = 100};
  const Bytes x = ToBytes<uint16_t>({0, 0xBC00, 0x4400});  // 0, -1, 4
  // Runs an operation on 8-bit elements. `elementCode` is 2 for UInt8 and 4 for Int8 if the
  // operation computes reciprocals, and 3 and 5 if it computes roots. `factor` converts the result
  // to its scale.
  const auto run = [&](OpType type, int elementCode, double factor, const Bytes& input) {
    const Factor out(factor);
    bytes.type = elementCode;
    bytes.outMultiplier = out.multiplier;
    bytes.outShift = out.GetLeftShift();
    return RunOperation(type, bytes, {input}, {4});
  };
  Expect({
      {"half precision",
       RunChanged(
           OpType::SQRT, halves, [](auto& changed) { changed.type = 1; }, {x}, 6),
       ToBytes<uint16_t>({0, 0, 0x4000})},  // 0, 0, 2
      {"half precision, reciprocal", RunOperation(OpType::RSQRT, halves, {x}, {6}),
       ToBytes<uint16_t>({0x7BFF, 0x7BFF, 0x3800})},  // 65504, 65504, 0.5
      // The input is -1, 0, 4, 16. The output has the zero point 100, and a scale of 1/2 for roots
      // and of 1/8 for reciprocals.
      {"UInt8", run(OpType::XFL_SQRT_QUANT, 3, 2, {9, 10, 14, 26}), {100, 100, 104, 108}},
      {"UInt8, reciprocal",
       run(OpType::XFL_RSQRT_QUANT, 2, 8, {9, 10, 14, 26}),
       {255, 255, 104, 102}},
      // The same, but the first byte is -118, another negative number.
      {"Int8", run(OpType::XFL_SQRT_QUANT, 5, 2, {138, 10, 14, 26}), {100, 100, 104, 108}},
      {"Int8, reciprocal",
       run(OpType::XFL_RSQRT_QUANT, 4, 8, {138, 10, 14, 26}),
       {127, 127, 104, 102}},
  });

  // The record of a root mustn't have the code of a reciprocal.
  EXPECT_EQ(run(OpType::XFL_SQRT_QUANT, 2, 2, {1, 2, 3, 4}).code, kInvalidArgument);
}

// The field `type` in the records of elementwise operations. Names with Float16 are for half
// precision, and all others for 8-bit elements.
enum ElementwiseType : uint8_t {
  kMultiply = 0,
  kAdd = 1,
  kDivide = 2,
  kSubtract = 3,
  kMaximum = 4,
  kMinimum = 5,
  kAddFloat16 = 6,
  kMultiplyFloat16 = 7,
  kDivideFloat16 = 8,
  kSquare = 9,
  kSquareFloat16 = 10,
};

TEST(Elementwise, ComputesIn8BitsWithABroadcastOperand) {
  // a has 2 columns of 3 channels, b has one column. Their scales are 0.5 and 0.25 times that of
  // the result.
  vpu::ElementwiseParams params{.inputA = {3, 2, 1},
                                .inputB = {3, 1, 1},
                                .output = {3, 2, 1},
                                .batchA = 1,
                                .batchB = 1,
                                .batch = 1,
                                .elemSize = 1,
                                .maxVal = 255};
  const Factor half(0.5), quarter(0.25), product(0.125), quotient(2);
  // For sums, differences and extremes, the DSP shifts the operands 20 bits to the left
  // (`leftShift`). This factor shifts the result back.
  const Factor out(std::ldexp(1, -20));

  // `sum` and `scaled` return functions that set the parameters for a type of operation: `sum` for
  // sums, differences and extremes, and `scaled` for products and quotients.
  const auto sum = [&](ElementwiseType type) {
    return [&, type](vpu::ElementwiseParams& changed) {
      // Records for extremes hold the zero points of the operands, and all others hold them
      // negated.
      const int sign = type <= kSubtract ? -1 : 1;
      changed.type = type;
      changed.zeroPtInputA = 10 * sign;
      changed.zeroPtInputB = 20 * sign;
      changed.zeroPtOutput = 100;
      changed.multiplierInpA = half.multiplier;
      changed.shiftInpA = half.GetRightShift();
      changed.multiplierInpB = quarter.multiplier;
      changed.shiftInpB = quarter.GetRightShift();
      changed.multiplierOut = out.multiplier;
      changed.shiftOut = out.GetRightShift();
      changed.leftShift = 20;
    };
  };
  const auto scaled = [&](ElementwiseType type, const Factor& factor, int shift) {
    return [&, type, shift](vpu::ElementwiseParams& changed) {
      changed.type = type;
      changed.zeroPtInputA = -10;
      changed.zeroPtInputB = -20;
      changed.zeroPtOutput = 100;
      changed.multiplierOut = factor.multiplier;
      changed.shiftOut = shift;
      changed.minVal = 100;
    };
  };

  // In the scale of the result, a is 0, 1, 2, 50, 51, -1, and b is 0, 1, 5. The result has the zero
  // point 100.
  const Bytes a = {10, 12, 14, 110, 112, 8}, b = {20, 24, 40};
  const auto run = [&](auto change) {
    return RunChanged(OpType::ELEWISE, params, change, {a, b}, 6);
  };
  Expect({
      {"sum", run(sum(kAdd)), {100, 102, 107, 150, 152, 104}},
      {"difference", run(sum(kSubtract)), {100, 100, 97, 150, 150, 94}},
      {"maximum", run(sum(kMaximum)), {100, 101, 105, 150, 151, 105}},
      {"minimum", run(sum(kMinimum)), {100, 101, 102, 100, 101, 99}},
      // 0, 2, 4, 100, 102, -2 times 0, 4, 20, divided by 8; negative numbers become 0
      {"product",
       run(scaled(kMultiply, product, product.GetRightShift())),
       {100, 101, 110, 100, 151, 100}},
      // The same numbers divided, times 2. Divisions by 0 give the largest result.
      {"quotient",
       run(scaled(kDivide, quotient, quotient.GetLeftShift())),
       {255, 101, 100, 255, 151, 100}},
  });
}

// The 8-bit input has the zero point 10, which records of squares hold negated.
TEST(Elementwise, SquaresNumbers) {
  const Factor half(0.5);
  const vpu::ElementwiseParams bytes{.inputA = {3, 1, 1},
                                     .inputB = {3, 1, 1},
                                     .output = {3, 1, 1},
                                     .batchA = 1,
                                     .batchB = 1,
                                     .batch = 1,
                                     .type = kSquare,
                                     .elemSize = 1,
                                     .zeroPtInputA = -10,
                                     .zeroPtInputB = -10,
                                     .zeroPtOutput = 1,
                                     .multiplierOut = half.multiplier,
                                     .shiftOut = half.GetRightShift(),
                                     .maxVal = 8};
  vpu::ElementwiseParams halves = bytes;
  halves.type = kSquareFloat16;
  halves.elemSize = 2;
  halves.minFloatVal = -65504;
  halves.maxFloatVal = 65504;
  Expect({
      // The squares of -2, 0 and 4, times 0.5, plus the zero point 1, and limited to 8.
      {"8 bits", RunOperation(OpType::ELEWISE, bytes, {{8, 10, 14}}, {3}), {3, 1, 8}},
      // The squares of -2, 0 and 0.5 are 4, 0 and 0.25.
      {"half precision",
       RunOperation(OpType::ELEWISE, halves, {ToBytes<uint16_t>({0xC000, 0, 0x3800})}, {6}),
       ToBytes<uint16_t>({0x4400, 0, 0x3400})},
  });
}

// The first operand chooses 2, then 3, then -3: the stored numbers without their zero points, times
// 0.5 for the second operand and 0.25 for the third one.
TEST(Elementwise, SelectsBetweenOperandsWithDifferentScales) {
  const Factor half(0.5), quarter(0.25);
  // The DSP shifts the operands 20 bits to the left (`leftShift`). This factor shifts the result
  // back.
  const Factor out(std::ldexp(1, -20));
  const vpu::SelectParams params{.input = {3, 1, 1},
                                 .batch = 1,
                                 .zeroPtInpA = 10,
                                 .zeroPtInpB = 20,
                                 .zeroPtOut = 100,
                                 .multiplierInpA = half.multiplier,
                                 .multiplierInpB = quarter.multiplier,
                                 .multiplierOut = out.multiplier,
                                 .shiftInpA = half.GetRightShift(),
                                 .shiftInpB = quarter.GetRightShift(),
                                 .shiftOut = out.GetRightShift(),
                                 .leftShift = 20};
  const std::vector<Bytes> operands = {{1, 0, 2}, {14, 14, 4}, {32, 32, 32}};
  Expect({{"select", RunOperation(OpType::SELECT, params, operands, {3}), {102, 103, 97}}});
}

// The parameters limit all results to the range from 0 to 6.
TEST(Elementwise, ComputesInHalfPrecision) {
  vpu::ElementwiseParams params{.inputA = {2, 1, 1},
                                .inputB = {1, 1, 1},
                                .output = {2, 1, 1},
                                .batchA = 1,
                                .batchB = 1,
                                .batch = 1,
                                .elemSize = 2,
                                .minFloatVal = 0,
                                .maxFloatVal = 6};
  // a is 1, -2, and b is 3.
  const Bytes a = ToBytes<uint16_t>({0x3C00, 0xC000}), b = ToBytes<uint16_t>({0x4200});
  const auto run = [&](ElementwiseType type) {
    return RunChanged(
        OpType::ELEWISE, params, [&](auto& changed) { changed.type = type; }, {a, b}, 4);
  };
  Expect({
      {"sum", run(kAddFloat16), ToBytes<uint16_t>({0x4400, 0x3C00})},      // 4, 1
      {"product", run(kMultiplyFloat16), ToBytes<uint16_t>({0x4200, 0})},  // 3, -6 becomes 0
      {"quotient", run(kDivideFloat16), ToBytes<uint16_t>({0x3555, 0})},   // 1/3, -2/3 becomes 0
  });
}

TEST(Elementwise, ComparesOperandsWithDifferentScales) {
  const Factor half(0.5), quarter(0.25);
  vpu::CompareParams params{.eleSize = 1,
                            .inp = {{1, 3, 1, 1}, {1, 1, 1, 1}},
                            .out = {1, 3, 1},
                            .batch = 1,
                            .tileIn = {{1, 3, 1}, {1, 1, 1}},
                            .tileOut = {1, 3, 1},
                            .zeroPtInputA = 10,
                            .zeroPtInputB = 20,
                            .multiplierInpA = half.multiplier,
                            .multiplierInpB = quarter.multiplier,
                            .shiftInpA = half.GetRightShift(),
                            .shiftInpB = quarter.GetRightShift()};
  // Each comparison has two codes, such as 0 and 1 for ">". The cases use one of them.
  const auto run = [&](uint8_t code) {
    return RunChanged(
        OpType::ELTCOMPARE, params, [&](auto& changed) { changed.eltOpType = code; },
        {{11, 12, 13}, {24}}, 3);  // 0.5, 1, 1.5 compared with 1
  };
  Expect({{">", run(0), {0, 0, 1}},
          {">=", run(3), {0, 1, 1}},
          {"<", run(4), {1, 0, 0}},
          {"<=", run(7), {1, 1, 0}},
          {"=", run(8), {0, 1, 0}},
          {"!=", run(11), {1, 0, 1}}});

  // Int32 elements have no scale. As 32-bit floats, the first two numbers would be equal. The
  // parameters have the code 0, so the comparison is ">".
  params.dataType = vpu::kDataInt32;
  params.zeroPtInputA = params.zeroPtInputB = 0;
  params.multiplierInpA = params.multiplierInpB = 1;
  params.shiftInpA = params.shiftInpB = 0;
  const std::vector<Bytes> wide = {ToBytes<int32_t>({2147483647, 2147483646, -5}),
                                   ToBytes<int32_t>({2147483646})};
  Expect({{"Int32", RunOperation(OpType::ELTCOMPARE, params, wide, {3}), {1, 0, 0}}});

  // The DSP can't run with an empty tile, also not if only the second input has one.
  params.tileIn[1] = {};
  EXPECT_EQ(RunOperation(OpType::ELTCOMPARE, params, wide, {3}).code, kInvalidArgument);
}

TEST(Reductions, ComputeIn8Bits) {
  // The quotient of the scales, 0.5. The record holds it divided by 2^20, because the DSP shifts
  // numbers 20 bits to the left before it multiplies them.
  const Factor half(std::ldexp(0.5, -20));
  // The mean over the columns of a tensor with two rows, columns and channels.
  vpu::MeanParams mean{.input = {2, 2, 2, 1},
                       .output = {2, 1, 2, 1},
                       .zeroPtInput = 4,
                       .zeroPtOutput = 100,
                       .multiplierOut = half.multiplier,
                       .shiftOut = half.GetRightShift(),
                       .accSize = 1};
  const vpu::L2NormParams l2{.input = {2, 2, 1}, .batch = 1, .zeroPtInput = 10, .axis = 2};
  // Finds the column with the greatest number (type 1) or the smallest one (type 0) of each
  // channel.
  const vpu::ArgParams arg{.input = {2, 3, 1, 1}, .output = {2, 1, 1, 1}, .config = 1, .type = 1};
  const Bytes x = {4, 8, 8, 16, 24, 14, 4, 14};
  Expect({
      // 2 and 8 in the first row, 10 and 10 in the second one
      {"mean", RunOperation(OpType::MEAN, mean, {x}, {4}), {102, 108, 110, 110}},
      // The same means, times 0.5. `qFlag` tells the DSP to convert the scale.
      {"scaled mean",
       RunChanged(
           OpType::MEAN, mean, [](auto& changed) { changed.qFlag = 1; }, {x}, 4),
       {101, 104, 105, 105}},
      // 3 and 4 in the first channel, 0 and 0 in the second one. They are divided by their length,
      // which is 5 in the first channel. The result has a scale of 1/128 and the zero point 128.
      {"L2 norm", RunOperation(OpType::L2NORM, l2, {{13, 10, 14, 10}}, {4}), {205, 128, 230, 128}},
      // The channels have 1, 5, 5 and 9, 9, 2. Of equal numbers, the first one counts.
      {"greatest", RunOperation(OpType::ARGMINMAX4D, arg, {{1, 9, 5, 9, 5, 2}}, {8}),
       ToBytes<int32_t>({1, 0})},
      // The channels have 1, 5, 5 and 9, -56, 2.
      {"smallest of Int8",
       RunChanged(
           OpType::ARGMINMAX4D, arg,
           [](auto& changed) {
             changed.type = 0;
             changed.inDataType = vpu::kDataInt8;
           },
           {{1, 9, 5, 200, 5, 2}}, 8),
       ToBytes<int32_t>({0, 1})},
  });
}

TEST(Reductions, FindExtremesOverOneOrTwoAxes) {
  enum ReduceType : uint8_t { kMin = 1, kMax = 2, kAny = 3 };
  // Reduces the columns of a tensor with two rows, columns and channels.
  const vpu::ReduceParams reduce{.input = {2, 2, 2, 1},
                                 .output = {2, 1, 2, 1},
                                 .tileSize = 8,
                                 .outTileSize = 4,
                                 .axis = {.w = 1}};
  const auto run = [&](uint8_t type, const Bytes& x) {
    return RunChanged(OpType::REDUCE, reduce, [&](auto& changed) { changed.type = type; }, {x}, 4);
  };
  const Bytes x = {1, 5, 3, 4, 8, 7, 6, 9};
  const auto overChannelsAndRows = [](auto& changed) {
    changed.type = kMax;
    changed.axis = {.d = 1, .h = 1};
    changed.output = {1, 2, 1, 1};
    changed.outTileSize = 2;
  };
  Expect({
      {"minimum", run(kMin, x), {1, 4, 6, 7}},
      {"maximum", run(kMax, x), {3, 5, 8, 9}},
      {"any", run(kAny, {0, 0, 7, 0, 0, 0, 1, 1}), {1, 0, 1, 1}},
      {"two axes", RunChanged(OpType::REDUCE, reduce, overChannelsAndRows, {x}, 2), {8, 9}},
  });
  EXPECT_EQ(run(/*type=*/4, x).code, kInvalidArgument);  // there is no such type

  // The result has two rows and one column, but reducing the rows gives one row and two columns.
  const auto byRows = [](auto& changed) {
    changed.type = kMax;
    changed.axis = {.h = 1};
  };
  EXPECT_EQ(RunChanged(OpType::REDUCE, reduce, byRows, {x}, 4).code, kInvalidArgument);
}

// The operation returns the largest numbers of each row, and their indices.
TEST(Reductions, TopKOrdersEqualNumbersByTheirIndex) {
  vpu::TopKParams params{.input = {4, 2, 1}, .batch = 1, .MaxInTileSize = 8, .numLargestVal = 3};
  const Bytes x = {5, 9, 9, 1, 3, 3, 2, 3};
  // The outputs have three numbers for each of the two rows: 8-bit elements and 32-bit indices.
  const Outputs outputs = RunOperation(OpType::TOPKV2, params, {x}, {6, 24});
  EXPECT_EQ(outputs.buffers[0], Bytes({9, 9, 5, 3, 3, 3}));
  EXPECT_THAT(outputs.Get<int32_t>(1), testing::ElementsAre(1, 2, 0, 0, 1, 3));

  // Rows of four numbers don't have five largest ones.
  params.numLargestVal = 5;
  EXPECT_EQ(RunOperation(OpType::TOPKV2, params, {x}, {10, 40}).code, kInvalidArgument);
}

TEST(Norms, ComputeInHalfPrecision) {
  const Bytes x = ToBytes<uint16_t>({0x3C00, 0x4200, 0x4200, 0x4200});  // pixels 1, 3 and 3, 3
  // The factors 2, 1 and the summands 0, 1 of the two channels.
  const Bytes gammas = ToBytes<uint16_t>({0x4000, 0x3C00}), betas = ToBytes<uint16_t>({0, 0x3C00});
  const vpu::InstanceNormParams instance{
      .input = {2, 2, 1}, .batch = 1, .tileSize = 4, .elemSize = 2, .perChannel = 1, .epsilon = 3};
  const vpu::LayerNormParams layer{.input = {2, 2, 1},
                                   .batch = 1,
                                   .tileSize = 8,
                                   .elemSize = 2,
                                   .beginNormAxis = -1,
                                   .beginParamsAxis = -1};
  Expect({
      // The first channel is -1 and 1 without its mean, times a gamma of 2, divided by
      // sqrt(variance 1 + epsilon 3). The second channel has equal numbers, so the result is its
      // beta.
      {"instance", RunOperation(OpType::INSTANCENORM, instance, {x, gammas, betas}, {8}),
       ToBytes<uint16_t>({0xBC00, 0x3C00, 0x3C00, 0x3C00})},  // pixels -1, 1 and 1, 1
      // The first pixel is -1 and 1 without its mean: -1 * 2 + 0 and 1 * 1 + 1. The second one has
      // equal numbers, so the results are the betas.
      {"layer", RunOperation(OpType::LAYERNORM, layer, {x, gammas, betas}, {8}),
       ToBytes<uint16_t>({0xC000, 0x4000, 0, 0x3C00})},  // pixels -2, 2 and 0, 1
  });
}

TEST(Conversions, ConvertTypesAndScales) {
  // The input's scale divided by that of the result, 0.5. The record holds it divided by 2^20,
  // because the DSP shifts numbers 20 bits to the left before it multiplies them.
  const Factor half(std::ldexp(0.5, -20));
  const vpu::RequantParams requant{.input = {4, 1, 1},
                                   .batch = 1,
                                   .requantMax = 110,
                                   .zeroPtInput = 10,
                                   .zeroPtOutput = 100,
                                   .outMultiplier = half.multiplier,
                                   .outShift = half.GetRightShift()};
  // For the following conversions, the size of a tile is a number of bytes or elements.
  const vpu::QuantizeParams quantize{.input = {3, 1, 1, 1},
                                     .QuantData = {0.25f, 10},
                                     .TotInSize = 6,
                                     .TileSize = 6,
                                     .OutTileSize = 3,
                                     .inEleSize = 2,
                                     .outEleSize = 1};
  const vpu::DequantizeParams dequantize{.input = {3, 1, 1, 1},
                                         .DeQuantData = {0.25f, 10},
                                         .TotOutSize = 6,
                                         .TileSize = 6,
                                         .InTileSize = 3,
                                         .inEleSize = 1,
                                         .outEleSize = 2};
  const vpu::TypeConvertParams convert{.input = {3, 1, 1},
                                       .outDataType = vpu::kDataInt8,
                                       .batch = 1,
                                       .tileShape = 3,
                                       .tileNumber = 1};
  vpu::CastParams cast{.input = {3, 1, 1},
                       .inDataType = vpu::kDataInt32,
                       .batch = 1,
                       .MaxInTileSize = 12,
                       .MaxOutTileSize = 3,
                       .TotInSize = 12,
                       .TotOutSize = 3,
                       .inEleSize = 4,
                       .outEleSize = 1};
  Expect({
      // 0, 0.5, 1.5 and 20. Halves are rounded to even numbers, and the result has the zero point
      // 100 and is at most 110.
      {"requantize",
       RunOperation(OpType::REQUANT, requant, {{10, 11, 13, 50}}, {4}),
       {100, 100, 102, 110}},
      // 1, -4 and 0, stored with a scale of 0.25 and the zero point 10. -4 would be stored as -6,
      // which becomes 0.
      {"quantize",
       RunOperation(OpType::QUANTIZE, quantize, {ToBytes<uint16_t>({0x3C00, 0xC400, 0})}, {3}),
       {14, 0, 10}},
      // 1, -2 and 0, with the same scale and zero point
      {"dequantize", RunOperation(OpType::DEQUANTIZE, dequantize, {{14, 2, 10}}, {6}),
       ToBytes<uint16_t>({0x3C00, 0xC000, 0})},
      // From UInt8 to Int8: the zero point moves by 128, so the results are -128, -1 and 0.
      {"convert", RunOperation(OpType::TYPECONVERT, convert, {{0, 127, 128}}, {3}), {128, 255, 0}},
      // From Int32 to UInt8: numbers are limited to its range.
      {"cast",
       RunOperation(OpType::CAST, cast, {ToBytes<int32_t>({-1, 77, 1000})}, {3}),
       {0, 77, 255}},
  });
}

// A record names the operation of a plug-in by a hash of its name and vendor. The example computes
// x - w * y.
TEST(Custom, ThePlugInOperationOfTheExampleIsFoundByItsHash) {
  uint32_t hash = 5381;
  for (uint8_t c : std::string(SUBTRACT_PRODUCT_NAME SUBTRACT_PRODUCT_VENDOR)) hash = hash * 33 + c;
  SubtractProductParams params = {.type = SUBTRACT_PRODUCT_FLOAT32,
                                  .count = 3,
                                  .tile = 2,
                                  .x = {.scale = 0.5, .zeroPoint = 10},
                                  .w = {.scale = 0.25, .zeroPoint = 0},
                                  .y = {.scale = 2, .zeroPoint = 20},
                                  .result = {.scale = 0.5, .zeroPoint = 100}};
  const auto run = [&](const std::vector<Bytes>& inputs) {
    vpu::CommandRecord record;
    record.opType = OpType::CUSTOM_OP;
    vpu::CustomOperation operation{.hash = hash};
    std::memcpy(operation.params, &params, sizeof params);
    record.Set(operation);
    return RunRecord(record, inputs, {inputs[0].size()});
  };
  const std::vector<Bytes> floats = {ToBytes<float>({1, 2, 3}), ToBytes<float>({2, 0.5, -1}),
                                     ToBytes<float>({4, 5, 6})};
  Expect({{"floats", run(floats), ToBytes<float>({-7, -0.5, 9})}});

  // x is 5, 50, -5, w is 1, 2, 4, and y is 2, -10, 20. The results are 3, 70, -85, and are stored
  // as 106, 240, -70. UInt8 and Int8 limit them to their ranges.
  const std::vector<Bytes> bytes = {{20, 110, 0}, {4, 8, 16}, {21, 15, 30}};
  params.type = SUBTRACT_PRODUCT_UINT8;
  Expect({{"UInt8", run(bytes), {106, 240, 0}}});
  params.type = SUBTRACT_PRODUCT_INT8;
  Expect({{"Int8", run(bytes), {106, 127, 186}}});

  // The DSP refuses an empty tile, and a hash that belongs to no operation.
  params.tile = 0;
  EXPECT_EQ(run(bytes).code, kInvalidArgument);
  ++hash;
  EXPECT_EQ(run(bytes).code, kNoVariant);
}

}  // namespace
}  // namespace quiren::host::xrp
