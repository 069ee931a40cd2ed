// The kernels that compute on the CPU: the plain ones, which define the results, and the faster
// ones of XNNPACK.

#include <gmock/gmock.h>
#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <deque>
#include <numeric>

#include "host/kernels/Network.h"
#include "host/kernels/Once.h"
#include "host/kernels/XnnOperator.h"

namespace quiren::kernels {
namespace {

// Returns how many bytes this process has allocated at present.
size_t CountAllocatedBytes() {
  const auto info = mallinfo2();
  return info.uordblks + info.hblkhd;
}

// Returns attributes with which `op` accepts operands of a single element.
Attributes MakeAttributes(Op op) {
  Attributes attributes{.axis = 0, .steps = {1, 1, 1, 1}};
  if (op == Op::kTranspose) attributes.dimensions = {0, 1, 2, 3};
  if (op == Op::kStridedSlice) attributes.dimensions = {0, 0, 0, 0};
  if (op == Op::kPad) attributes.dimensions = {0, 1, 0, 0};  // the result is padding alone
  return attributes;
}

// If Check accepts the types of an operation, Compute must write the result. The test computes into
// two results with different contents, which must be equal afterwards.
TEST(Kernels, ComputeAllTypesThatCheckAccepts) {
  constexpr Type kTypes[] = {Type::kFloat32, Type::kFloat16, Type::kInt32, Type::kInt16,
                             Type::kUInt8,   Type::kInt8,    Type::kBool};
  // These need operands that differ from each other, or have several results.
  constexpr Op kOthers[] = {Op::kLstm,         Op::kQuantizedLstm, Op::kTopK,       Op::kRoiAlign,
                            Op::kBoxTransform, Op::kBoxNms,        Op::kHeatmapMax, Op::kLookup};
  for (int i = 0; i <= static_cast<int>(kLastOp); ++i) {
    if (std::ranges::count(kOthers, Op(i))) continue;
    const Operation operation{static_cast<Op>(i), MakeAttributes(static_cast<Op>(i))};
    bool isComputed = false;
    for (Type from : kTypes) {
      for (Type to : kTypes) {
        // The results ya and yb begin with all bits 0 and 1.
        uint32_t one = 1, a = 0, b = ~0u;
        const Tensor x{from, {1, 1, 1, 1}, &one}, ya{to, x.shape, &a}, yb{to, x.shape, &b};
        for (size_t count : {1, 2, 3}) {  // of inputs
          const std::vector<const Tensor*> inputs(count, &x);
          const Tensor* const outputs[] = {&ya};
          if (Check(operation, inputs, outputs)) continue;
          const Tensor* const others[] = {&yb};
          Compute(operation, inputs, outputs);
          Compute(operation, inputs, others);
          EXPECT_EQ(std::memcmp(&a, &b, SizeOf(to)), 0)
              << NameOf(operation.op) << " of type " << static_cast<int>(from);
          isComputed = true;
        }
      }
    }
    // kFullyConnected refuses these operands, since its filter must have two dimensions.
    EXPECT_TRUE(isComputed || operation.op == Op::kFullyConnected) << NameOf(operation.op);
  }
}

// Stored networks refer to operations by number, so the numbers must never change.
TEST(Kernels, OperationsKeepTheirNumbers) {
  EXPECT_STREQ(NameOf(Op{29}), "Relu");
  EXPECT_STREQ(NameOf(Op{60}), "QuantizedLstm");
  EXPECT_STREQ(NameOf(Op{65}), "Fill");
  EXPECT_STREQ(NameOf(Op{72}), "RoiAlign");
}

// Negative quotients are rounded down, too, not towards 0: -7 / 2 is -4.
TEST(Kernels, QuotientsOfIntegersAreRoundedDown) {
  int32_t a[] = {7, -7, 5, 2147483647}, b[] = {2, 2, -2, -3}, y[4];
  const Tensor x{Type::kInt32, {4}, a}, divisor{Type::kInt32, {4}, b}, result{Type::kInt32, {4}, y};
  Compute({Op::kDiv}, {&x, &divisor}, {&result});
  EXPECT_THAT(y, testing::ElementsAre(3, -4, -3, -715827883));
}

// A cast to integers cuts off fractions, and clamps numbers beyond the range of the type. A cast to
// booleans gives true for every number but 0.
TEST(Kernels, CastsToIntegersCutOffFractionsAndClamp) {
  float a[] = {2.7f, -2.7f, 300, 0.3f};
  int32_t whole[4];
  uint8_t bytes[4], truths[4];
  const Tensor x{Type::kFloat32, {4}, a};
  for (const Tensor& y : {Tensor{Type::kInt32, {4}, whole}, Tensor{Type::kUInt8, {4}, bytes},
                          Tensor{Type::kBool, {4}, truths}}) {
    Compute({Op::kCast}, {&x}, {&y});
  }
  EXPECT_THAT(whole, testing::ElementsAre(2, -2, 300, 0));
  EXPECT_THAT(bytes, testing::ElementsAre(2, 0, 255, 0));
  EXPECT_THAT(truths, testing::Each(1));
}

TEST(Kernels, CastsFromInt8ToUInt8KeepTheBits) {
  int8_t a[] = {-128, -1, 3};
  uint8_t b[3];
  const Tensor x{Type::kInt8, {3}, a}, y{Type::kUInt8, {3}, b};
  Compute({Op::kCast}, {&x}, {&y});
  EXPECT_THAT(b, testing::ElementsAre(128, 255, 3));
}

// A network can keep 8-bit values in the other 8-bit type, with another zero point. Its casts must
// still copy the bits that the values have in the graph.
TEST(Kernels, CastsInANetworkKeepTheBits) {
  const Tensor bytes{Type::kUInt8, {2}}, signedBytes{Type::kInt8, {2}};
  constexpr size_t kInput = 0, kConverted = 1, kFirst = 2, kSecond = 3;
  Graph graph;
  graph.values = {{bytes, Graph::Role::kInput},
                  {signedBytes},
                  {signedBytes, Graph::Role::kOutput},
                  {bytes, Graph::Role::kOutput}};
  graph.nodes = {{{Op::kCast}, {kInput}, {kFirst}},
                 {{Op::kConvert}, {kInput}, {kConverted}},
                 {{Op::kCast}, {kConverted}, {kSecond}}};
  std::string problem;
  const auto network = Network::Create(graph, problem);
  ASSERT_TRUE(network) << problem;
  uint8_t input[] = {17, 100}, second[2];
  int8_t first[2];
  ASSERT_TRUE(network->Bind(kInput, input) && network->Bind(kFirst, first) &&
              network->Bind(kSecond, second) && network->Run());
  EXPECT_THAT(first, testing::ElementsAre(17, 100));
  EXPECT_THAT(second, testing::ElementsAre(17, 100));
}

// Column 22 of 44 lies exactly at column 13 of 26. A rounded ratio would lead to column 12.
TEST(Kernels, AResizeFindsTheNearestColumnExactly) {
  float columns[26], resized[44];
  std::iota(std::begin(columns), std::end(columns), 0);
  const Tensor x{Type::kFloat32, {1, 1, 26, 1}, columns}, y{Type::kFloat32, {1, 1, 44, 1}, resized};
  Compute({Op::kResizeNearest}, {&x}, {&y});
  EXPECT_EQ(resized[21], 12);
  EXPECT_EQ(resized[22], 13);
}

// The operands of a maximum or minimum can have different scales. With a scale of 2, the stored
// numbers {-2, 2, 1} of `b` stand for {-4, 4, 2}. They are compared with both rows of `a`.
TEST(Kernels, MaximumAndMinimumCompareScaledNumbers) {
  int8_t a[] = {-128, -1, 3, 127, 0, 4}, b[] = {-2, 2, 1}, y[6];
  const struct {
    float scale;  // of b; a has a scale of 1
    std::array<int, 6> larger, smaller;
  } cases[] = {{1, {-2, 2, 3, 127, 2, 4}, {-128, -1, 1, -2, 0, 1}},
               {2, {-4, 4, 3, 127, 4, 4}, {-128, -1, 2, -4, 0, 2}}};
  for (const auto& [scale, larger, smaller] : cases) {
    const Tensor x{Type::kInt8, {2, 3}, a}, other{Type::kInt8, {3}, b, scale},
        result{Type::kInt8, {2, 3}, y};
    Compute({Op::kMaximum}, {&x, &other}, {&result});
    EXPECT_THAT(y, testing::ElementsAreArray(larger)) << scale;
    Compute({Op::kMinimum}, {&x, &other}, {&result});
    EXPECT_THAT(y, testing::ElementsAreArray(smaller)) << scale;
  }
}

// These kernels compute several channels at a time, and the last ones one by one. Each channel must
// get the result that it has alone.
TEST(Kernels, ChannelsDontInfluenceEachOther) {
  constexpr int32_t kChannels = 35;  // no multiple of 16, the number that is computed at once
  // An image of 2 x 3 pixels.
  float a[6][kChannels], gammas[kChannels], betas[kChannels];
  for (int32_t i = 0; i < kChannels; ++i) {
    for (int32_t pixel = 0; pixel < 6; ++pixel) a[pixel][i] = std::sin(100 * pixel + i);
    gammas[i] = 1 + i;
    betas[i] = -i;
  }
  const Size window{.width = 2, .height = 2};
  const struct {
    Operation operation;
    int32_t height, width;  // of the result
  } cases[] = {{{Op::kInstanceNorm}, 2, 3},
               {{Op::kL2Pool, {.padding = {.top = 1}, .window = window}}, 2, 2},
               {{Op::kMean, {.dimensions = {1}}}, 1, 3}};
  for (const auto& [operation, height, width] : cases) {
    const bool isNorm = operation.op == Op::kInstanceNorm;
    // Returns the result for an image with this number of channels.
    const auto compute = [&](int32_t channels, float* numbers, float* scales, float* offsets) {
      std::vector<float> result(height * width * channels);
      const Tensor x{Type::kFloat32, {1, 2, 3, channels}, numbers},
          gamma{Type::kFloat32, {channels}, scales}, beta{Type::kFloat32, {channels}, offsets},
          y{Type::kFloat32, {1, height, width, channels}, result.data()};
      const Tensor *const inputs[] = {&x, &gamma, &beta}, *const outputs[] = {&y};
      const Operands operands(inputs, isNorm ? 3 : 1);
      EXPECT_EQ(Check(operation, operands, outputs), nullptr);
      Compute(operation, operands, outputs);
      return result;
    };
    const std::vector<float> all = compute(kChannels, a[0], gammas, betas);
    for (int32_t i = 0; i < kChannels; ++i) {
      float channel[6];
      for (int32_t pixel = 0; pixel < 6; ++pixel) channel[pixel] = a[pixel][i];
      const std::vector<float> alone = compute(1, channel, &gammas[i], &betas[i]);
      for (size_t pixel = 0; pixel < alone.size(); ++pixel) {
        EXPECT_EQ(all[pixel * kChannels + i], alone[pixel]) << NameOf(operation.op) << " " << i;
      }
    }
  }
}

// The image has two pixels with two channels, but neither a batch nor a height.
TEST(Kernels, NormalisedImagesCanLackDimensions) {
  float pixels[] = {1, 3, 5, 7}, one = 1, zero = 0, y[4];
  const Tensor x{Type::kFloat32, {2, 2}, pixels}, gamma{Type::kFloat32, {}, &one},
      beta{Type::kFloat32, {}, &zero}, result{Type::kFloat32, {2, 2}, y};
  const Tensor *const inputs[] = {&x, &gamma, &beta}, *const outputs[] = {&result};
  ASSERT_EQ(Check({Op::kInstanceNorm}, inputs, outputs), nullptr);
  Compute({Op::kInstanceNorm}, inputs, outputs);
  EXPECT_THAT(y, testing::ElementsAre(-1, -1, 1, 1));
}

// Subtracts tensors of different shapes. Where an operand has an extent of 1, or lacks a dimension,
// its elements are repeated. Each element of the operands is derived from its own index. So the
// difference of two elements shows which ones the kernel has combined.
TEST(Kernels, SmallerOperandsAreBroadcast) {
  const struct {
    Shape first, second, result;
  } cases[] = {{{3, 5000}, {3, 1}, {3, 5000}},
               {{4000}, {2, 1}, {2, 4000}},
               {{2, 700, 3}, {3}, {2, 700, 3}},
               {{900, 1, 7}, {1, 5, 1}, {900, 5, 7}},
               {{5, 1, 3, 1, 2}, {4, 1, 6, 1}, {5, 4, 3, 6, 2}},
               {{1}, {}, {1, 3000}},
               {{}, {}, {}}};
  for (const auto& [first, second, result] : cases) {
    // Returns the index of the operand's element that element `i` of the result is computed from.
    const auto getIndex = [&](const Shape& shape, int64_t i) {
      int64_t sum = 0, stride = 1;
      for (size_t k = result.rank(); k-- > 0; i /= result[k]) {
        const size_t missing = result.rank() - shape.rank();
        if (k < missing) continue;
        if (shape[k - missing] > 1) sum += i % result[k] * stride;
        stride *= shape[k - missing];
      }
      return static_cast<float>(sum);
    };
    std::vector<float> a(first.Count()), b(second.Count()), y(result.Count()), expected(y);
    std::iota(a.begin(), a.end(), 0.0f);
    for (size_t i = 0; i < b.size(); ++i) b[i] = i / 16.0f;
    for (size_t i = 0; i < y.size(); ++i)
      expected[i] = getIndex(first, i) - getIndex(second, i) / 16;
    const Tensor x{Type::kFloat32, first, a.data()}, other{Type::kFloat32, second, b.data()},
        difference{Type::kFloat32, result, y.data()};
    Compute({Op::kSub}, {&x, &other}, {&difference});
    EXPECT_TRUE(y == expected) << "the result with " << y.size() << " elements";
  }
}

TEST(Kernels, LookupTakesBytesFromATable) {
  std::array<uint8_t, 256> table;
  for (int i = 0; i < 256; ++i) table[i] = i * i + 3 * i;  // any numbers
  for (int32_t count : {1, 64, 200}) {
    // The results have an additional byte, which the kernel mustn't change: it must stay 77.
    std::vector<uint8_t> bytes(count), results(count + 1, 77), expected(results);
    for (int32_t i = 0; i < count; ++i) expected[i] = table[bytes[i] = 255 - i];
    const Tensor x{Type::kUInt8, {count}, bytes.data()}, all{Type::kUInt8, {256}, table.data()},
        y{Type::kUInt8, {count}, results.data()};
    Compute({Op::kLookup}, {&x, &all}, {&y});
    EXPECT_EQ(results, expected);
  }
}

// A reshape copies 16-bit numbers without rescaling them.
TEST(Kernels, ReshapesOfInt16RefuseAnotherScale) {
  int16_t a[] = {1, 2}, b[2];
  const Tensor x{Type::kInt16, {2}, a, 0.5f}, same{Type::kInt16, {2}, b, 0.5f},
      other{Type::kInt16, {2}, b, 0.25f};
  const Tensor *const input[] = {&x}, *const alike[] = {&same}, *const finer[] = {&other};
  EXPECT_EQ(Check({Op::kReshape}, input, alike), nullptr);
  EXPECT_NE(Check({Op::kReshape}, input, finer), nullptr);
}

// Only filters can have a scale for each channel.
TEST(Kernels, ResultsWithAScaleForEachChannelAreRefused) {
  constexpr float kScales[] = {1, 2};
  const Tensor x{Type::kFloat32, {2}};
  Tensor y{Type::kInt8, {2}};
  const Tensor* const input[] = {&x};
  const Tensor* const output[] = {&y};
  EXPECT_EQ(Check({Op::kConvert}, input, output), nullptr);
  y.scales = kScales;
  EXPECT_NE(Check({Op::kConvert}, input, output), nullptr);
}

TEST(Kernels, TanhIsPreciseForSmallNumbers) {
  float a[] = {-1e-30f, 3e-10f, 9e-5f, 2e-4f, -0.25f, 100}, b[6];
  const Tensor x{Type::kFloat32, {6}, a}, y{Type::kFloat32, {6}, b};
  Compute({Op::kTanh}, {&x}, {&y});
  for (int i = 0; i < 6; ++i) EXPECT_FLOAT_EQ(b[i], std::tanh(a[i]));
  EXPECT_EQ(b[5], 1);
}

TEST(Kernels, LogSoftmaxIsPreciseForVerySmallProbabilities) {
  float a[] = {0, 100}, b[2];
  const Tensor x{Type::kFloat32, {2}, a}, y{Type::kFloat32, {2}, b};
  // `beta` doubles the difference of 100. The probability of the first number is e^-200, which is 0
  // as a float, but its logarithm must be right.
  Compute({Op::kLogSoftmax, {.beta = 2}}, {&x}, {&y});
  EXPECT_THAT(b, testing::ElementsAre(-200, 0));

  // Two equal numbers have a probability of 1/2 each, and ln(1/2) is -0.693.
  a[1] = 0;
  Compute({Op::kLogSoftmax}, {&x}, {&y});
  EXPECT_THAT(b, testing::Each(testing::FloatEq(-0.6931472f)));
}

// XNNPACK adds up the exponentials of all numbers in 32 bits, which so many numbers can exceed.
// Each result is 1 / 3150 here. It is stored as a multiple of 1 / 256, and so rounded to 0.
TEST(Kernels, SoftmaxOfManyEqualNumbersIsRoundedToZero) {
  std::vector<uint8_t> a(3150, 128), b(a);
  const Tensor x{Type::kUInt8, {1, 3150}, a.data()},
      y{Type::kUInt8, {1, 3150}, b.data(), 1 / 256.f};
  const Tensor *const inputs[] = {&x}, *const outputs[] = {&y};
  const Operation softmax{Op::kSoftmax, {.axis = 1}};
  if (const auto fast = XnnOperator::Create(softmax, inputs, outputs)) {
    ASSERT_TRUE(fast->SetUp(nullptr) && fast->Run());
  } else {
    Compute(softmax, inputs, outputs);
  }
  EXPECT_THAT(b, testing::Each(0));
}

// Tools that quantise networks give a channel whose weights are all 0 a tiny scale, which fits its
// bias. XNNPACK must be able to compute such a convolution, too.
TEST(Kernels, ChannelsWithoutWeightsCanBeComputedFast) {
  // An image of one pixel, and a filter with one weight for each of two output channels.
  int8_t pixel[] = {100}, weights[] = {0, 90}, a[2], b[2];
  int32_t sums[] = {1 << 30, -5000};   // the biases
  const float scales[] = {1e-11f, 1};  // of the filter, for each output channel
  const Tensor x{Type::kInt8, {1, 1, 1, 1}, pixel}, bias{Type::kInt32, {2}, sums},
      filter{Type::kInt8, {2, 1, 1, 1}, weights, 1, 0, scales};
  const Tensor fast{Type::kInt8, {1, 1, 1, 2}, a, /*scale=*/100, /*zeroPoint=*/3},
      plain{Type::kInt8, fast.shape, b, /*scale=*/100, /*zeroPoint=*/3};
  const Tensor *const inputs[] = {&x, &filter, &bias}, *const outputs[] = {&fast};
  const auto convolution = XnnOperator::Create({Op::kConv2D}, inputs, outputs);
  ASSERT_TRUE(convolution && convolution->SetUp(nullptr) && convolution->Run());
  Compute({Op::kConv2D}, {&x, &filter, &bias}, {&plain});
  EXPECT_THAT(a, testing::ElementsAreArray(b));
}

// XNNPACK would need gigabytes for the padding of a huge window, and crashes with a huge scale. It
// must still compute windows that are a little larger than the image, since these are common.
TEST(Kernels, XnnpackComputesAllButExtremePools) {
  const struct {
    Op op;
    int32_t window, padding, result;  // the width and height of each; the image has 2 x 2 pixels
    float scale;
    bool isFast;  // whether XNNPACK computes the pool
  } cases[] = {{Op::kMaxPool, 8000, 7999, 2, 1, false},
               {Op::kMaxPool, 13, 6, 2, 1, true},
               {Op::kAveragePool, 2, 0, 1, 3e38f, false}};
  for (const auto& [op, window, padding, result, scale, isFast] : cases) {
    uint8_t pixels[4] = {}, results[4];
    const Tensor x{Type::kUInt8, {1, 2, 2, 1}, pixels, scale},
        y{Type::kUInt8, {1, result, result, 1}, results, scale};
    const Tensor *const inputs[] = {&x}, *const outputs[] = {&y};
    const Attributes attributes{.padding = {.top = padding, .left = padding},
                                .window = {window, window}};
    EXPECT_EQ(XnnOperator::Create({op, attributes}, inputs, outputs) != nullptr, isFast) << window;
  }
}

// XNNPACK lists the pixels of all windows in an image. For windows that join no rows, the list is
// short if each row counts as an image.
TEST(Kernels, PoolsOverWholeRowsNeedLittleMemory) {
  // Each window is a whole row of the image.
  constexpr int32_t kRows = 1 << 14, kColumns = 16;
  std::vector<float> pixels(kRows * kColumns), results(kRows);
  const Tensor x{Type::kFloat32, {1, kRows, kColumns, 1}, pixels.data()},
      y{Type::kFloat32, {1, kRows, 1, 1}, results.data()};
  const Tensor *const inputs[] = {&x}, *const outputs[] = {&y};
  const size_t before = CountAllocatedBytes();
  const Size window{.width = kColumns, .height = 1};
  const auto pool = XnnOperator::Create({Op::kMaxPool, {.window = window}}, inputs, outputs);
  ASSERT_TRUE(pool && pool->SetUp(nullptr) && pool->Run());
  // Less than a byte for each pixel. A list of all pixels would have a pointer for each.
  EXPECT_LT(CountAllocatedBytes() - before, pixels.size());
}

// A recurrent network can be written as a chain of layers that all have the same filter. XNNPACK
// packs filters, and must not keep a copy for each layer. The filter of this test doubles numbers.
TEST(Kernels, LayersWithTheSameFilterShareItsPackedCopy) {
  constexpr int32_t kNumbers = 200, kSteps = 50;
  std::vector<float> ones(kNumbers, 1), zeros(kNumbers), results(kNumbers),
      filter(kNumbers * kNumbers);
  for (int32_t i = 0; i < kNumbers; ++i) filter[i * kNumbers + i] = 2;

  // Build a chain of layers. Each reads the result of the previous one, the filter and the bias.
  constexpr size_t kInput = 0, kFilterValue = 1, kBiasValue = 2;  // indexes in `graph.values`
  const Tensor row{Type::kFloat32, {1, kNumbers}};
  Graph graph;
  graph.values = {{row, Graph::Role::kInput},
                  {{Type::kFloat32, {kNumbers, kNumbers}, filter.data()}, Graph::Role::kConstant},
                  {{Type::kFloat32, {kNumbers}, zeros.data()}, Graph::Role::kConstant}};
  for (size_t last = kInput; graph.nodes.size() < kSteps; last = graph.values.size() - 1) {
    graph.nodes.push_back(
        {{Op::kFullyConnected}, {last, kFilterValue, kBiasValue}, {graph.values.size()}});
    graph.values.push_back({row});
  }
  graph.values.back().role = Graph::Role::kOutput;

  // The network must take less memory than three copies of the filter, although it has 50 layers.
  const size_t before = CountAllocatedBytes();
  std::string problem;
  const auto network = Network::Create(graph, problem);
  ASSERT_TRUE(network) << problem;
  EXPECT_LT(CountAllocatedBytes() - before, 3 * filter.size() * sizeof(float));

  // After 50 layers, which double their input, each 1 has become 2^50.
  ASSERT_TRUE(network->Bind(kInput, ones.data()) &&
              network->Bind(graph.values.size() - 1, results.data()) && network->Run());
  EXPECT_THAT(results, testing::Each(0x1p50f));
}

// Layers that share a packed filter are found by comparing their attributes. A damaged file can
// have NaN as a bound. It is neither less nor greater than any number, so a sorted list takes it
// for equal to all of them.
TEST(Kernels, ALayerWithNaNAsABoundSharesNoFilter) {
  float two = 2, zero = 0, numbers[] = {1, 2, 3}, results[3] = {};
  const Tensor one{Type::kFloat32, {1, 1}}, three{Type::kFloat32, {3, 1}};

  // All three layers double their input, with the same filter. The first one has NaN as a bound.
  // The third one reads three numbers, the others read one.
  enum : size_t { kOneNumber, kThreeNumbers, kTwo, kZero, kFirst, kSecond, kThird };
  Graph graph;
  graph.values = {{one, Graph::Role::kInput},
                  {three, Graph::Role::kInput},
                  {{Type::kFloat32, {1, 1}, &two}, Graph::Role::kConstant},
                  {{Type::kFloat32, {1}, &zero}, Graph::Role::kConstant},
                  {one},
                  {one},
                  {three, Graph::Role::kOutput}};
  graph.nodes = {{{Op::kFullyConnected, {.low = NAN}}, {kOneNumber, kTwo, kZero}, {kFirst}},
                 {{Op::kFullyConnected}, {kOneNumber, kTwo, kZero}, {kSecond}},
                 {{Op::kFullyConnected}, {kThreeNumbers, kTwo, kZero}, {kThird}}};
  std::string problem;
  const auto network = Network::Create(graph, problem);
  ASSERT_TRUE(network) << problem;
  ASSERT_TRUE(network->Bind(kOneNumber, numbers) && network->Bind(kThreeNumbers, numbers) &&
              network->Bind(kThird, results) && network->Run());
  EXPECT_THAT(results, testing::ElementsAre(2, 4, 6));
}

// A sum of so many pixels would overflow 32 bits, or lose digits as a float.
TEST(Kernels, AveragesOfLargeImagesAreExact) {
  constexpr int32_t kHeight = 3000, kWidth = 4000;
  std::vector<uint8_t> bytes(kHeight * kWidth, 200);
  std::vector<float> numbers(bytes.size(), 0.7f);
  // A single result is the average of the whole image. For two results, each window leaves out a
  // column.
  for (const int32_t results : {1, 2}) {
    const Operation pool{Op::kAveragePool, {.window = {kWidth + 1 - results, kHeight}}};
    // Writes the averages of the image `data` to `means`.
    const auto run = [&](Type type, void* data, void* means) {
      const Tensor x{type, {1, kHeight, kWidth, 1}, data}, y{type, {1, 1, results, 1}, means};
      const Tensor *const inputs[] = {&x}, *const outputs[] = {&y};
      EXPECT_EQ(RunOnce(pool, inputs, outputs, Way::kFast), nullptr);
    };
    uint8_t byte[2];
    float number[2];
    run(Type::kUInt8, bytes.data(), byte);
    run(Type::kFloat32, numbers.data(), number);
    EXPECT_EQ(byte[0], 200);
    EXPECT_FLOAT_EQ(number[0], 0.7f);
  }
}

// A page of memory that is followed by an inaccessible one, so that reading or writing behind its
// end ends the process.
class LastPage {
 public:
  LastPage()
      : pages_(static_cast<std::byte*>(
            mmap(nullptr, 2 * kSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0))) {
    mprotect(pages_ + kSize, kSize, PROT_NONE);
  }
  ~LastPage() { munmap(pages_, 2 * kSize); }
  // Returns the address of the page's last `bytes` bytes.
  void* GetLast(size_t bytes) const { return pages_ + kSize - bytes; }

 private:
  static inline const size_t kSize = getpagesize();
  std::byte* pages_;
};

// XNNPACK must agree with the plain kernels, also where that takes special care: with bounds that
// its operators don't have, with very different scales, with windows that reach over both edges of
// an image, and if the page behind an operand is inaccessible.
TEST(Kernels, FastAndPlainKernelsAgree) {
  const Shape image = {2, 3, 14, 9};  // batch, height, width, channels
  const Shape means = {2, 1, 1, 9};   // a pixel for each image
  const Attributes bounds{.low = -0.25f, .high = 0.5f};
  Attributes whole = bounds;
  whole.window = {.width = 14, .height = 3};  // covers the whole image
  // The second of three windows begins a row above the image, and ends a row below it.
  const Attributes overBothEdges{.padding = {.top = 3, .bottom = 3},
                                 .stride = {.width = 1, .height = 2},
                                 .window = {.width = 1, .height = 5}};
  // As 8-bit numbers, both bounds are the same.
  const Attributes oneValue{.padding = {.top = 0, .bottom = 1},
                            .window = {.width = 1, .height = 2},
                            .low = 3,
                            .high = 3.001f};
  const struct {
    Operation operation;
    std::vector<Shape> inputs;  // for operations with a filter: image, filter, bias
    Shape result;
    float scale = 1.0f / 128;  // of the result
  } cases[] = {{{Op::kAdd, bounds}, {image, image}, image},
               {{Op::kMul, bounds}, {image, image}, image},
               {{Op::kAdd}, {image, image}, image, 1e-6f},
               {{Op::kSub}, {image, image}, image, 1000},
               {{Op::kMul}, {image, image}, image, 1e-6f},
               {{Op::kAveragePool, whole}, {image}, means},
               {{Op::kAveragePool, overBothEdges}, {image}, image},
               {{Op::kMaxPool, whole}, {image}, means},
               {{Op::kMaxPool, oneValue}, {image}, image},
               {{Op::kFullyConnected, bounds}, {image, {2, 27}, {2}}, {28, 2}},
               {{Op::kConv2D}, {image, {2, 1, 14, 9}, {2}}, {2, 3, 1, 2}},
               {{Op::kTransposeConv2D, {.groups = 3}}, {image, {6, 1, 1, 3}, {6}}, {2, 3, 14, 6}}};
  const LastPage pages[4];
  for (const auto& [operation, shapes, result, scale] : cases) {
    for (const Type type : {Type::kFloat32, Type::kUInt8, Type::kInt8}) {
      const int32_t zero = type == Type::kUInt8 ? 128 : 0;
      // Fill the inputs with a sine, and a bias with zeros. Each ends with a page of its own.
      std::deque<Tensor> tensors;
      std::vector<const Tensor*> inputs;
      for (const Shape& shape : shapes) {
        Tensor& x = tensors.emplace_back(Tensor{type, shape, nullptr, 1.0f / 128, zero});
        const bool isBias = shape.rank() == 1;
        if (isBias && type != Type::kFloat32) x = {Type::kInt32, shape};
        x.data = pages[inputs.size()].GetLast(x.Bytes());
        inputs.push_back(&x);
        std::vector<float> waves(x.Count());
        for (size_t i = 0; i < waves.size(); ++i) waves[i] = std::sin(static_cast<float>(i));
        const Tensor numbers{Type::kFloat32, shape, waves.data()};
        if (isBias) {
          std::memset(x.data, 0, x.Bytes());
        } else {
          Compute({Op::kConvert}, {&numbers}, {&x});
        }
      }

      // Computes the operation with XNNPACK or with the plain kernel. Returns the result as floats.
      const auto run = [&](Way way) {
        const Tensor y{type, result, pages[3].GetLast(result.Count() * SizeOf(type)), scale, zero};
        const Tensor* const outputs[] = {&y};
        EXPECT_EQ(RunOnce(operation, inputs, outputs, way), nullptr);
        std::vector<float> numbers(y.Count());
        const Tensor all{Type::kFloat32, result, numbers.data()};
        Compute({Op::kConvert}, {&y}, {&all});
        return numbers;
      };
      // Quantised results are stored in steps of `scale`, and may differ by one step.
      const float tolerance = type == Type::kFloat32 ? 1e-5f : 1.01f * scale;
      EXPECT_THAT(run(Way::kFast),
                  testing::Pointwise(testing::FloatNear(tolerance), run(Way::kPlain)))
          << NameOf(operation.op) << " to " << scale << ", type " << static_cast<int>(type);
    }
  }
}

// A transposed convolution multiplies each pixel by the whole filter once, whatever its stride is.
TEST(Kernels, EstimatesOneIterationForEachPixelAndWeightOfATransposedConvolution) {
  const Tensor image{Type::kUInt8, {1, 135, 240, 21}}, filter{Type::kUInt8, {21, 16, 16, 21}},
      bias{Type::kInt32, {21}}, result{Type::kUInt8, {1, 1080, 1920, 21}};
  const Tensor *const inputs[] = {&image, &filter, &bias}, *const outputs[] = {&result};
  EXPECT_EQ(EstimateIterations({Op::kTransposeConv2D, {.stride = {8, 8}}}, inputs, outputs),
            int64_t{135} * 240 * filter.Count());
}

// kRoiAlign takes samples in each cell of a box. An operation can give their number along the width
// of a cell, and leave the number along its height to the kernel by a 0. Both are at most 32767, so
// that 2^30 results take nearly 2^60 iterations. With as many samples as the image has rows, the
// estimate would exceed 64 bits.
TEST(Kernels, EstimatesTheIterationsOfAHugeRoiAlignWithoutOverflow) {
  constexpr int32_t kRows = 1 << 30;
  const Tensor image{Type::kUInt8, {1, kRows, 1, 1}}, boxes{Type::kFloat32, {kRows, 4}},
      imageIndexes{Type::kInt32, {kRows}}, result{Type::kUInt8, {kRows, 1, 1, 1}};
  const Tensor *const inputs[] = {&image, &boxes, &imageIndexes}, *const outputs[] = {&result};
  const Operation operation = {Op::kRoiAlign, {.window = {.width = 32767, .height = 0}}};
  EXPECT_GT(EstimateIterations(operation, inputs, outputs), int64_t{1} << 59);
}

}  // namespace
}  // namespace quiren::kernels
