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
  Fields fields;
  // For the plain kernels.
  Op op = Op::kConv2D;
  kernels::Attributes attributes = {};
};

const Layer kLayers[] = {
    {"stride 2",
     {Convolution::kPlain, 1, 4096, 20, 3, 3, 6},
     {2, 6, 5, 6},
     3,
     3,
     {{stepX, 2}, {stepY, 2}, {padTop, 1}, {padLeft, 1}, {padRight, 1}},
     Op::kConv2D,
     {.padding = {.top = 1, .left = 1}, .stride = {2, 2}}},
    {"few outputs",
     {Convolution::kPlain, kBlocksOf32x16, 0, 3, 2, 3, 7},
     {1, 6, 5, 7},
     5,
     2,
     {{stepX, 8}, {stepY, 2}},
     Op::kConv2D,
     {.stride = {2, 1}}},
    {"dilated",
     {Convolution::kDilated, 1, 4096, 17, 2, 3, 4},
     {1, 6, 7, 4},
     5,
     3,
     {{stepX, 1}, {stepY, 1}, {dilationX, 1}, {dilationY, 1}, {padBottom, 1}},
     Op::kConv2D,
     {.padding = {.bottom = 1}, .dilation = {2, 2}}},
    {"transposed",
     {Convolution::kTransposed, kBlocksOf16x8, 0, 4, 3, 3, 5},
     {1, 4, 4, 5},
     8,
     8,
     {{stepX, 2},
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
     {Convolution::kFullyConnected, 0, 16384, 70, 1, 1, 30},
     {1, 1, 1, 30},
     1,
     1,
     {}},
    {"fully connected, several rows",
     {Convolution::kFullyConnected, 2, 8192, 70, 1, 1, 30},
     {5, 1, 1, 30},
     1,
     1,
     {}},
    {"depthwise",
     {Convolution::kDepthwise, 1, 0, 35, 3, 3},
     {1, 4, 4, 35},
     4,
     4,
     {{stepX, 1}, {stepY, 1}, {padTop, 1}, {padBottom, 1}, {padLeft, 1}, {padRight, 1}},
     Op::kDepthwiseConv2D,
     {.padding = {1, 1, 1, 1}}},
    {"several outputs a channel",
     {Convolution::kDepthMultiplied, 1, 0, 48, 2, 2, 1, 16},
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
  int power;  // the command multiplies sums by 2^-power
  float zeroPoint = 0, weightZeroPoint = 0;
  int biasShift = 0;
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
    // An index takes 16 bits. A filter of 8-bit elements only holds half of them, so two are read.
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
      std::memcpy(&bytes[(size == 1 ? lows[i] | highs[i] << 8 : lows[i]) * size], &code, size);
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
    Tensor rounded(type, output);
    Rounding(type, type.DecodeZeroPoint(record.Get(sumsZeroPoint)))(expected,
                                                                    rounded.values.data());
    EXPECT_EQ(result.values, rounded.values) << layer.name;
  }

  std::mt19937 random_{1};
};

TEST_F(ZunaConvolutions, AgreeWithThePlainKernels) {
  const Storage kStorages[] = {
      {kInt8, {{rescales, 1}, {multiplies, 1}, {multiplier, 1 << 30}, {shift, 9}}, 10},
      {kUInt8,
       {{rescales, 1}, {multiplies, 1}, {multiplier, 1 << 30}, {shift, 9}, {sumsZeroPoint, 120}},
       10,
       50,
       40},
      {kInt16,
       {{rescales, 1},
        {multiplies, 1},
        {multiplier, 1 << 26},
        {shift, 30},
        {shiftIsNegative, 1},
        {wideSums, 1},
        {sumShift, 3}},
       7,
       0,
       0,
       4},
      {kHalf, {}, 0},
  };
  for (const Layer& layer : kLayers) {
    for (const Storage& storage : kStorages) Check(layer, storage);
  }
}

// Executes a whole command, given word by word: a convolution with 16 outputs and 3 x 3 windows
// over 4 x 4 pixels of 16 channels. The scales of input, filter and result are 1/16, 1/32 and 1/8.
TEST_F(ZunaConvolutions, ExecuteAWholeCommand) {
  const Layer layer = {"words",
                       {Convolution::kPlain, 0x12345678, 0x500, 16, 3, 3, 16},
                       {1, 4, 4, 16},
                       4,
                       4,
                       {},
                       Op::kConv2D,
                       {.padding = {1, 1, 1, 1}}};
  const std::vector<float> input = MakeNumbers(256, -128, 127), biases = MakeNumbers(16, -999, 999),
                           weights = MakeNumbers(9 * 256, -128, 127);
  const soc::Block result = Allocate(256);
  zuna1::CommandRecord record;
  const std::pair<size_t, uint32_t> kWords[] = {
      {0, Put(std::vector<int8_t>(input.begin(), input.end()))},
      {1, Put(Pack(layer.filter, kInt8, weights))},
      {2, result.address},
      {3, 0x00040001},
      {4, 4},
      {5, 0x100},
      {6, 0x00030010},
      {7, 0x00100003},
      {8, 0x00040001},
      {9, 0x00100004},
      {10, 0x100},
      {11, 0x40},
      {12, 0x10},
      {13, 0x100},
      {14, 0x40},
      {15, 0x10},
      {19, 0x500},
      {21, Put(std::vector<int32_t>(biases.begin(), biases.end()))},
      {22, 0x40000000},
      {23, 0x6500},
      {28, 0xF0011000},
      {42, 0x12345678},
      {43, 1},
      {47, 0x20000001},
      {48, 0x11},
      {49, 0x1111},
      {50, 0xF},
      {51, 0xC0},
      {63, 1},
      {70, 1},
      {87, 0x20018000}};
  for (const auto& [word, value] : kWords) record.words[word] = value;
  const Command command(record, memory);
  StoreResult(command, Execute(command, nullptr));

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
  EXPECT_GT(refused, 50u);
}

// Convolutions of a single number with a single weight.
class ZunaSums : public SimulatorTest {
 protected:
  // Returns the result as it is stored in type `to`.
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
  // A multiplier of 3 << 29 stands for 0.75.
  EXPECT_EQ(Convolve(kInt8, -7, 2, kHalf, {{multiplier, 3 << 29}, {exponent, 25}}), -14 * 0.375);
  EXPECT_EQ(Convolve(kInt8, -7, 2, kHalf,
                     {{exponent, 25},
                      {perChannel, 1},
                      {hasMultipliers, 1},
                      {hasShifts, 1},
                      {multipliersAddress, Put<int32_t>({3 << 29})},
                      {shiftsAddress, Put<int8_t>({-1})}}),
            -14 * 0.75);
  EXPECT_EQ(Convolve(kHalf, 1.5, Float16::FromFloat(2), kUInt8,
                     {{multiplier, 1 << 30}, {exponent, 147}, {sumsZeroPoint, 10}}),
            10 + 24);
}

TEST_F(ZunaSums, WrapAroundFor8BitNumbers) {
  const Fields fields = {{hasBias, 1}, {multiplier, 1 << 24}, {shift, 18}};
  Fields bias = fields;
  bias.push_back({biasAddress, Put<int32_t>({INT32_MAX})});
  EXPECT_EQ(Convolve(kInt8, 1, 1, kInt8, bias), -64) << "-2^31 * 2^(24 - 31 - 18)";
}

TEST_F(ZunaSums, LeaveOutTheWeightsOfSkippedChannels) {
  std::vector<int8_t> filter(514);  // two channels every 512 bytes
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
  EXPECT_EQ(zuna::Convolve(Command(record, memory), x).values[0], 7 + 16);
  Set(record, {{filterInputs, 2}});
  EXPECT_EQ(zuna::Convolve(Command(record, memory), x).values[0], 5 + 12);
}

// Infinity * 0 would be NaN, so the simulator must skip weights of 0.
TEST_F(ZunaSums, IgnoreInfinityWithAWeightOfZero) {
  EXPECT_EQ(Convolve(kHalf, INFINITY, 0, kHalf, {}), 0);
}

}  // namespace
}  // namespace quiren::host::zuna
