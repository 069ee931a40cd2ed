// Convolutions on the simulator of ZUNA 1.5 to 2.1, compared with the plain kernels.

#include <random>

#include "host/kernels/Kernels.h"
#include "host/zuna/Executor.h"
#include "host/zuna/PackedFilter.h"
#include "tests/host/ZunaCommands.h"

namespace quiren::host::zuna {
namespace {

using kernels::Op;
using zuna1::Convolution;
using enum zuna1::Field;

// A convolution, as fields of a command and as an operation for the plain kernels.
struct Layer {
  const char* name;
  FilterShape filter;
  Extents input;
  uint32_t rows, columns;  // of the result
  Fields fields;           // stride, padding and so on in the command
  // The same for the plain kernels.
  Op op = Op::kConv2D;
  kernels::Attributes attributes = {};
};

// The extents of an input are batches, rows, columns and channels.
const Layer kLayers[] = {
    {"stride 2",
     {.convolution = Convolution::kPlain,
      .blockShapes = 1,
      .blockBytes = 4096,
      .outputs = 20,
      .height = 3,
      .width = 3,
      .inputs = 6},
     {2, 6, 5, 6},
     3,
     3,
     {{stepX, 2}, {stepY, 2}, {padTop, 1}, {padLeft, 1}, {padRight, 1}},
     Op::kConv2D,
     {.padding = {.top = 1, .left = 1}, .stride = {2, 2}}},
    {"few outputs",
     {.convolution = Convolution::kPlain,
      .blockShapes = kBlocksOf32x16,
      .outputs = 3,
      .height = 2,
      .width = 3,
      .inputs = 7},
     {1, 6, 5, 7},
     5,
     2,
     // With kBlocksOf32x16, these fields hold 4 times the stride along x, and twice that along y.
     {{stepX, 4 * 2}, {stepY, 2 * 1}},
     Op::kConv2D,
     {.stride = {2, 1}}},
    {"dilated",
     {.convolution = Convolution::kDilated,
      .blockShapes = 1,
      .blockBytes = 4096,
      .outputs = 17,
      .height = 2,
      .width = 3,
      .inputs = 4},
     {1, 6, 7, 4},
     5,
     3,
     // The fields for the dilation hold its binary logarithm.
     {{stepX, 1}, {stepY, 1}, {dilationX, 1}, {dilationY, 1}, {padBottom, 1}},
     Op::kConv2D,
     {.padding = {.bottom = 1}, .dilation = {2, 2}}},
    {"transposed",
     {.convolution = Convolution::kTransposed,
      .blockShapes = kBlocksOf16x8,
      .outputs = 4,
      .height = 3,
      .width = 3,
      .inputs = 5},
     {1, 4, 4, 5},
     8,
     8,
     // A transposed convolution with stride 2 is a convolution with stride 1 over an image with a
     // column and a row inserted between its pixels. With kBlocksOf16x8, stepX holds twice the
     // stride.
     {{stepX, 2 * 1},
      {stepY, 1},
      {insertedColumns, 1},
      {insertedRows, 1},
      {padTop, 2},
      {padLeft, 2},
      {padBottom, 1},
      {padRight, 1}},
     Op::kTransposeConv2D,
     {.stride = {2, 2}}},
    {"fully connected, one row",
     {.convolution = Convolution::kFullyConnected,
      .blockBytes = 16384,
      .outputs = 70,
      .inputs = 30},
     {1, 1, 1, 30},
     1,
     1,
     {}},
    {"fully connected, several rows",
     {.convolution = Convolution::kFullyConnected,
      .blockShapes = 2,
      .blockBytes = 8192,
      .outputs = 70,
      .inputs = 30},
     {5, 1, 1, 30},
     1,
     1,
     {}},
    {"depthwise",
     {.convolution = Convolution::kDepthwise,
      .blockShapes = 1,
      .outputs = 35,
      .height = 3,
      .width = 3},
     {1, 4, 4, 35},
     4,
     4,
     {{stepX, 1}, {stepY, 1}, {padTop, 1}, {padBottom, 1}, {padLeft, 1}, {padRight, 1}},
     Op::kDepthwiseConv2D,
     {.padding = {1, 1, 1, 1}}},
    {"several outputs a channel",
     {.convolution = Convolution::kDepthMultiplied,
      .blockShapes = 1,
      .outputs = 48,
      .height = 2,
      .width = 2,
      .outputsPerChannel = 16},
     {1, 4, 4, 3},
     3,
     3,
     {{stepX, 1}, {stepY, 1}},
     Op::kDepthwiseConv2D},
};

// An element type, and the fields that a command needs for it.
struct Storage {
  Type type;
  Fields fields;
  int power;                                 // the command multiplies sums by 2^-power
  float zeroPoint = 0, weightZeroPoint = 0;  // of the input and of the filter
  int biasShift = 0;  // the command holds the biases shifted to the right by this many bits
};

class ZunaConvolutions : public SimulatorTest {
 protected:
  // Returns random integers.
  std::vector<float> MakeNumbers(size_t count, int low, int high) {
    std::uniform_int_distribution<int> distribution(low, high);
    std::vector<float> numbers(count);
    for (float& number : numbers) number = distribution(random_);
    return numbers;
  }

  // Returns the weights as a command needs them. PackedFilter only reads packed filters. So this
  // reads filters whose elements hold their own index, which shows where each weight lies.
  static std::vector<uint8_t> Pack(const FilterShape& shape, Type type,
                                   const std::vector<float>& weights) {
    const auto filter = PackedFilter::Describe(shape);
    EXPECT_TRUE(filter);
    // An index takes 16 bits. A filter of 8-bit elements only holds half of them, so two filters
    // are read: one with the lower halves of the indices, and one with the upper halves.
    std::vector<uint8_t> low(filter->GetSize()), high = low, bytes = low;
    const size_t size = shape.elementSize;
    EXPECT_LT(bytes.size(), size_t{65536} * size);
    for (size_t i = 0; i < bytes.size(); ++i) {
      low[i] = size == 1 || i % 2 == 0 ? i / size : i / size >> 8;
      high[i] = i / size >> 8;
    }
    const std::vector<uint16_t> lows = filter->Read(low), highs = filter->Read(high);

    for (size_t i = 0; i < weights.size(); ++i) {
      const uint16_t code = type.IsHalf() ? Float16::FromFloat(weights[i])
                                          : static_cast<uint16_t>(static_cast<int>(weights[i]));
      const size_t index = size == 1 ? lows[i] | highs[i] << 8 : lows[i];  // in the packed filter
      std::memcpy(&bytes[index * size], &code, size);
    }
    return bytes;
  }

  // Returns the sums that the plain kernels compute.
  static std::vector<float> Compute(const Layer& layer, const Extents& output,
                                    std::vector<float> input, std::vector<float> weights,
                                    std::vector<float> biases) {
    const auto extent = [](uint32_t number) { return static_cast<int32_t>(number); };
    const auto shape = [&](const Extents& e) {
      return kernels::Shape{extent(e.batches), extent(e.rows), extent(e.columns),
                            extent(e.channels)};
    };
    const FilterShape& filter = layer.filter;
    Extents filterExtents = {filter.outputs, filter.height, filter.width, filter.inputs};
    if (layer.op == Op::kDepthwiseConv2D) {  // the plain kernel has the outputs as the last axis
      const size_t taps = filter.height * filter.width;
      const std::vector<float> ordered = weights;
      for (size_t i = 0; i < weights.size(); ++i) {
        weights[i % taps * filter.outputs + i / taps] = ordered[i];
      }
      filterExtents = {1, filter.height, filter.width, filter.outputs};
    }
    std::vector<float> results(output.CountPixels() * output.channels);
    // ZUNA gets the filter of a transposed convolution with its taps in reverse order.
    if (layer.op == Op::kTransposeConv2D) {
      const size_t size = filter.height * filter.width * filter.inputs;
      for (size_t i = 0; i < weights.size(); i += size) {
        for (size_t tap = 0; tap < size / 2; tap += filter.inputs) {
          std::swap_ranges(&weights[i + tap], &weights[i + tap] + filter.inputs,
                           &weights[i + size - tap - filter.inputs]);
        }
      }
    }
    constexpr auto kType = kernels::Type::kFloat32;
    const kernels::Tensor x{kType, shape(layer.input), input.data()},
        w{kType, shape(filterExtents), weights.data()},
        b{kType, {extent(filter.outputs)}, biases.data()}, y{kType, shape(output), results.data()};
    const kernels::Operation operation{layer.op, layer.attributes};
    const char* fault =
        kernels::Check(operation, std::initializer_list<const kernels::Tensor*>{&x, &w, &b},
                       std::initializer_list<const kernels::Tensor*>{&y});
    EXPECT_EQ(fault, nullptr) << fault;
    if (!fault) kernels::Compute(operation, {&x, &w, &b}, {&y});
    return results;
  }

  // Runs the convolution with random numbers on the simulator, and compares the results.
  void Check(const Layer& layer, const Storage& storage) {
    const auto& [type, fields, power, zeroPoint, weightZeroPoint, biasShift] = storage;
    FilterShape shape = layer.filter;
    shape.elementSize = type.GetSize();
    const size_t taps = shape.height * shape.width * shape.inputs;  // weights of an output
    Tensor input(type, layer.input);
    input.values = MakeNumbers(input.values.size(), type.isSigned ? -100 : 0, 100);
    std::vector<float> weights = MakeNumbers(shape.outputs * taps, type.isSigned ? -90 : 0, 90);
    // The biases are multiples of 2^4, so that Storage::biasShift cuts off no bits.
    std::vector<float> biases = MakeNumbers(shape.outputs, -60, 60);
    for (float& bias : biases) bias *= 1 << 4;

    zuna1::CommandRecord record =
        MakeRecord({{convolutionSource, zuna1::ConvolutionSource::kInput},
                    {convolution, shape.convolution},
                    {blockShapes, shape.blockShapes},
                    {filterBlockBytes, shape.blockBytes},
                    {filterAddress, Put(Pack(shape, type, weights))},
                    {filterOutputs, shape.outputs},
                    {filterHeight, shape.height},
                    {filterWidth, shape.width},
                    {filterInputs, shape.inputs},
                    {inputChannels, layer.input.channels},
                    // For 8-bit data, this field holds twice the number of outputs per channel.
                    {depthMultiplier, shape.outputsPerChannel * 2 / shape.elementSize},
                    {filterSigned, type.isSigned},
                    {sumsClass, type.dataClass},
                    {sumsSigned, type.isSigned},
                    {padValue, static_cast<int>(zeroPoint)},
                    {filterZeroPoint, static_cast<int>(weightZeroPoint)},
                    {hasBias, 1}});
    Set(record, layer.fields);
    Set(record, fields);

    // ZUNA doesn't subtract the input's zero point. The bias contains its share instead.
    for (float& weight : weights) weight -= weightZeroPoint;
    std::vector<int32_t> table(biases.begin(), biases.end());
    for (size_t i = 0; i < weights.size(); ++i) table[i / taps] -= weights[i] * zeroPoint;
    for (int32_t& bias : table) bias >>= biasShift;
    Set(record, {{biasAddress, type.IsHalf() ? Put(biases) : Put(table)}});

    // Run the command, and compare it with the sums of the plain kernels.
    const Tensor result = Convolve(Command(record, memory), input);
    const Extents output = {layer.input.batches, layer.rows, layer.columns, shape.outputs};
    ASSERT_EQ(result.extents, output) << layer.name;
    std::vector<float> real = input.values;
    for (float& number : real) number -= zeroPoint;
    std::vector<double> expected;
    for (const float sum : Compute(layer, output, real, weights, biases)) {
      expected.push_back(std::ldexp(sum, -power));
    }
    // The plain kernels return real numbers. Round them to the type of the command's result.
    Tensor rounded(type, output);
    Rounding(type, type.DecodeZeroPoint(record.Get(sumsZeroPoint)))(expected,
                                                                    rounded.values.data());
    EXPECT_EQ(result.values, rounded.values) << layer.name;
  }

  std::mt19937 random_{1};
};

// Runs each kind of convolution with random numbers of each element type. The simulator's results
// must be exactly those of the plain kernels.
TEST_F(ZunaConvolutions, AgreeWithThePlainKernels) {
  // ZUNA multiplies sums by multiplier * 2^(-31 - shift).
  const Storage kStorages[] = {
      {.type = kInt8,
       .fields = {{rescales, 1}, {multiplies, 1}, {multiplier, 1 << 30}, {shift, 9}},
       .power = 10},  // 2^30 * 2^(-31 - 9)
      {.type = kUInt8,
       .fields = {{rescales, 1},
                  {multiplies, 1},
                  {multiplier, 1 << 30},
                  {shift, 9},
                  {sumsZeroPoint, 120}},
       .power = 10,
       .zeroPoint = 50,
       .weightZeroPoint = 40},
      // Sums of 16-bit data are first shifted by sumShift + 1 = 4 bits, before the bias is added.
      // With shiftIsNegative, the second shift is 30 - 32 = -2. So the sums are multiplied by
      // 2^(-4 + 26 - 31 + 2) = 2^-7.
      {.type = kInt16,
       .fields = {{rescales, 1},
                  {multiplies, 1},
                  {multiplier, 1 << 26},
                  {shift, 30},
                  {shiftIsNegative, 1},
                  {wideSums, 1},
                  {sumShift, 3}},
       .power = 7,
       .biasShift = 4},
      {.type = kHalf, .fields = {}, .power = 0},
  };
  for (const Layer& layer : kLayers) {
    for (const Storage& storage : kStorages) Check(layer, storage);
  }
}

// Executes a whole command, given word by word: a convolution with 16 outputs and 3 x 3 windows
// over 4 x 4 pixels of 16 channels. The scales of input, filter and result are 1/16, 1/32 and 1/8.
TEST_F(ZunaConvolutions, ExecuteAWholeCommandAndSurviveDamagedOnes) {
  const Layer layer = {"words",
                       {.convolution = Convolution::kPlain,
                        .blockShapes = 0x12345678,
                        .blockBytes = 0x500,
                        .outputs = 16,
                        .height = 3,
                        .width = 3,
                        .inputs = 16},
                       {1, 4, 4, 16},
                       /*rows=*/4,
                       /*columns=*/4,
                       {},
                       Op::kConv2D,
                       {.padding = {1, 1, 1, 1}}};
  const std::vector<float> input = MakeNumbers(256, -128, 127), biases = MakeNumbers(16, -999, 999),
                           weights = MakeNumbers(9 * 256, -128, 127);
  const soc::Block result = Allocate(256);

  // The words of the command that aren't 0, with their fields.
  zuna1::CommandRecord record;
  const std::pair<size_t, uint32_t> kWords[] = {
      // The addresses of the input, the filter and the output.
      {0, Put(std::vector<int8_t>(input.begin(), input.end()))},
      {1, Put(Pack(layer.filter, kInt8, weights))},
      {2, result.address},
      {3, 0x00040001},  // inputRows, inputBatches
      {4, 4},           // inputColumns
      {5, 0x100},       // inputChannels: 16
      {6, 0x00030010},  // filterHeight, filterOutputs
      {7, 0x00100003},  // filterInputs, filterWidth
      {8, 0x00040001},  // outputRows, outputBatches
      {9, 0x00100004},  // outputChannels, outputColumns
      {10, 0x100},      // outputBatchPitch
      {11, 0x40},       // outputRowPitch
      {12, 0x10},       // outputColumnPitch
      {13, 0x100},      // inputBatchPitch
      {14, 0x40},       // inputRowPitch
      {15, 0x10},       // inputColumnPitch
      {19, 0x500},      // filterBlockBytes
      // The address of the biases.
      {21, Put(std::vector<int32_t>(biases.begin(), biases.end()))},
      {22, 0x40000000},  // multiplier
      {23, 0x6500},      // convolvedSignedAgain, sumsSigned, and a shift of 5
      {28, 0xF0011000},  // always15, hasBias, endsGroup
      {42, 0x12345678},  // blockShapes
      {43, 1},           // convolutionSource: kInput
      {47, 0x20000001},  // biasIsNonZero, convolution: kPlain
      {48, 0x11},        // stepX, stepY
      {49, 0x1111},      // padding of 1 at each edge
      {50, 0xF},         // convolvedSigned, filterSigned, rescales, multiplies
      {51, 0xC0},        // operandSigned, resultSigned
      {63, 1},           // inputSigned
      {70, 1},           // stores
      {87, 0x20018000}   // nextDepends, depends, always1
  };
  for (const auto& [word, value] : kWords) record.words[word] = value;
  const Command command(record, memory);
  StoreResult(command, Execute(command, nullptr));

  // Compare the result with the plain kernels.
  const std::vector<float> sums = Compute(layer, {1, 4, 4, 16}, input, weights, biases);
  for (size_t i = 0; i < sums.size(); ++i) {
    const float expected = std::round(sums[i] / 16 / 32 * 8);
    ASSERT_EQ(static_cast<int8_t>(result.host[i]), std::clamp(expected, -128.f, 127.f)) << i;
  }

  // A damaged command must not read or write outside of the memory. Each run changes up to two
  // bits.
  size_t refused = 0;
  for (int i = 0; i < 200; ++i) {
    zuna1::CommandRecord damaged = record;
    for (int j = 0; j < 2; ++j) damaged.words[random_() % 112] ^= 1u << random_() % 32;
    try {
      const Command damagedCommand(damaged, memory);
      StoreResult(damagedCommand, Execute(damagedCommand, nullptr));
    } catch (const std::exception&) {
      ++refused;
    }
  }
  EXPECT_GT(refused, 50u) << "of 200 damaged commands";
}

// Convolutions of few numbers, in which each step from the sum to the result can be checked by
// hand.
class ZunaSums : public SimulatorTest {
 protected:
  // Multiplies `number`, which has the type `from`, by a single weight with the bits `weight`.
  // Returns the result as it is stored in type `to`. `fields` are further fields of the command.
  float Convolve(Type from, float number, uint16_t weight, Type to, const Fields& fields) {
    zuna1::CommandRecord record = MakeRecord({{convolutionSource, zuna1::ConvolutionSource::kInput},
                                              {convolution, Convolution::kPlain},
                                              {filterAddress, Put<uint16_t>({weight})},
                                              {filterOutputs, 1},
                                              {filterHeight, 1},
                                              {filterWidth, 1},
                                              {filterInputs, 1},
                                              {stepX, 1},
                                              {stepY, 1},
                                              {filterSigned, from.isSigned},
                                              {rescales, 1},
                                              {multiplies, 1},
                                              {sumsClass, to.dataClass},
                                              {sumsSigned, to.isSigned}});
    Set(record, fields);
    return zuna::Convolve(Command(record, memory), MakeTensor(from, {}, {number})).values[0];
  }
};

TEST_F(ZunaSums, CanHaveAnotherTypeThanTheInput) {
  // From integers to half precision, sums are multiplied by multiplier * 2^(exponent - shift - 57).
  // Here, that is 3 * 2^(29 + 25 - 57) = 0.375.
  EXPECT_EQ(Convolve(kInt8, -7, 2, kHalf, {{multiplier, 3 << 29}, {exponent, 25}}), -14 * 0.375);
  // The same with a multiplier and a shift for each channel. The shift of -1 doubles the result.
  EXPECT_EQ(Convolve(kInt8, -7, 2, kHalf,
                     {{exponent, 25},
                      {perChannel, 1},
                      {hasMultipliers, 1},
                      {hasShifts, 1},
                      {multipliersAddress, Put<int32_t>({3 << 29})},
                      {shiftsAddress, Put<int8_t>({-1})}}),
            -14 * 0.75);
  // From half precision to integers, sums are multiplied by multiplier * 2^(120 - exponent). Here,
  // that is 2^(30 + 120 - 147) = 8. So the result is 1.5 * 2 * 8 = 24, and the zero point 10 is
  // added.
  EXPECT_EQ(Convolve(kHalf, 1.5, Float16::FromFloat(2), kUInt8,
                     {{multiplier, 1 << 30}, {exponent, 147}, {sumsZeroPoint, 10}}),
            10 + 24);
}

// The accelerator adds up 8-bit products and the bias in 32 bits. Here, the sum 1 and the largest
// possible bias give -2^31.
TEST_F(ZunaSums, WrapAroundFor8BitNumbers) {
  const Fields fields = {{hasBias, 1}, {multiplier, 1 << 24}, {shift, 18}};
  Fields bias = fields;
  bias.push_back({biasAddress, Put<int32_t>({INT32_MAX})});
  EXPECT_EQ(Convolve(kInt8, 1, 1, kInt8, bias), -64) << "-2^31 * 2^(24 - 31 - 18)";
}

// A command can skip the first channels of its input: here 2 of 4. The filter can have weights for
// all channels, or only for those that are left.
TEST_F(ZunaSums, LeaveOutTheWeightsOfSkippedChannels) {
  // This kind of filter has the weights of two channels every 512 bytes: here 5, 6, 7 and 8.
  std::vector<int8_t> filter(514);
  filter[0] = 5, filter[1] = 6, filter[512] = 7, filter[513] = 8;
  zuna1::CommandRecord record = MakeRecord({{convolutionSource, zuna1::ConvolutionSource::kInput},
                                            {convolution, Convolution::kFullyConnected},
                                            {filterAddress, Put(filter)},
                                            {filterOutputs, 1},
                                            {filterHeight, 1},
                                            {filterWidth, 1},
                                            {inputChannels, 4},
                                            {inputSkipChannels, 2},
                                            {sumsSigned, 1}});
  const Tensor x = MakeTensor(kInt8, {1, 1, 1, 2}, {1, 2});
  Set(record, {{filterInputs, 4}});
  EXPECT_EQ(zuna::Convolve(Command(record, memory), x).values[0], 1 * 7 + 2 * 8);
  Set(record, {{filterInputs, 2}});
  EXPECT_EQ(zuna::Convolve(Command(record, memory), x).values[0], 1 * 5 + 2 * 6);
}

// Infinity * 0 would be NaN, so the simulator must skip weights of 0.
TEST_F(ZunaSums, IgnoreInfinityWithAWeightOfZero) {
  EXPECT_EQ(Convolve(kHalf, INFINITY, 0, kHalf, {}), 0);
}

}  // namespace
}  // namespace quiren::host::zuna
