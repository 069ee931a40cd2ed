// The stand-in for the driver library of the NEON device: its results, compared with numbers
// computed by hand, and how it answers wrong records and calls.

#include <gmock/gmock.h>
#include <sys/mman.h>
#include <unistd.h>

#include <bit>
#include <cmath>
#include <thread>

#include "host/platform/LogRecords.h"
#include "tests/api/Surroundings.h"
#include "tests/host/NeonModel.h"

namespace quiren::neon {
namespace {

using testing::DoubleNear;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pointwise;

using Code = NeonOperationCode;
using DataType = NeonDataType;

// Return operands of a type. Their elements are the stored numbers, or 0 if there are none. With a
// scale and a zero point, a stored number q stands for (q - zeroPoint) * scale.
Operand Float(std::vector<uint32_t> dims, std::vector<double> elements = {}) {
  return {DataType::TENSOR_FLOAT32, std::move(dims), std::move(elements)};
}
Operand UInt8(float scale, int32_t zeroPoint, std::vector<uint32_t> dims,
              std::vector<double> elements = {}) {
  return {DataType::TENSOR_QUANT8_ASYMM, std::move(dims), std::move(elements), scale, zeroPoint};
}
Operand Int32(std::vector<uint32_t> dims, std::vector<double> elements = {}) {
  return {DataType::TENSOR_INT32, std::move(dims), std::move(elements)};
}
Operand Boolean(std::vector<uint32_t> dims, std::vector<double> elements = {}) {
  return {DataType::TENSOR_BOOL8, std::move(dims), std::move(elements)};
}
// Returns a filter of 8-bit numbers with a scale for each output channel.
Operand PerChannel(std::vector<float> scales, std::vector<uint32_t> dims,
                   std::vector<double> elements) {
  return {DataType::TENSOR_QUANT8_SYMM_PER_CHANNEL,
          std::move(dims),
          std::move(elements),
          0,
          0,
          std::move(scales)};
}

const std::vector<double> kOneToNine = {1, 2, 3, 4, 5, 6, 7, 8, 9};

// An operation, and the elements that its output must have.
struct Case {
  Code code;
  // The attributes of the operation. Convolutions and pools begin with the padding at the top,
  // bottom, left and right, and the horizontal and vertical stride. Then a convolution has its
  // horizontal and vertical dilation, and a grouped one also the number of groups. A pool has the
  // width and height of its window.
  std::vector<uint32_t> words;
  Operand input;
  std::vector<Operand> constants;  // the other inputs, such as the filter and bias of a convolution
  Operand output;
  std::vector<double> expected;  // the stored numbers
};

const Case kCases[] = {
    // A row of padding at the top, and a vertical stride of 2. The first result is
    // 3 * 1 + 4 * 2 + 10 = 21, since the first row of the filter lies in the padding.
    {Code::CONV_2D,
     {1, 0, 0, 0, 1, 2, 1, 1},
     Float({1, 3, 3, 1}, kOneToNine),
     {Float({1, 2, 2, 1}, {1, 2, 3, 4}), Float({1}, {10})},
     Float({1, 2, 2, 1}),
     {21, 28, 77, 87}},
    // The first result is (12 - 10) * 0.5 * (130 - 128) + 3 * 0.5 = 3.5, stored as 3.5 / 0.5 + 5.
    {Code::CONV_2D,
     {0, 0, 0, 0, 1, 1, 1, 1},
     UInt8(0.5f, 10, {1, 1, 2, 1}, {12, 14}),
     {UInt8(1, 128, {1, 1, 1, 1}, {130}), Int32({1}, {3})},
     UInt8(0.5f, 5, {1, 1, 2, 1}),
     {12, 16}},
    // A filter with a scale for each output channel. The second result is
    // (1 * 3 + 2 * 4 + 1) * 0.5 = 6, stored as 6 / 0.5.
    {Code::CONV_2D,
     {0, 0, 0, 0, 1, 1, 1, 1},
     UInt8(1, 0, {1, 1, 1, 2}, {1, 2}),
     {PerChannel({1, 0.5f}, {2, 1, 1, 2}, {1, 2, 3, 4}), Int32({2}, {0, 1})},
     UInt8(0.5f, 0, {1, 1, 1, 2}),
     {10, 12}},
    // Each of the two input channels gives two output channels.
    {Code::DEPTHWISE_CONV_2D,
     {0, 0, 0, 0, 1, 1, 1, 1},
     Float({1, 1, 1, 2}, {1, 10}),
     {Float({1, 1, 1, 4}, {1, 2, 3, 4}), Float({4}, {0, 0, 0, 1})},
     Float({1, 1, 1, 4}),
     {1, 2, 30, 41}},
    // Two groups of two input channels: 1 + 2 = 3, and 3 + 4 * 2 = 11.
    {Code::GROUPED_CONV_2D,
     {0, 0, 0, 0, 1, 1, 1, 1, 2},
     Float({1, 1, 1, 4}, {1, 2, 3, 4}),
     {Float({2, 1, 1, 2}, {1, 1, 1, 2}), Float({2}, {0, 0})},
     Float({1, 1, 1, 2}),
     {3, 11}},
    // The sum of 1 2 3 and, two columns further right, 2 4 6. The padding removes the first column.
    {Code::TRANSPOSE_CONV_2D,
     {0, 0, 1, 0, 2, 1, 1, 1},
     Float({1, 1, 2, 1}, {1, 2}),
     {Float({1, 1, 3, 1}, {1, 2, 3}), Float({1}, {0})},
     Float({1, 1, 4, 1}),
     {2, 5, 4, 6}},
    // Each row of two numbers a and b gives the results a, b, and a + b + 10.
    {Code::FULLY_CONNECTED,
     {},
     Float({2, 1, 2}, {1, 2, 3, 4}),
     {Float({3, 2}, {1, 0, 0, 1, 1, 1}), Float({3}, {0, 0, 10})},
     Float({2, 3}),
     {1, 2, 13, 3, 4, 17}},
    // Windows of 2 x 2 pixels, with a row of padding at the top. The padding doesn't count: the
    // first result is the average of 1 and 2.
    {Code::AVERAGE_POOL_2D,
     {1, 0, 0, 0, 2, 2, 2, 2},
     Float({1, 3, 3, 1}, kOneToNine),
     {},
     Float({1, 2, 2, 1}),
     {1.5, 3, 6, 7.5}},
    // If both strides are 0, one window covers the whole image.
    {Code::AVERAGE_POOL_2D, {}, Float({1, 3, 3, 1}, kOneToNine), {}, Float({1, 1, 1, 1}), {5}},
    // Windows of two columns and all three rows, with a column of padding on the left.
    {Code::MAX_POOL_2D,
     {0, 0, 1, 0, 2, 1, 2, 3},
     Float({1, 3, 3, 1}, kOneToNine),
     {},
     Float({1, 1, 2, 1}),
     {7, 9}},
    // The square root of (1 * 1 + 7 * 7) / 2.
    {Code::L2_POOL_2D,
     {0, 0, 0, 0, 1, 1, 2, 1},
     Float({1, 1, 2, 1}, {1, 7}),
     {},
     Float({1, 1, 1, 1}),
     {5}},
    // 16777217 is 2^24 + 1, which a 32-bit float can't hold.
    {Code::ADD, {}, Int32({2}, {16777217, -5}), {Int32({1}, {2})}, Int32({2}), {16777219, -3}},
    // 4 * 0.5 equals (3 - 1) * 1.
    {Code::EQUAL, {}, UInt8(0.5f, 0, {2}, {4, 5}), {UInt8(1, 1, {1}, {3})}, Boolean({2}), {1, 0}},
    {Code::LESS, {}, Int32({2}, {1, 2}), {Int32({}, {2})}, Boolean({2}), {1, 0}},
    {Code::HARD_SWISH, {}, Float({4}, {-4, -1, 1, 4}), {}, Float({4}), {0, -1.0 / 3, 2.0 / 3, 4}},
    {Code::PRELU, {}, Float({2}, {-2, 3}), {Float({1}, {0.5})}, Float({2}), {-1, 3}},
    // With an alpha of 2, the result for -1 is 2 * (e^-1 - 1).
    {Code::ELU,
     {std::bit_cast<uint32_t>(2.0f)},
     Float({2}, {-1, 2}),
     {},
     Float({2}),
     {-1.2642411, 2}},
    // 1.0986123 is ln 3, and e^(ln 3) is three times e^0.
    {Code::SOFTMAX,
     {/*beta=*/std::bit_cast<uint32_t>(1.0f), /*axis=*/1},
     Float({1, 2}, {0, 1.0986123}),
     {},
     Float({1, 2}),
     {0.25, 0.75}},
    // 1.25 / 0.5 = 2.5 is rounded to the even number 2, and stored as 4, since the zero point is 2.
    // The last two numbers are beyond the range of 8 bits.
    {Code::QUANTIZE, {}, Float({4}, {1.25, 1.3, 300, -2}), {}, UInt8(0.5f, 2, {4}), {4, 5, 255, 0}},
    {Code::DEQUANTIZE,
     {},
     UInt8(0.5f, 2, {2}, {5, 0}),
     {},
     {DataType::TENSOR_FLOAT16, {2}},
     {1.5, -1}},
    // 10 is stored as 10 / 0.5 + 1. 200 would be stored as 401, which is clamped to 255.
    {Code::REQUANTIZE, {}, UInt8(1, 0, {2}, {10, 200}), {}, UInt8(0.5f, 1, {2}), {21, 255}},
    {Code::L2_NORMALIZATION,
     {},
     Float({2, 2}, {3, 4, 0, 0}),
     {Int32({1}, {1})},
     Float({2, 2}),
     {0.6, 0.8, 0, 0}},
    // The normalised numbers -1 and 1 are multiplied by 2, and 5 is added.
    {Code::NEON_INSTANCE_NORMALIZATION,
     {},
     Float({1, 1, 2, 1}, {1, 3}),
     {Float({1}, {2}), Float({1}, {5})},
     Float({1, 1, 2, 1}),
     {3, 7}},
    // -1 and 1 are the same axis.
    {Code::MEAN, {}, Float({2, 2}, {1, 2, 3, 5}), {Int32({2}, {-1, 1})}, Float({2}), {1.5, 4}},
    // If several elements are equally great or small, the result is the index of the first one.
    {Code::ARGMAX, {/*axis=*/1}, Float({2, 3}, {1, 3, 3, 5, 4, 5}), {}, Int32({2}), {1, 0}},
    {Code::ARGMIN, {/*axis=*/0}, Float({2, 3}, {1, 3, 3, 1, 2, 4}), {}, Int32({3}), {0, 1, 0}},
    {Code::TRANSPOSE,
     {},
     Float({2, 3}, {1, 2, 3, 4, 5, 6}),
     {Int32({2}, {1, 0})},
     Float({3, 2}),
     {1, 4, 2, 5, 3, 6}},
    // The second operand has another scale and zero point than the result. It stores 1 and 2 as 129
    // and 130, and the result stores them as 2 and 4.
    {Code::CONCATENATION,
     {/*axis=*/1},
     UInt8(0.5f, 0, {2, 1}, {2, 4}),
     {UInt8(1, 128, {2, 1}, {129, 130})},
     UInt8(0.5f, 0, {2, 2}),
     {2, 2, 4, 4}},
    // Adds a row at the end, and two columns at the beginning. The padding is 0, which is stored as
    // the zero point.
    {Code::PAD,
     {},
     UInt8(1, 7, {1, 2}, {8, 9}),
     {Int32({2, 2}, {0, 1, 2, 0})},
     UInt8(1, 7, {2, 4}),
     {7, 7, 8, 9, 7, 7, 7, 7}},
    // Adds an element with the value 9 on both sides.
    {Code::PAD_V2,
     {},
     Float({1}, {1}),
     {Int32({1, 2}, {1, 1}), {DataType::FLOAT32, {}, {9}}},
     Float({3}),
     {9, 1, 9}},
    // Begins at the last element, and takes every second one backwards.
    {Code::STRIDED_SLICE,
     {},
     Float({5}, {1, 2, 3, 4, 5}),
     {Int32({1}, {-1}), Int32({1}, {-2})},
     Float({2}),
     {5, 3}},
    // The four channels of a pixel become a block of 2 x 2 pixels.
    {Code::DEPTH_TO_SPACE,
     {/*blockSize=*/2},
     Float({1, 1, 2, 4}, {1, 2, 3, 4, 5, 6, 7, 8}),
     {},
     Float({1, 2, 4, 1}),
     {1, 2, 5, 6, 3, 4, 7, 8}},
    // The other way round: each block of 2 x 2 pixels becomes a pixel with four channels.
    {Code::SPACE_TO_DEPTH,
     {/*blockSize=*/2},
     Float({1, 2, 4, 1}, {1, 2, 5, 6, 3, 4, 7, 8}),
     {},
     Float({1, 1, 2, 4}),
     {1, 2, 3, 4, 5, 6, 7, 8}},
    // The blocks are 1 pixel high and 2 wide. The first image of the result has the pixels of the
    // images 0 and 2, and the second one those of the images 1 and 3.
    {Code::BATCH_TO_SPACE_ND,
     {},
     Float({4, 1, 1, 1}, {1, 2, 3, 4}),
     {Int32({2}, {1, 2}), Int32({2, 2}, {0, 0, 0, 0})},
     Float({2, 1, 2, 1}),
     {1, 3, 2, 4}},
    // With a pixel of padding on the left, the row is 0 1 2 3. The first image of the result has
    // columns 0 and 2, and the second one columns 1 and 3.
    {Code::SPACE_TO_BATCH_ND,
     {},
     Float({1, 1, 3, 1}, {1, 2, 3}),
     {Int32({2}, {1, 2}), Int32({2, 2}, {0, 0, 1, 0})},
     Float({2, 1, 2, 1}),
     {0, 2, 1, 3}},
    // The pixels of the result lie at 0, 0.5, 1 and 1.5 in the image, whose last pixel is at 1.
    {Code::RESIZE_BILINEAR,
     {},
     Float({1, 1, 2, 1}, {0, 10}),
     {},
     Float({1, 1, 4, 1}),
     {0, 5, 10, 10}},
    // The pixels of the result lie at 0, 2/3 and 4/3 in the image. The kernel rounds down.
    {Code::RESIZE_NEAREST_NEIGHBOR,
     {},
     Float({1, 1, 2, 1}, {1, 2}),
     {},
     Float({1, 1, 3, 1}),
     {1, 1, 2}},
};

TEST(NeonDriver, ComputesTheExpectedResultOfEachCase) {
  for (const Case& c : kCases) {
    SCOPED_TRACE(FindNeonOperation(c.code)->name);
    NeonModel model;
    std::vector<uint64_t> inputs = {model.Input(c.input)};
    for (const Operand& constant : c.constants) inputs.push_back(model.Constant(constant));
    const uint64_t output = model.Output(c.output);
    std::array<uint32_t, 9> words = {};  // has room for the attributes of any case
    std::copy(c.words.begin(), c.words.end(), words.begin());
    model.Operation(c.code, words, inputs, {output});
    ASSERT_TRUE(model.Run());
    EXPECT_THAT(model.Result(output), Pointwise(DoubleNear(1e-6), c.expected));
  }
}

// An LSTM of one unit with one input. The operands of the input gate add up to ln 3, those of the
// forget gate to -ln 3. The sigmoids of these are 3/4 and 1/4.
TEST(NeonDriver, ComputesAnLstm) {
  // If the input gate has no operands, it is 1 - the forget gate: 3/4 as well.
  for (const bool coupled : {false, true}) {
    NeonModel model;
    const Operand absent{DataType::NONE};
    const auto weight = [&](double value) { return model.Constant(Float({1, 1}, {value})); };
    const auto vector = [&](double value) { return model.Constant(Float({1}, {value})); };
    const auto scalar = [&](double value) {
      return model.Constant({DataType::FLOAT32, {}, {value}});
    };
    const auto none = [&] { return model.Temporary(absent); };
    // In groups of four, the numbers are for the input, forget, cell and output gate.
    const std::vector<uint64_t> inputs = {
        // The input, and its weights.
        model.Input(Float({1, 1}, {1})), coupled ? none() : weight(0.5), weight(-0.5), weight(0.1),
        weight(1),
        // The weights of the output state.
        coupled ? none() : weight(0.3), weight(-0.3), weight(0.2), weight(-1),
        // The weights of the cell state for the input, forget and output gate.
        coupled ? none() : vector(0.2), vector(-0.2), vector(1),
        // The biases.
        coupled ? none() : vector(0.0986123), vector(-0.0986123), vector(0.3), vector(-0.7),
        // The weight and the bias of the projection.
        weight(2), vector(0.1),
        // The output state and the cell state.
        model.Input(Float({1, 1}, {1})), model.Input(Float({1, 1}, {1})),
        // The limits of the cell state (none) and the projection.
        scalar(0), scalar(0.75),
        // The weights of a layer normalisation, which is absent.
        none(), none(), none(), none()};
    const uint64_t scratch = model.Temporary(Float({1, 3}));
    const uint64_t state = model.Output(Float({1, 1})), cell = model.Output(Float({1, 1}));
    const uint64_t output = model.Output(Float({1, 1}));
    model.Operation(Code::LSTM, inputs, {scratch, state, cell, output});
    ASSERT_TRUE(model.Run());
    // The cell state is 1/4 * 1 + 3/4 * 0.6 = 0.7. The output gate halves it. The projection
    // doubles that, adds 0.1, and clips the result to 0.75.
    EXPECT_THAT(model.Result(cell), ElementsAre(DoubleNear(0.7, 1e-6)));
    EXPECT_THAT(model.Result(output), ElementsAre(DoubleNear(0.75, 1e-6)));
    EXPECT_EQ(model.Result(state), model.Result(output));
  }
}

// An LSTM of one unit with one input, as above, but with quantised operands.
TEST(NeonDriver, ComputesAQuantisedLstm) {
  NeonModel model;
  // `weight`, `bias` and `state` make operands that stand for `value`. The unit of a bias is the
  // scale of the input times that of the weights: 1/128 * 0.5 = 1/256.
  const auto weight = [&](double value) {
    return model.Constant(UInt8(0.5f, 128, {1, 1}, {128 + 2 * value}));
  };
  const auto bias = [&](double value) { return model.Constant(Int32({1}, {value * 256})); };
  const auto state = [](double value) {
    return UInt8(1.0f / 128, 128, {1, 1}, {128 + 128 * value});
  };
  // The cell state is 1, which is stored as 2048.
  const Operand cellType{DataType::TENSOR_QUANT16_SYMM, {1, 1}, {2048}, 1.0f / 2048};
  // These operands give the gates input sigmoid(0.5 + 0.6), forget sigmoid(-1.1), cell tanh(0.5)
  // and output sigmoid(0.5 * 2 - 0.5 * 2).
  const std::vector<uint64_t> inputs = {
      // The input, and its weights for these four gates.
      model.Input(state(0.5)), weight(1), weight(0), weight(1), weight(2),
      // The weights of the output state.
      weight(0), weight(0), weight(0), weight(2),
      // The biases.
      bias(0.6), bias(-1.1), bias(0), bias(0),
      // The cell state and the output state.
      model.Input(cellType), model.Input(state(-0.5))};
  const uint64_t cell = model.Output(cellType), output = model.Output(state(0));
  model.Operation(Code::QUANTIZED_16BIT_LSTM, inputs, {cell, output});
  ASSERT_TRUE(model.Run());
  // The cell state is 0.2497 * 1 + 0.7503 * 0.4621 = 0.5965. The output is half of its tanh,
  // 0.2671.
  EXPECT_THAT(model.Result(cell), ElementsAre(DoubleNear(0.5965 * 2048, 2)));
  EXPECT_THAT(model.Result(output), ElementsAre(DoubleNear(128 + 0.2671 * 128, 1)));
}

// Builds networks of several operations with a 1 x 1 convolution among them. It is large enough for
// XNNPACK, which packs its filter.
class NeonNetwork : public testing::Test {
 protected:
  static constexpr uint32_t kPixels = 64, kChannels = 8;

  // Returns an image that begins with these elements. The others are 0.
  Operand Image(std::vector<double> elements = {}) {
    elements.resize(kPixels * kChannels);
    return Float({1, 1, kPixels, kChannels}, elements);
  }

  // Adds a convolution that subtracts 1 from every element: its filter copies each channel, and its
  // biases are -1.
  void Convolve(uint64_t input, uint64_t output) {
    std::vector<double> identity(kChannels * kChannels);
    for (uint32_t i = 0; i < kChannels; ++i) identity[i * (kChannels + 1)] = 1;
    const uint64_t filter = model_.Constant(Float({kChannels, 1, 1, kChannels}, identity));
    const uint64_t bias = model_.Constant(Float({kChannels}, std::vector<double>(kChannels, -1)));
    model_.Operation(Code::CONV_2D, NeonConvolutionWords{0, 0, 0, 0, 1, 1, 1, 1},
                     {input, filter, bias}, {output});
  }

  // Returns the first three elements of an output.
  std::vector<double> GetStart(uint64_t output) const {
    std::vector<double> result = model_.Result(output);
    result.resize(3);
    return result;
  }

  NeonModel model_;
};

// An activation can be computed together with the convolution before it, unless the convolution's
// own result is an output of the network.
TEST_F(NeonNetwork, AnOutputBeforeAnActivationKeepsItsOwnResult) {
  const uint64_t input = model_.Input(Image({0.5, 3, 9}));
  const uint64_t hidden = model_.Temporary(Image()), first = model_.Output(Image());
  const uint64_t before = model_.Output(Image()), after = model_.Output(Image());
  // `hidden` is no output, so this activation can be computed together with the convolution.
  Convolve(input, hidden);
  model_.Operation(Code::RELU6, {hidden}, {first});
  // `before` is an output, which must have the numbers before the activation.
  Convolve(first, before);
  model_.Operation(Code::RELU, {before}, {after});
  ASSERT_TRUE(model_.Run());
  EXPECT_THAT(GetStart(first), ElementsAre(0, 2, 6));
  EXPECT_THAT(GetStart(before), ElementsAre(-1, 1, 5));
  EXPECT_THAT(GetStart(after), ElementsAre(0, 1, 5));
}

// Temporary tensors may share memory only if they aren't needed at the same time.
TEST_F(NeonNetwork, TemporariesKeepTheirContentsAsLongAsTheyAreRead) {
  const uint64_t input = model_.Input(Image({1, 2, 3}));
  // Computes multiples of t = input - 1. values[1] is t, values[2] is 2 * t, and so on.
  std::vector<uint64_t> values = {input};
  for (int i = 0; i < 6; ++i) {
    values.push_back(model_.Temporary(Image()));
    // Adds the first temporary, which must be kept until the end, to the previous one.
    if (i == 0)
      Convolve(input, values.back());
    else
      model_.Operation(Code::ADD, {values[i], values[1]}, {values.back()});
  }
  const uint64_t output = model_.Output(Image());
  model_.Operation(Code::SUB, {values.back(), values[1]}, {output});
  ASSERT_TRUE(model_.Run());
  EXPECT_THAT(GetStart(output), ElementsAre(0, 5, 10));  // 6 * t - t, where t begins with 0, 1, 2
}

// A caller can ask how long operations take. The driver library must write the times of one run
// only, and no more of them than the caller has asked for.
TEST_F(NeonNetwork, ProfilesOnlyTheNextRun) {
  const uint64_t input = model_.Input(Image()), hidden = model_.Temporary(Image());
  const uint64_t output = model_.Output(Image());
  Convolve(input, hidden);
  model_.Operation(Code::TANH, {hidden}, {output});
  ASSERT_TRUE(model_.Run());

  // Ask for the time of the first of two operations.
  std::vector<double> times = {-1, -1, -1};
  ASSERT_TRUE(NeonSetProfiler(model_.driver(), model_.id(), times.data(), /*count=*/1));
  ASSERT_TRUE(model_.Run());
  EXPECT_GT(times[0], 0);
  EXPECT_EQ(times[1], -1);

  // Another run must leave `times` alone.
  times[0] = -1;
  ASSERT_TRUE(model_.Run());
  EXPECT_EQ(times[0], -1);
}

// XNNPACK reads some bytes behind its inputs, where the next page may be inaccessible, and needs
// aligned elements. The driver library has to cope with memory of both kinds.
TEST_F(NeonNetwork, ReadsMemoryAtTheEndOfAPageAndUnalignedMemory) {
  const uint64_t input = model_.Input(Image()), output = model_.Output(Image());
  Convolve(input, output);
  ASSERT_TRUE(model_.Prepare());

  // Map two pages, of which the second one can't be read.
  const size_t kPage = getpagesize(), kBytes = kPixels * kChannels * sizeof(float);
  auto* pages = static_cast<std::byte*>(
      mmap(nullptr, 2 * kPage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  ASSERT_NE(pages, MAP_FAILED);
  ASSERT_EQ(mprotect(pages + kPage, kPage, PROT_NONE), 0);

  // The input first ends where the first page ends, and then begins at an odd address. The output
  // is always at an odd address.
  for (const size_t begin : {kPage - kBytes, size_t{1}}) {
    std::byte* data = pages + begin;
    const float value = 5;
    std::memcpy(data, &value, sizeof(value));
    ASSERT_TRUE(NeonSetModelIOBuffer(model_.driver(), model_.id(), input, data, 0));
    std::vector<std::byte> result(kBytes + 1);
    ASSERT_TRUE(NeonSetModelIOBuffer(model_.driver(), model_.id(), output, result.data() + 1, 0));
    ASSERT_TRUE(NeonExecuteUidPrepareModel(model_.driver(), model_.id()));
    float first;
    std::memcpy(&first, result.data() + 1, sizeof(first));
    EXPECT_EQ(first, 4);  // the convolution subtracts 1 from 5
  }
  munmap(pages, 2 * kPage);
}

// A model can have constants that no operation uses, of types that the kernels don't have. This one
// has three elements of two bytes, at an odd address just before memory that can't be read.
TEST_F(NeonNetwork, DoesNotReadAConstantOfAnUnknownType) {
  const size_t kPage = getpagesize();
  auto* pages = static_cast<std::byte*>(
      mmap(nullptr, 2 * kPage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  ASSERT_NE(pages, MAP_FAILED);
  ASSERT_EQ(mprotect(pages + kPage, kPage, PROT_NONE), 0);
  const uint64_t unused = model_.Constant(Int32({3}));
  model_.tensor(unused).dataType = NeonDataType::TENSOR_QUANT16_ASYMM;
  // With elements of four bytes, the constant would reach into the second page.
  model_.tensor(unused).memoryId = reinterpret_cast<uintptr_t>(pages + kPage - 7);
  Convolve(model_.Input(Image()), model_.Output(Image()));
  EXPECT_TRUE(model_.Prepare());
  munmap(pages, 2 * kPage);
}

// The runtime may run independent models at the same time. Large ones then share the threads that
// QUIREN_HOST_THREADS allows.
TEST(NeonDriver, RunsTwoModelsAtTheSameTime) {
  constexpr uint32_t kRows = 128, kSize = 1024;
  // Runs a model three times that multiplies a matrix of `value` by a matrix of ones.
  const auto run = [](double value) {
    NeonModel model;
    const auto matrix = [&](uint32_t rows, double element) {
      return Float({rows, kSize}, std::vector<double>(rows * kSize, element));
    };
    const uint64_t output = model.Output(matrix(kRows, 0));
    model.Operation(Code::FULLY_CONNECTED,
                    {model.Input(matrix(kRows, value)), model.Constant(matrix(kSize, 1)),
                     model.Constant(Float({kSize}, std::vector<double>(kSize, 0)))},
                    {output});
    for (int i = 0; i < 3; ++i) {
      ASSERT_TRUE(model.Run());
      EXPECT_THAT(model.Result(output), Each(value * kSize));  // the sum of a row
    }
  };
  const test::Variable threads("QUIREN_HOST_THREADS", "4");
  std::thread other(run, 2);
  run(3);
  other.join();
}

// The sum of 4096 products of 0.01 is 41. In Float16 it would stop growing at 32, where 0.01 is too
// small to change it.
TEST(NeonDriver, SumsOfFloat16NumbersAreComputedAsFloat32) {
  NeonModel model;
  // Returns a row of half-precision numbers that are all `value`.
  const auto half = [](std::vector<uint32_t> dims, double value) {
    return Operand{DataType::TENSOR_FLOAT16, dims, std::vector<double>(dims.back(), value)};
  };
  const uint64_t output = model.Output(half({1, 1}, 0));
  model.Operation(Code::FULLY_CONNECTED,
                  {model.Input(half({1, 4096}, 0.01)), model.Constant(half({1, 4096}, 1)),
                   model.Constant(half({1}, 0))},
                  {output});
  ASSERT_TRUE(model.Run());
  EXPECT_THAT(model.Result(output), ElementsAre(DoubleNear(40.96, 0.04)));
}

// Attention masks add huge negative numbers to scores.
TEST(NeonDriver, SigmoidsOfHugeNumbersAreZeroOrOne) {
  NeonModel model;
  const uint64_t output = model.Output(Float({4}, {0, 0, 0, 0}));
  model.Operation(Code::LOGISTIC, {model.Input(Float({4}, {-1e30, 0, 1e30, -3e38}))}, {output});
  ASSERT_TRUE(model.Run());
  EXPECT_THAT(model.Result(output), ElementsAre(0, 0.5, 1, 0));
}

// Records may come from a damaged file.
TEST(NeonDriver, RefusesWrongRecordsAndLogsWhy) {
  struct Damage {
    const char* what;
    const char* log;
    std::function<void(NeonModel&, NeonOperation&)> apply;
  };
  // Returns a tensor of the model below: a convolution, which writes `hidden`, and a transposition,
  // which reads `hidden` and the permutation `order`. The tensors have consecutive ids.
  enum Role { kInput, kFilter, kBias, kHidden, kOrder, kOutput };
  const auto tensor = [](NeonModel& model, Role role) -> NeonTensorDesc& {
    return model.tensor(model.operations()[0].inputs[0] + role);
  };
  // Each entry changes a record. The second argument of its function is the record of the
  // convolution, where word 0 is the padding at the top, and word 4 the horizontal stride.
  const Damage damages[] = {
      {"unknown code", "operation 0 (unknown): there is no kernel",
       [](auto&, auto& operation) { operation.code = Code(30000); }},
      {"operation without a kernel", "(SQUEEZE): there is no kernel",
       [](auto&, auto& operation) { operation.code = Code::SQUEEZE; }},
      {"too few inputs", "there is no kernel", [](auto&, auto& o) { o.inputCount = 2; }},
      {"unknown id", "isn't described", [&](auto& model, auto&) { tensor(model, kBias).id = 99; }},
      {"zero stride", "an attribute is out of range", [](auto&, auto& o) { o.words[4] = 0; }},
      {"huge padding", "an attribute is out of range",
       [](auto&, auto& o) { o.words[0] = 0xFFFFFFFF; }},
      {"rank above 6", "its rank is above 6", [&](auto& m, auto&) { tensor(m, kHidden).rank = 7; }},
      {"huge extents", "it is too large",
       [&](auto& m, auto&) { tensor(m, kInput).dims = {65536, 65536, 65536, 65536}; }},
      {"empty extent", "empty dimension", [&](auto& m, auto&) { tensor(m, kInput).dims[1] = 0; }},
      {"wrong channels", "channels", [&](auto& m, auto&) { tensor(m, kFilter).dims[3] = 1; }},
      {"short bias", "bias", [&](auto& m, auto&) { tensor(m, kBias).dims[0] = 1; }},
      {"constant without data", "its data are missing",
       [&](auto& m, auto&) { tensor(m, kFilter).memoryId = 0; }},
      {"unknown lifetime", "lifetime",
       [&](auto& m, auto&) { tensor(m, kInput).lifetime = NeonLifetime::UNSET; }},
      {"scale of zero", "scale", [&](auto& m, auto&) { tensor(m, kInput).scale = 0; }},
      {"zero point out of range", "zero point",
       [&](auto& m, auto&) { tensor(m, kInput).zeroPoint = 256; }},
      {"value read before it is written", "nothing has written",
       [&](auto& m, auto&) { tensor(m, kInput).lifetime = NeonLifetime::TEMP; }},
      {"constant written", "something else writes",
       [&](auto& m, auto&) {
         tensor(m, kHidden).lifetime = NeonLifetime::CONSTANT;
         tensor(m, kHidden).memoryId = tensor(m, kFilter).memoryId;
       }},
      {"permutation of another rank", "attribute",
       [&](auto& m, auto&) { tensor(m, kOrder).dims[0] = 3; }},
      {"permutation out of range", "attribute",
       [&](auto& m, auto&) { *reinterpret_cast<int32_t*>(tensor(m, kOrder).memoryId) = 4; }},
      {"permutation that isn't constant", "parameters",
       [&](auto& m, auto&) { tensor(m, kOrder).lifetime = NeonLifetime::INPUT; }},
      {"result of another shape", "shapes",
       [&](auto& m, auto&) { tensor(m, kOutput).dims[0] = 9; }},
  };
  for (const Damage& damage : damages) {
    SCOPED_TRACE(damage.what);
    NeonModel model;
    const uint64_t input = model.Input(UInt8(1, 0, {1, 2, 2, 2}));
    const uint64_t filter = model.Constant(UInt8(1, 0, {3, 1, 1, 2}));
    const uint64_t bias = model.Constant(Int32({3}));
    const uint64_t hidden = model.Temporary(UInt8(1, 0, {1, 2, 2, 3}));
    const uint64_t order = model.Constant(Int32({4}, {3, 0, 1, 2}));
    const uint64_t output = model.Output(UInt8(1, 0, {3, 1, 2, 2}));
    model.Operation(Code::CONV_2D, NeonConvolutionWords{0, 0, 0, 0, 1, 1, 1, 1},
                    {input, filter, bias}, {hidden});
    model.Operation(Code::TRANSPOSE, {hidden, order}, {output});
    ASSERT_TRUE(model.Prepare());

    // The model is valid, so only the damage can be the reason why it is refused.
    damage.apply(model, model.operations()[0]);
    host::TakeLogTexts();
    EXPECT_FALSE(model.Prepare());
    EXPECT_THAT(host::TakeLogTexts(), ElementsAre(HasSubstr(damage.log)));
  }
}

TEST(NeonDriver, RefusesCallsOutOfOrderAndUnknownIds) {
  NeonModel model;
  const uint64_t input = model.Input(Float({1}, {2})), output = model.Output(Float({1}));
  model.Operation(Code::NEG, {input}, {output});
  float data = 0;
  EXPECT_FALSE(NeonExecuteUidPrepareModel(model.driver(), 1)) << "no model is prepared";
  ASSERT_TRUE(model.Prepare());
  EXPECT_TRUE(NeonIsUidPrepareModelExist(model.driver(), model.id()));
  EXPECT_FALSE(NeonExecuteUidPrepareModel(model.driver(), model.id())) << "no memory is bound";

  EXPECT_FALSE(NeonSetModelIOBuffer(model.driver(), model.id(), input, nullptr, 0)) << "no memory";
  EXPECT_FALSE(NeonSetModelIOBuffer(model.driver(), model.id(), /*tensorId=*/12345, &data, 0))
      << "an unknown tensor";
  EXPECT_FALSE(NeonSetModelIOBuffer(model.driver(), model.id() + 1, input, &data, 0))
      << "an unknown model";
  EXPECT_FALSE(NeonPrepareModel(nullptr, 0, nullptr, 0, nullptr, false, nullptr)) << "no driver";
  EXPECT_TRUE(NeonModel().Run()) << "an empty model";
}

// Stored command buffers begin with these eight bytes: the letters "Neon", and the version of their
// format, 0x20250120.
TEST(NeonDriver, IsCompatibleWithOneVersion) {
  constexpr uint64_t kFirstBytes = 0x20250120'6E6F654E;
  uint64_t version = 0;
  EXPECT_TRUE(NeonValidateCompatibility(nullptr, kFirstBytes, &version));
  EXPECT_EQ(version, kFirstBytes);
  EXPECT_FALSE(NeonValidateCompatibility(nullptr, kFirstBytes + 1, &version));
}

}  // namespace
}  // namespace quiren::neon
