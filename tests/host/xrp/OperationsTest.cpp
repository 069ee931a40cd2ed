// Runs operations of the simulated VPU, a DSP for images, on small tensors with results that are
// computed by hand. Comments give the numbers that the stored elements stand for.

#include "examples/plugin/subtract_product.h"
#include "tests/host/xrp/Cases.h"

namespace quiren::host::xrp {
namespace {

TEST(Activations, ComputeIn8Bits) {
  const Factor eighth(0.125 * (1 << 27));
  const vpu::LogisticParams logistic{.input = {5, 1, 1},
                                     .tile = kTile,
                                     .batch = 1,
                                     .zeroPtInput = 128,
                                     .input_multiplier = eighth.multiplier,
                                     .input_left_shift = eighth.GetLeftShift()};
  const vpu::TanhParams tanh{.input = {5, 1, 1},
                             .tile = kTile,
                             .batch = 1,
                             .zeroPtInput = 128,
                             .zeroPtOutput = 128,
                             .input_multiplier = eighth.multiplier,
                             .input_left_shift = eighth.GetLeftShift()};
  // For the hard swish, the input has a scale of 1/16, and the output has one of 1/32.
  const Factor reluish(32768.0 / 384 / 16), output(32.0 / 16 / 128);
  vpu::HardSwishParams hardSwish{.input = {5, 1, 1},
                                 .output = {5, 1, 1},
                                 .outpTile = kTile,
                                 .batchOut = 1,
                                 .batchIn = 1,
                                 .max = 255,
                                 .zeroPtInput = 128,
                                 .zeroPtOutput = 20};
  hardSwish.outMultiplier = output.multiplier / 65536;
  hardSwish.outShift = output.GetLeftShift();
  hardSwish.reluishMultiplier = (reluish.multiplier + 32768) / 65536;
  hardSwish.reluishShift = reluish.GetLeftShift();
  const Factor beta(0.5 * (1 << 26));
  vpu::SoftmaxParams softmax{.input = {1, 3, 1},
                             .outTile = kTile,
                             .batch = 1,
                             .input_beta_multiplier = beta.multiplier,
                             .input_beta_left_shift = beta.GetLeftShift(),
                             .axis = 2,
                             .elemSize = 1};
  const Bytes x = {0, 120, 128, 136, 255};
  Expect({
      // 256 / (1 + e^-x) for x = -16, -1, 0, 1, 15.875
      {"logistic", RunOperation(OpType::LOGISTIC, logistic, {x}, {5}), {0, 69, 128, 187, 255}},
      // 128 + 128 tanh(x) for the same x
      {"tanh", RunOperation(OpType::TANH, tanh, {x}, {5}), {0, 31, 128, 225, 255}},
      // 0 below -3, x (x + 3) / 6 for x = -0.5, 0, 0.5, and x above 3
      {"hard swish", RunOperation(OpType::HARDSWISH, hardSwish, {x}, {5}), {20, 13, 20, 29, 255}},
      // 1, e^0.5 and e, divided by their sum 5.367 and multiplied by 256
      {"softmax", RunOperation(OpType::SOFTMAX, softmax, {{10, 11, 12}}, {3}), {48, 79, 130}},
  });
}

TEST(Activations, PReluMultipliesNegativeNumbersByASlope) {
  const Factor above(1.5), below(0.25);
  vpu::PReluParams params{.input = {2, 2, 1},
                          .tile = kTile,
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
  Expect({{"factor", RunOperation(OpType::PRELU, params, operands, {4}), {100, 106, 98, 102}}});
  params.posOutMultiplier = 0;
  params.posOutShift = 0;
  Expect({{"no factor", RunOperation(OpType::PRELU, params, operands, {4}), {100, 104, 98, 102}}});
  params.elementCount = 3;
  EXPECT_EQ(RunOperation(OpType::PRELU, params, {{1, 2, 3, 4}, {1, 2, 3}}, {4}).code,
            kInvalidArgument);
}

// For 0 and negative numbers, the root is 0, and the reciprocal is the largest possible number.
TEST(Activations, ComputeRootsAndTheirReciprocals) {
  const vpu::TensorArithmeticParams halves{.input = {3, 1, 1},
                                           .output = {3, 1, 1},
                                           .outpTile = kTile,
                                           .batchOut = 1,
                                           .batchIn = 1,
                                           .elemSize = 2};
  vpu::TensorArithmeticQuantParams bytes{.input = {4, 1, 1},
                                         .output = {4, 1, 1},
                                         .outpTile = kTile,
                                         .batchOut = 1,
                                         .batchIn = 1,
                                         .elemSize = 1,
                                         .zeroPtInput = 10,
                                         .zeroPtOutput = 100};
  const Bytes x = ToBytes<uint16_t>({0, 0xBC00, 0x4400});  // 0, -1, 4
  const auto run = [&](OpType type, int code, double factor, const Bytes& input) {
    const Factor out(factor);
    bytes.type = code;
    bytes.outMultiplier = out.multiplier;
    bytes.outShift = out.GetLeftShift();
    return RunOperation(type, bytes, {input}, {4});
  };
  Expect({
      {"half precision",
       RunChanged(
           OpType::SQRT, halves, [](auto& changed) { changed.type = 1; }, {x}, 6),
       ToBytes<uint16_t>({0, 0, 0x4000})},
      {"half precision, reciprocal", RunOperation(OpType::RSQRT, halves, {x}, {6}),
       ToBytes<uint16_t>({0x7BFF, 0x7BFF, 0x3800})},
      // -1, 0, 4, 16; the output has a scale of 1/2 for roots and of 1/8 for reciprocals
      {"UInt8", run(OpType::XFL_SQRT_QUANT, 3, 2, {9, 10, 14, 26}), {100, 100, 104, 108}},
      {"UInt8, reciprocal",
       run(OpType::XFL_RSQRT_QUANT, 2, 8, {9, 10, 14, 26}),
       {255, 255, 104, 102}},
      {"Int8", run(OpType::XFL_SQRT_QUANT, 5, 2, {138, 10, 14, 26}), {100, 100, 104, 108}},
      {"Int8, reciprocal",
       run(OpType::XFL_RSQRT_QUANT, 4, 8, {138, 10, 14, 26}),
       {127, 127, 104, 102}},
  });
  EXPECT_EQ(run(OpType::XFL_SQRT_QUANT, 2, 2, {1, 2, 3, 4}).code, kInvalidArgument);
}

TEST(Elementwise, ComputesIn8BitsWithABroadcastOperand) {
  // a has 2 columns of 3 channels, b has one column. Their scales are 0.5 and 0.25 times that of
  // the result.
  vpu::ElementwiseParams params{.inputA = {3, 2, 1},
                                .inputB = {3, 1, 1},
                                .output = {3, 2, 1},
                                .outpTile = kTile,
                                .batchA = 1,
                                .batchB = 1,
                                .batch = 1,
                                .elemSize = 1,
                                .maxVal = 255};
  const Factor half(0.5), quarter(0.25), out(std::ldexp(1, -20)), product(0.125), quotient(2);
  // These return functions that set the parameters for a type of operation: one for sums,
  // differences and extremes, the other one for products and quotients.
  const auto sum = [&](uint8_t type) {
    return [&, type](vpu::ElementwiseParams& changed) {
      const int sign = type <= 3 ? -1 : 1;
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
  const auto scaled = [&](uint8_t type, const Factor& factor, int shift) {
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
  // In the scale of the result, a is 0, 1, 2, 50, 51, -1, and b is 0, 1, 5.
  const Bytes a = {10, 12, 14, 110, 112, 8}, b = {20, 24, 40};
  const auto run = [&](auto change) {
    return RunChanged(OpType::ELEWISE, params, change, {a, b}, 6);
  };
  Expect({
      {"sum", run(sum(1)), {100, 102, 107, 150, 152, 104}},
      {"difference", run(sum(3)), {100, 100, 97, 150, 150, 94}},
      {"maximum", run(sum(4)), {100, 101, 105, 150, 151, 105}},
      {"minimum", run(sum(5)), {100, 101, 102, 100, 101, 99}},
      // 0, 2, 4, 100, 102, -2 times 0, 4, 20, divided by 8; negative numbers become 0
      {"product", run(scaled(0, product, product.GetRightShift())), {100, 101, 110, 100, 151, 100}},
      // The same numbers divided, times 2. Divisions by 0 give the largest result.
      {"quotient",
       run(scaled(2, quotient, quotient.GetLeftShift())),
       {255, 101, 100, 255, 151, 100}},
  });
}

TEST(Elementwise, SquaresNumbers) {
  const Factor half(0.5);
  const vpu::ElementwiseParams bytes{.inputA = {3, 1, 1},
                                     .inputB = {3, 1, 1},
                                     .output = {3, 1, 1},
                                     .outpTile = kTile,
                                     .batchA = 1,
                                     .batchB = 1,
                                     .batch = 1,
                                     .type = 9,
                                     .elemSize = 1,
                                     .zeroPtInputA = -10,
                                     .zeroPtInputB = -10,
                                     .zeroPtOutput = 1,
                                     .multiplierOut = half.multiplier,
                                     .shiftOut = half.GetRightShift(),
                                     .maxVal = 8};
  vpu::ElementwiseParams halves = bytes;
  halves.type = 10;
  halves.elemSize = 2;
  halves.minFloatVal = -65504;
  halves.maxFloatVal = 65504;
  Expect({
      {"8 bits", RunOperation(OpType::ELEWISE, bytes, {{8, 10, 14}}, {3}), {3, 1, 8}},
      {"half precision",
       RunOperation(OpType::ELEWISE, halves, {ToBytes<uint16_t>({0xC000, 0, 0x3800})}, {6}),
       ToBytes<uint16_t>({0x4400, 0, 0x3400})},
  });
}

// The first operand chooses 2, then 3, then -3: the stored numbers without their zero points, times
// 0.5 for the second operand and 0.25 for the third one.
TEST(Elementwise, SelectsBetweenOperandsWithDifferentScales) {
  const Factor half(0.5), quarter(0.25), out(std::ldexp(1, -20));
  const vpu::SelectParams params{.input = {3, 1, 1},
                                 .tile = kTile,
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

TEST(Elementwise, ComputesInHalfPrecision) {
  vpu::ElementwiseParams params{.inputA = {2, 1, 1},
                                .inputB = {1, 1, 1},
                                .output = {2, 1, 1},
                                .outpTile = kTile,
                                .batchA = 1,
                                .batchB = 1,
                                .batch = 1,
                                .elemSize = 2,
                                .minFloatVal = 0,
                                .maxFloatVal = 6};
  // a is 1, -2, and b is 3.
  const Bytes a = ToBytes<uint16_t>({0x3C00, 0xC000}), b = ToBytes<uint16_t>({0x4200});
  const auto run = [&](uint8_t type) {
    return RunChanged(
        OpType::ELEWISE, params, [&](auto& changed) { changed.type = type; }, {a, b}, 4);
  };
  Expect({
      {"sum", run(6), ToBytes<uint16_t>({0x4400, 0x3C00})},  // 4, 1
      {"product", run(7), ToBytes<uint16_t>({0x4200, 0})},   // 3, 0
      {"quotient", run(8), ToBytes<uint16_t>({0x3555, 0})},  // 1/3, 0
  });
}

TEST(Elementwise, ComparesOperandsWithDifferentScales) {
  const Factor half(0.5), quarter(0.25);
  vpu::CompareParams params{.eleSize = 1,
                            .inp = {{1, 3, 1, 1}, {1, 1, 1, 1}},
                            .out = {1, 3, 1},
                            .batch = 1,
                            .tileIn = {kTile, kTile},
                            .tileOut = kTile,
                            .zeroPtInputA = 10,
                            .zeroPtInputB = 20,
                            .multiplierInpA = half.multiplier,
                            .multiplierInpB = quarter.multiplier,
                            .shiftInpA = half.GetRightShift(),
                            .shiftInpB = quarter.GetRightShift()};
  const auto run = [&](uint8_t type) {
    return RunChanged(
        OpType::ELTCOMPARE, params, [&](auto& changed) { changed.eltOpType = type; },
        {{11, 12, 13}, {24}}, 3);  // 0.5, 1, 1.5 compared with 1
  };
  Expect({{">", run(0), {0, 0, 1}},
          {">=", run(3), {0, 1, 1}},
          {"<", run(4), {1, 0, 0}},
          {"<=", run(7), {1, 1, 0}},
          {"=", run(8), {0, 1, 0}},
          {"!=", run(11), {1, 0, 1}}});
  params.dataType = 3;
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
  const Factor half(std::ldexp(0.5, -20));
  // The mean over the columns of a tensor with two rows, columns and channels.
  vpu::MeanParams mean{.input = {2, 2, 2, 1},
                       .output = {2, 1, 2, 1},
                       .inTile = {1, 1, 1, 1},
                       .outTile = {1, 1, 1, 1},
                       .zeroPtInput = 4,
                       .zeroPtOutput = 100,
                       .multiplierOut = half.multiplier,
                       .shiftOut = half.GetRightShift()};
  const vpu::L2NormParams l2{
      .input = {2, 2, 1}, .tile = kTile, .batch = 1, .zeroPtInput = 10, .axis = 2};
  const vpu::ArgParams arg{
      .input = {2, 3, 1, 1}, .output = {2, 1, 1, 1}, .tile = {1, 1, 1, 1}, .config = 1, .type = 1};
  const Bytes x = {4, 8, 8, 16, 24, 14, 4, 14};
  Expect({
      // 2 and 8 in the first row, 10 and 10 in the second one
      {"mean", RunOperation(OpType::MEAN, mean, {x}, {4}), {102, 108, 110, 110}},
      {"scaled mean",
       RunChanged(
           OpType::MEAN, mean, [](auto& changed) { changed.qFlag = 1; }, {x}, 4),
       {101, 104, 105, 105}},
      // 3 and 4 in the first channel, 0 and 0 in the second one
      {"L2 norm", RunOperation(OpType::L2NORM, l2, {{13, 10, 14, 10}}, {4}), {205, 128, 230, 128}},
      {"greatest", RunOperation(OpType::ARGMINMAX4D, arg, {{1, 9, 5, 9, 5, 2}}, {8}),
       ToBytes<int32_t>({1, 0})},
      {"smallest of Int8",
       RunChanged(
           OpType::ARGMINMAX4D, arg,
           [](auto& changed) {
             changed.type = 0;
             changed.inDataType = 4;
           },
           {{1, 9, 5, 200, 5, 2}}, 8),
       ToBytes<int32_t>({0, 1})},
  });
}

TEST(Reductions, FindExtremesOverOneOrTwoAxes) {
  const vpu::ReduceParams reduce{.input = {2, 2, 2, 1},
                                 .output = {2, 1, 2, 1},
                                 .tile = kTile4,
                                 .outTile = kTile4,
                                 .axis = {.w = 1}};
  const auto run = [&](uint8_t type, const Bytes& x) {
    return RunChanged(OpType::REDUCE, reduce, [&](auto& changed) { changed.type = type; }, {x}, 4);
  };
  const Bytes x = {1, 5, 3, 4, 8, 7, 6, 9};
  const auto overChannelsAndRows = [](auto& changed) {
    changed.type = 2;
    changed.axis = {.d = 1, .h = 1};
    changed.output = {1, 2, 1, 1};
  };
  Expect({
      {"minimum", run(1, x), {1, 4, 6, 7}},
      {"maximum", run(2, x), {3, 5, 8, 9}},
      {"any", run(3, {0, 0, 7, 0, 0, 0, 1, 1}), {1, 0, 1, 1}},
      {"two axes", RunChanged(OpType::REDUCE, reduce, overChannelsAndRows, {x}, 2), {8, 9}},
  });
  EXPECT_EQ(run(4, x).code, kInvalidArgument);
  const auto byRows = [](auto& changed) { changed.axis = {.h = 1}; };
  EXPECT_EQ(RunChanged(OpType::REDUCE, reduce, byRows, {x}, 4).code, kInvalidArgument);
}

// The operation returns the largest numbers of each row, and their indices.
TEST(Reductions, TopKOrdersEqualNumbersByTheirIndex) {
  vpu::TopKParams params{.input = {4, 2, 1}, .tile = kTile, .batch = 1, .numLargestVal = 3};
  const Bytes x = {5, 9, 9, 1, 3, 3, 2, 3};
  const Outputs outputs = RunOperation(OpType::TOPKV2, params, {x}, {6, 24});
  EXPECT_EQ(outputs.buffers[0], Bytes({9, 9, 5, 3, 3, 3}));
  EXPECT_THAT(outputs.Get<int32_t>(1), testing::ElementsAre(1, 2, 0, 0, 1, 3));
  params.numLargestVal = 5;
  EXPECT_EQ(RunOperation(OpType::TOPKV2, params, {x}, {10, 40}).code, kInvalidArgument);
}

TEST(Norms, ComputeInHalfPrecision) {
  const Bytes x = ToBytes<uint16_t>({0x3C00, 0x4200, 0x4200, 0x4200});  // pixels 1, 3 and 3, 3
  const Bytes gammas = ToBytes<uint16_t>({0x4000, 0x3C00}), betas = ToBytes<uint16_t>({0, 0x3C00});
  const vpu::InstanceNormParams instance{
      .input = {2, 2, 1}, .tile = kTile, .batch = 1, .elemSize = 2, .perChannel = 1, .epsilon = 3};
  const vpu::LayerNormParams layer{.input = {2, 2, 1},
                                   .tile = kTile,
                                   .batch = 1,
                                   .elemSize = 2,
                                   .beginNormAxis = -1,
                                   .beginParamsAxis = -1};
  Expect({
      // The first channel is -1 and 1 without its mean, times a gamma of 2, divided by
      // sqrt(variance 1 + epsilon 3). The second channel has equal numbers, so the result is its
      // beta.
      {"instance", RunOperation(OpType::INSTANCENORM, instance, {x, gammas, betas}, {8}),
       ToBytes<uint16_t>({0xBC00, 0x3C00, 0x3C00, 0x3C00})},
      // The first pixel is -1 and 1 without its mean: -1 * 2 + 0 and 1 * 1 + 1. The second one has
      // equal numbers, so the results are the betas.
      {"layer", RunOperation(OpType::LAYERNORM, layer, {x, gammas, betas}, {8}),
       ToBytes<uint16_t>({0xC000, 0x4000, 0, 0x3C00})},
  });
}

TEST(Conversions, ConvertBetweenAllTypes) {
  const Factor half(std::ldexp(0.5, -20));
  const vpu::RequantParams requant{.input = {4, 1, 1},
                                   .tile = kTile,
                                   .batch = 1,
                                   .requantMax = 110,
                                   .zeroPtInput = 10,
                                   .zeroPtOutput = 100,
                                   .outMultiplier = half.multiplier,
                                   .outShift = half.GetRightShift()};
  const vpu::QuantizeParams quantize{.input = {3, 1, 1, 1}, .QuantData = {0.25f, 10}};
  const vpu::DequantizeParams dequantize{.input = {3, 1, 1, 1}, .DeQuantData = {0.25f, 10}};
  const vpu::TypeConvertParams convert{.input = {3, 1, 1}, .outDataType = 4, .batch = 1};
  vpu::CastParams cast{.input = {3, 1, 1}, .inDataType = 3, .batch = 1};
  Expect({
      // 0, 0.5, 1.5 and 20, rounded and limited to 10
      {"requantize",
       RunOperation(OpType::REQUANT, requant, {{10, 11, 13, 50}}, {4}),
       {100, 100, 102, 110}},
      {"quantize",
       RunOperation(OpType::QUANTIZE, quantize, {ToBytes<uint16_t>({0x3C00, 0xC400, 0})}, {3}),
       {14, 0, 10}},
      {"dequantize", RunOperation(OpType::DEQUANTIZE, dequantize, {{14, 2, 10}}, {6}),
       ToBytes<uint16_t>({0x3C00, 0xC000, 0})},
      {"convert", RunOperation(OpType::TYPECONVERT, convert, {{0, 127, 128}}, {3}), {128, 255, 0}},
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
  SubtractProductParams params = {
      SUBTRACT_PRODUCT_FLOAT32, 3, 2, {0.5, 10}, {0.25, 0}, {2, 20}, {0.5, 100}};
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

  // x is 5, 50, -5, w is 1, 2, 4, and y is 2, -10, 20. The results are 3, 70, -85.
  const std::vector<Bytes> bytes = {{20, 110, 0}, {4, 8, 16}, {21, 15, 30}};
  params.type = SUBTRACT_PRODUCT_UINT8;
  Expect({{"UInt8", run(bytes), {106, 240, 0}}});
  params.type = SUBTRACT_PRODUCT_INT8;
  Expect({{"Int8", run(bytes), {106, 127, 186}}});
  params.tile = 0;
  EXPECT_EQ(run(bytes).code, kInvalidArgument);
  ++hash;
  EXPECT_EQ(run(bytes).code, kNoVariant);
}

}  // namespace
}  // namespace quiren::host::xrp
