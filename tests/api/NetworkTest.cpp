#include <gmock/gmock.h>
#include <malloc.h>

#include <algorithm>
#include <array>
#include <numeric>
#include <thread>

#include "api/Registrations.h"
#include "qir/Float16.h"
#include "tests/api/SmallModels.h"
#include "tests/api/Surroundings.h"
#include "tests/api/mapping/TestModel.h"
#include "tests/support/SecondProcess.h"

// Tests whole networks, from the caller's description to the numbers in the caller's buffers.

namespace quiren::test {
namespace {

using testing::Each;
using testing::ElementsAre;

// Bind `values` to an input or output of the execution, and return the interface's result code.
template <typename T>
int SetInput(const ExecutionPtr& execution, int32_t index, const T& values) {
  return QuirenExecution_setInput(execution.get(), index, nullptr, std::data(values),
                                  std::size(values) * sizeof(values[0]));
}
template <typename T>
int SetOutput(const ExecutionPtr& execution, int32_t index, T& values) {
  return QuirenExecution_setOutput(execution.get(), index, nullptr, std::data(values),
                                   std::size(values) * sizeof(values[0]));
}

TEST(Network, CastsToHalfPrecision) {
  const ModelPtr model = MakeCastModel();
  const CompilationPtr compilation = Create(model);
  ASSERT_EQ(QuirenCompilation_finish(compilation.get()), 0);
  const ExecutionPtr execution = Start(compilation);
  const std::array input = {1.0f, -2.0f, 0.5f, 65504.0f};
  std::array<uint16_t, 4> output = {};
  ASSERT_EQ(SetInput(execution, 0, input), 0);
  ASSERT_EQ(SetOutput(execution, 0, output), 0);
  ASSERT_EQ(QuirenExecution_compute(execution.get()), 0);
  // The bits of the four inputs in half precision. 65504 is the largest number that it has.
  EXPECT_THAT(output, ElementsAre(0x3C00, 0xC000, 0x3800, 0x7BFF));
}

TEST(Network, RunsWithAnyBatchIfTheBatchIsDynamic) {
  const ModelPtr model = MakeCastModel(/*batch=*/0);  // 0 stands for a dynamic batch
  const CompilationPtr compilation = Create(model);
  ASSERT_EQ(QuirenCompilation_finish(compilation.get()), 0);
  const ExecutionPtr execution = Start(compilation);
  const std::vector<float> input(4 * 5, 1.0f);  // up to five images, which have four pixels each
  // The caller must say how many images there are.
  EXPECT_EQ(SetInput(execution, 0, input), QUIREN_BAD_DATA);
  for (const uint32_t batch : {3, 5, 1}) {
    const uint32_t dims[] = {batch, 2, 2, 1};
    const QuirenOperandType type = {QUIREN_TENSOR_FLOAT32, 4, dims, 0, 0};
    std::vector<uint16_t> output(4 * 5);
    const size_t length = 4 * sizeof(float) * batch;
    ASSERT_EQ(QuirenExecution_setInput(execution.get(), 0, &type, input.data(), length), 0);
    ASSERT_EQ(SetOutput(execution, 0, output), 0);
    ASSERT_EQ(QuirenExecution_compute(execution.get()), 0);
    EXPECT_EQ(std::ranges::count(output, 0x3C00), 4 * batch);  // 0x3C00 is 1 in half precision

    // The output has the batch of the input.
    uint32_t rank = 0, outputDims[4] = {};
    EXPECT_EQ(QuirenExecution_getOutputOperandRank(execution.get(), 0, &rank), 0);
    EXPECT_EQ(rank, 4u);
    EXPECT_EQ(QuirenExecution_getOutputOperandDimensions(execution.get(), 0, outputDims), 0);
    EXPECT_THAT(outputDims, ElementsAre(batch, 2, 2, 1));
  }
}

using Bytes = std::vector<uint8_t>;

// Networks that QuirenModel_getSupportedOperations calls supported must compile and run at every
// level of optimisation. The parameter is the level.
class LevelsTest : public testing::TestWithParam<const char*> {
 protected:
  // Finishes the model, with operand `x` as its input and `y` as its output. Both of its operations
  // have to be supported. Then compiles and runs it, and compares the output with `expected`.
  static void Run(TestModel& model, uint32_t x, const Bytes& input, uint32_t y,
                  const std::vector<float>& expected) {
    QuirenModel_identifyInputsAndOutputs(&model.model, 1, &x, 1, &y);
    ASSERT_EQ(QuirenModel_finish(&model.model), 0);
    bool supported[2] = {};
    EXPECT_EQ(QuirenModel_getSupportedOperations(&model.model, supported, 2), 0);
    EXPECT_TRUE(supported[0] && supported[1]);
    const CompilationPtr compilation = Create(&model.model);
    QuirenCompilation_setOptimizationString(compilation.get(), GetParam());
    ASSERT_EQ(QuirenCompilation_finish(compilation.get()), 0);
    const ExecutionPtr execution = Start(compilation);
    ASSERT_TRUE(execution);
    EXPECT_EQ(Infer(execution, {input}, {ToValue(expected)}), Buffers{ToValue(expected)});
  }
};

// The CPU needs constant slopes, so the compiler has to compute them itself.
TEST_P(LevelsTest, ComputeConstantsThatATargetNeeds) {
  const Machine machine(R"({"devices": {"NEON": {}}})");
  RegisterAll();
  const TestOperand slopes = {QUIREN_TENSOR_FLOAT32, {4}, ToValue<float>({-3, -2, -1, 0})};
  TestModel model(QUIREN_ABS, {slopes}, std::vector<Dimensions>{{4}});
  // The slopes are the absolute values 3, 2, 1 and 0 (operand 1). PRELU multiplies negative numbers
  // by their slope.
  const uint32_t operands[] = {model.Add(X({1, 4})), 1}, result = model.Add(X({1, 4}));
  QuirenModel_addOperation(&model.model, QUIREN_PRELU, 2, operands, 1, &result);
  Run(model, operands[0], ToValue<float>({-2, -1, 0, 1}), result, {-6, -2, 0, 1});
}

TEST_P(LevelsTest, LeaveOutAnOperationWhoseResultNobodyReads) {
  const Machine machine(R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
                            "devices": {"NEON": {}, "ZUNA": {"version": 3000000}}})");
  RegisterAll();
  const TestOperand bytes = {
      QUIREN_TENSOR_QUANT8_ASYMM, {1, 4}, {}, /*isInput=*/false, /*scale=*/0.5f};
  TestModel model(QUIREN_DEQUANTIZE, {bytes}, std::vector<Dimensions>{{1, 4}});
  const uint32_t x = 0, floats = 1, unread = model.Add(bytes);
  QuirenModel_addOperation(&model.model, QUIREN_RELU, 1, &x, 1, &unread);
  Run(model, x, {1, 2, 3, 4}, floats, {0.5f, 1, 1.5f, 2});
}

// ZUNA can't run the reshape of so many rows. It can only run the fully connected layer without it.
TEST_P(LevelsTest, RunAFullyConnectedLayerForManyImages) {
  const Machine machine(R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
                            "devices": {"ZUNA": {"version": 3000000}}})");
  RegisterAll();

  // There are 300 images with 300 numbers each, and 16 results for each image. All numbers are 0.
  constexpr int32_t kHalves = QUIREN_TENSOR_FLOAT16;
  constexpr size_t kHalfSize = 2;  // bytes
  const std::vector<TestOperand> operands = {X({300, 300, 1, 1}, kHalves),
                                             {kHalves, {16, 300}, Bytes(16 * 300 * kHalfSize)},
                                             {kHalves, {16}, Bytes(16 * kHalfSize)},
                                             I(0)};
  const TestOperand rows = {kHalves, {300, 16}};
  TestModel model(QUIREN_FULLY_CONNECTED, operands, std::vector{rows});
  const uint32_t sums = 4, result = model.Add(rows);
  QuirenModel_addOperation(&model.model, QUIREN_RELU, 1, &sums, 1, &result);
  // The results are in half precision, so two of them are as long as a float.
  Run(model, /*x=*/0, Bytes(300 * 300 * kHalfSize), result, std::vector<float>(300 * 16 / 2));
}

// The CPU only transposes tensors with four dimensions, so the compiler has to transpose the
// weights.
TEST_P(LevelsTest, TransposeConstantWeights) {
  const Machine machine(R"({"devices": {"NEON": {}}})");
  RegisterAll();
  const TestOperand weights = {QUIREN_TENSOR_FLOAT32, {2, 3}, ToValue<float>({1, 2, 3, 4, 5, 6})};
  TestModel model(QUIREN_TRANSPOSE, {weights, Ints({1, 0})}, std::vector<Dimensions>{{3, 2}});
  const uint32_t x = model.Add(X({1, 2}));
  const TestOperand bias = {QUIREN_TENSOR_FLOAT32, {3}, ToValue<float>({0, 0, 7})};
  const uint32_t operands[] = {x, 2, model.Add(bias), model.Add(I(0))},
                 result = model.Add(X({1, 3}));
  QuirenModel_addOperation(&model.model, QUIREN_FULLY_CONNECTED, 4, operands, 1, &result);
  // 1 * {1, 2, 3} + 10 * {4, 5, 6} + {0, 0, 7}
  Run(model, x, ToValue<float>({1, 10}), result, {41, 52, 70});
}

// Converters make weights with a scale for each output. The CPU only supports these in
// convolutions, so the fully connected layer has to become one.
TEST_P(LevelsTest, TurnAFullyConnectedLayerIntoAConvolution) {
  const Machine machine(R"({"devices": {"NEON": {}}})");
  RegisterAll();
  const auto makeBytes = [](const Dimensions& dimensions) -> TestOperand {
    return {QUIREN_TENSOR_QUANT8_ASYMM_SIGNED,
            dimensions,
            {},
            /*isInput=*/false,
            /*scale=*/0.5f,
            /*zeroPoint=*/-1};
  };
  const TestOperand weights = {QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL, {3, 2}, {1, 2, 3, 4, 5, 6}};
  TestModel model(QUIREN_FULLY_CONNECTED,
                  {makeBytes({2, 1, 2}), weights, Ints({0, 4, 8}), I(QUIREN_FUSED_RELU)},
                  std::vector{makeBytes({2, 3})});
  const float scales[] = {1, 0.5f, 0.25f};
  const QuirenSymmPerChannelQuantParams params = {/*channelDim=*/0, /*scaleCount=*/3, scales};
  ASSERT_EQ(QuirenModel_setOperandSymmPerChannelQuantParams(&model.model, 1, &params), 0);
  const uint32_t sums = 4, result = model.Add(X({2, 3}));
  QuirenModel_addOperation(&model.model, QUIREN_DEQUANTIZE, 1, &sums, 1, &result);

  // The bytes stand for the inputs {1, 2} and {0, -2}. With their scales, the weights are {1, 2},
  // {1.5, 2} and {1.25, 1.5}, and the bias is {0, 1, 1}. For the first input, the sums are 5, 6.5
  // and 5.25. The results are multiples of 0.5, so 5.25 is rounded to 5. For the second input, all
  // sums are negative, and ReLU makes them 0.
  Run(model, /*x=*/0, {1, 3, 0xFF, 0xFB}, result, {5, 6.5f, 5, 0, 0, 0});
}

INSTANTIATE_TEST_SUITE_P(, LevelsTest, testing::Values("--opt=0", "--opt=1", "--opt=2", "--opt=3"));

// The first operation reads only constants, so the CPU could compute it during the compilation. But
// then the second one would read only constants, which the vision DSP doesn't support, and the CPU
// doesn't support the second one at all.
TEST(Network, KeepsALayerIfTheNextOneNeedsAnInputThatIsntConstant) {
  const Machine machine(R"({"devices": {"NEON": {}, "VPU": {"version": 2000000}}})");
  RegisterAll();

  // The model computes topK(relu({1, 4, 3, 2}), 2), which is {4, 3}, and adds its input.
  const auto bytes = [](Dimensions dimensions, Bytes value = {}) {
    return TestOperand{QUIREN_TENSOR_QUANT8_ASYMM, std::move(dimensions), std::move(value), false,
                       1};
  };
  TestModel model(QUIREN_RELU, {bytes({1, 4}, {1, 4, 3, 2})}, std::vector{bytes({1, 4})});
  const uint32_t sorted[] = {1, model.Add(I(2))};  // the output of RELU, and k
  const uint32_t found[] = {model.Add(bytes({1, 2})), model.Add({QUIREN_TENSOR_INT32, {1, 2}})};
  QuirenModel_addOperation(&model.model, QUIREN_TOPK_V2, 2, sorted, 2, found);
  const uint32_t added[] = {model.Add(bytes({1, 2})), found[0], model.Add(I(0))};
  const uint32_t result = model.Add(bytes({1, 2}));
  QuirenModel_addOperation(&model.model, QUIREN_ADD, 3, added, 1, &result);
  QuirenModel_identifyInputsAndOutputs(&model.model, 1, &added[0], 1, &result);
  ASSERT_EQ(QuirenModel_finish(&model.model), 0);
  const CompilationPtr compilation = Create(&model.model);
  ASSERT_EQ(QuirenCompilation_finish(compilation.get()), 0);
  EXPECT_EQ(Infer(Start(compilation), /*inputs=*/{{1, 1}}, /*outputs=*/{{5, 4}}),
            (Buffers{{5, 4}}));
}

// The network returns its second input if the first one is 1, and its third input if the first one
// is 0.
TEST(Network, TakesOneOfTwoBranches) {
  const ChoiceModel choice;
  const CompilationPtr compilation = Create(choice.model);
  ASSERT_EQ(QuirenCompilation_finish(compilation.get()), 0);
  const ExecutionPtr execution = Start(compilation);
  for (const Bits& values : {Bits{0, 1}, Bits{1, 0}}) {
    EXPECT_THAT(Compute(execution, {1, values[0], values[1]}, /*outputCount=*/1),
                ElementsAre(values[0]));
    EXPECT_THAT(Compute(execution, {0, values[0], values[1]}, /*outputCount=*/1),
                ElementsAre(values[1]));
  }
}

// The interpreter has no arithmetic to count with. So the loop has a row of flags as its state,
// which each round moves forward by one place. It ends when the first flag isn't set.
TEST(Network, LoopsAsOftenAsItsConditionSays) {
  // The condition returns flag 0. In the loop's body, each flag becomes the one behind it. The last
  // one stays.
  constexpr uint32_t kPlaces = 16;
  std::vector<uint32_t> places(kPlaces), neighbours;
  std::iota(places.begin(), places.end(), 0);
  neighbours.assign(places.begin() + 1, places.end());
  neighbours.push_back(kPlaces - 1);
  const ModelPtr condition = Sketch(kPlaces).Finish({0}), body = Sketch(kPlaces).Finish(neighbours);

  // The loop gets the two models and all flags.
  Sketch sketch(kPlaces);
  std::vector<uint32_t> operands = {sketch.AddModel(condition), sketch.AddModel(body)};
  operands.insert(operands.end(), places.begin(), places.end());
  const ModelPtr model = sketch.Finish(sketch.AddOperation(QUIREN_WHILE, operands, kPlaces));
  const CompilationPtr compilation = Create(model);
  ASSERT_EQ(QuirenCompilation_finish(compilation.get()), 0);
  const ExecutionPtr execution = Start(compilation);

  // The state begins with a 1 for each round. The 0 behind them ends the loop, and must then be the
  // first flag.
  for (const size_t rounds : {0, 1, 2, 3, 10}) {
    Bits state(rounds, 1);
    for (const uint8_t value : {0, 1, 1, 0, 1}) state.push_back(value);
    state.resize(kPlaces);
    Bits expected(state.begin() + rounds, state.end());
    expected.resize(kPlaces, state.back());
    EXPECT_EQ(Compute(execution, state, kPlaces), expected) << rounds;
  }
}

TEST(Network, ExecutionsOfOneCompilationKeepTheirOwnBuffers) {
  const ModelPtr model = MakeCastModel();
  const CompilationPtr compilation = Create(model);
  ASSERT_EQ(QuirenCompilation_finish(compilation.get()), 0);
  const ExecutionPtr one = Start(compilation), two = Start(compilation);
  std::array inputs = {std::array{1.0f, 1.0f, 1.0f, 1.0f}, std::array{2.0f, 2.0f, 2.0f, 2.0f}};
  std::array<std::array<uint16_t, 4>, 2> outputs;
  ASSERT_EQ(SetInput(one, 0, inputs[1]), 0);  // the last one set counts
  ASSERT_EQ(SetInput(one, 0, inputs[0]), 0);
  ASSERT_EQ(SetInput(two, 0, inputs[1]), 0);
  ASSERT_EQ(SetOutput(one, 0, outputs[0]), 0);
  ASSERT_EQ(SetOutput(two, 0, outputs[1]), 0);

  // In half precision, 1 is 0x3C00, and 2 is 0x4000. Each execution writes only its own output.
  for (int i = 0; i < 3; ++i) {
    outputs = {};
    ASSERT_EQ(QuirenExecution_compute(two.get()), 0);
    EXPECT_THAT(outputs, ElementsAre(Each(0), Each(0x4000)));
    ASSERT_EQ(QuirenExecution_compute(one.get()), 0);
    EXPECT_THAT(outputs, ElementsAre(Each(0x3C00), Each(0x4000)));
  }
}

TEST(Network, AnInputNeedsAValueWhereSomethingReadsIt) {
  // The model has two inputs. It returns the first one, and doesn't read the second one.
  const ModelPtr model = Sketch(/*inputCount=*/2).Finish(/*outputs=*/{0});
  const CompilationPtr compilation = Create(model);
  ASSERT_EQ(QuirenCompilation_finish(compilation.get()), 0);
  const ExecutionPtr execution = Start(compilation);
  const auto setNone = [&execution](int32_t index) {
    return QuirenExecution_setInput(execution.get(), index, nullptr, nullptr, 0);
  };
  const std::array<uint8_t, 1> input = {1};
  std::array<uint8_t, 1> output = {};
  ASSERT_EQ(SetInput(execution, 0, input) + setNone(1) + SetOutput(execution, 0, output), 0);
  EXPECT_EQ(QuirenExecution_compute(execution.get()), 0);
  EXPECT_THAT(output, ElementsAre(1));

  ASSERT_EQ(setNone(0), 0);
  EXPECT_EQ(QuirenExecution_compute(execution.get()), QUIREN_BAD_DATA);
}

// Each thread casts its own numbers to half precision, where -1 is 0xBC00.
TEST(Network, ThreadsDontDisturbEachOther) {
  std::vector<std::thread> threads;
  for (int t = 0; t < 8; ++t) {
    threads.emplace_back([t] {
      const ModelPtr model = MakeCastModel();
      const CompilationPtr compilation = Create(model);
      ASSERT_EQ(QuirenCompilation_finish(compilation.get()), 0);
      const ExecutionPtr execution = Start(compilation);
      for (int i = 0; i < 1000; ++i) {
        const std::array input = {float(t), float(i), -1.0f, 0.0f};
        std::array<uint16_t, 4> output = {};
        ASSERT_EQ(SetInput(execution, 0, input), 0);
        ASSERT_EQ(SetOutput(execution, 0, output), 0);
        ASSERT_EQ(QuirenExecution_compute(execution.get()), 0);
        ASSERT_THAT(output, ElementsAre(Float16::FromFloat(t), Float16::FromFloat(i), 0xBC00, 0));
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

// Returns whether the heap maps a block of this size from the system, and thus returns it there
// when it is freed.
bool IsMapped(size_t size) {
  const size_t before = mallinfo2().hblkhd;
  void* volatile block = std::malloc(size);
  const bool isMapped = mallinfo2().hblkhd > before;
  std::free(block);
  return isMapped;
}

// If the library freed a large block of the heap, the heap would from then on keep blocks of this
// size, also those of the caller.
//
// The network has a constant of 12 MB. The first call of IsMapped frees a block of 4 MB itself, so
// the heap may then keep blocks of this size. So the second call asks for 8 MB.
//
// Disabled because it needs a process whose heap no other test has changed. The next test runs it
// in one.
TEST(Network, DISABLED_LeavesTheHeapAsItWas) {
  constexpr size_t kMegabyte = 1 << 20;
  const bool wasMapped = IsMapped(4 * kMegabyte);
  static float numbers[3 << 20];  // not from the heap
  numbers[0] = 1;
  const Machine machine(R"({"devices": {"NEON": {}}})");
  RegisterAll();
  const Dimensions dims = {1, std::size(numbers)};
  TestModel network(QUIREN_MAXIMUM, {X(dims), {QUIREN_TENSOR_FLOAT32, dims}}, {dims});
  QuirenModel_setOperandValue(&network.model, 1, numbers, sizeof numbers);
  network.Finish();
  {
    const CompilationPtr compilation = Create(&network.model);
    ASSERT_EQ(QuirenCompilation_finish(compilation.get()), 0);
  }
  EXPECT_EQ(IsMapped(8 * kMegabyte), wasMapped);
}
TEST(Network, LeavesTheHeapAsItWas) {
  EXPECT_TRUE(PassInSecondProcess("Network.DISABLED_LeavesTheHeapAsItWas"));
}

// Compiling must also work where the platform has a table of frequencies, which the compiler gets,
// but doesn't use yet.
TEST(Network, RunsWhereFrequenciesAreKnown) {
  const Variable table("QUIREN_HOST_HMP_CONFIG", "a table");
  EXPECT_TRUE(PassInSecondProcess("Network.CastsToHalfPrecision"));
}

}  // namespace
}  // namespace quiren::test
