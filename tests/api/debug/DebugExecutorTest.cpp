#include <gmock/gmock.h>
#include <unistd.h>

#include <array>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <set>

#include "api/Registrations.h"
#include "api/debug/DebugConfig.h"
#include "api/debug/DebugReport.h"
#include "host/platform/LogRecords.h"
#include "tests/api/SmallModels.h"
#include "tests/api/Surroundings.h"
#include "tests/api/mapping/TestModel.h"
#include "tests/support/CallerNetwork.h"
#include "tests/support/HardwareBuffer.h"
#include "tests/support/SecondProcess.h"

namespace quiren::test {
namespace {

namespace fs = std::filesystem;
using testing::Contains;
using testing::ElementsAre;
using testing::FloatNear;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::Pointwise;

std::string ReadFile(const fs::path& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator(file), {}};
}

// Tests compilations for debugging. They run a network layer by layer, and write a report about
// each run into a folder of its own. A config.json from such a report can change the next run.
class DebugExecutorTest : public testing::Test {
 protected:
  DebugExecutorTest() { fs::create_directories(directory); }
  ~DebugExecutorTest() override { fs::remove_all(directory); }

  // Returns a finished compilation for debugging, which writes its reports into `directory`.
  CompilationPtr Compile(QuirenModel* model, const char* options = "") {
    EXPECT_EQ(QuirenDebug_setReportPath(model, directory.c_str()), 0);
    QuirenCompilation* compilation = nullptr;
    EXPECT_EQ(QuirenCompilation_createForDebug(model, &compilation), 0);
    EXPECT_EQ(QuirenCompilation_setOptimizationString(compilation, options), 0);
    EXPECT_EQ(QuirenCompilation_finish(compilation), 0);
    return CompilationPtr(compilation);
  }

  // Returns the folder with the report of the run since the last call.
  fs::path TakeRun() {
    fs::path run;
    for (const auto& entry : fs::directory_iterator(directory)) {
      if (entry.is_directory() && runs.insert(entry.path()).second) run = entry.path();
    }
    return run;
  }

  std::string directory = testing::TempDir() + "quiren-debug-" + std::to_string(getpid()) + "/";
  std::set<fs::path> runs;  // the folders that TakeRun has returned
};

// Runs a network three times: layer by layer, with a changed configuration, and as a whole. The
// results must always be those of a run without debugging.
TEST_F(DebugExecutorTest, ReportsEveryLayerAndCanBeSteeredByTheReport) {
  const CallerNetwork network;
  const std::vector<float> expected = network.Run("neon");
  const CompilationPtr compilation = Compile(network.GetModel());
  const auto isExpected = Pointwise(FloatNear(1e-5f), expected);
  EXPECT_THAT(CallerNetwork::Compute(compilation.get()), isExpected);

  // The report has a row for each layer, with its number, its target and a link to its result. It
  // also has the output of the network, whose number is 10000.
  fs::path run = TakeRun();
  EXPECT_THAT(ReadFile(run / "summary.html"), HasSubstr(R"(<tr>
<th>00002</th>
<th>MaxPool2DLayer</th>
<th>NEON</th>
<th><a href="result/00002_MaxPool2DLayer_0">MaxPool2DLayer_result_0 </a></th></tr>
)"));
  EXPECT_THAT(ReadFile(run / "result/10000_OutputLayer_0"),
              testing::StartsWith("Layer Name:OutputLayer\nTarget Name:N/A\nResult[0]: "));

  // Run again with a changed configuration: one layer has another target, which doesn't exist, and
  // the results are stored as bytes. The report must show in red that the layer ran elsewhere.
  // The numbers are the lengths of the texts that are replaced.
  std::string config = ReadFile(run / "config.json");
  config.replace(config.find("\"normal\""), 8, "\"binary\"");
  config.replace(config.find("NEON", config.find("MaxPool2DLayer")), 4, "GIMP");
  std::ofstream(directory + "config.json") << config;
  EXPECT_THAT(CallerNetwork::Compute(compilation.get()), isExpected);
  run = TakeRun();
  EXPECT_THAT(ReadFile(run / "summary.html"),
              HasSubstr("<th>MaxPool2DLayer</th>\n<th><font color = red>NEON</font></th>"));
  std::vector<float> result(10);
  const std::string bytes = ReadFile(run / "result/10000_OutputLayer_0");
  ASSERT_EQ(bytes.size(), result.size() * sizeof(float));
  std::memcpy(result.data(), bytes.data(), bytes.size());
  EXPECT_THAT(result, isExpected);

  // Run the compiled network as usual, not layer by layer. The report then has no layers.
  config = ReadFile(run / "config.json");
  config.replace(config.find("\"debug\""), 7, "\"normal\"");
  std::ofstream(directory + "config.json") << config;
  EXPECT_THAT(CallerNetwork::Compute(compilation.get()), isExpected);
  run = TakeRun();
  EXPECT_THAT(ReadFile(run / "summary.html"), Not(HasSubstr("Conv2DLayer")));

  // The configuration in this report only lists the network's output. If it is used for another
  // run, the output mustn't count as a layer.
  std::ofstream(directory + "config.json") << ReadFile(run / "config.json");
  EXPECT_THAT(DebugConfig::Load(directory).layers, IsEmpty());
}

// Runs the same execution several times, and changes its input and output in between. The model
// casts images of four floats to half precision.
TEST_F(DebugExecutorTest, EveryRunUsesThePresentBuffers) {
  const ModelPtr model = MakeCastModel(/*batch=*/0);  // dynamic
  const CompilationPtr compilation = Compile(model.get());
  const ExecutionPtr execution = Start(compilation);
  std::vector<float> input;

  // Without an input, the run fails. 5 is QUIREN_OP_FAILED.
  std::vector<uint16_t> output(8);  // room for two images
  ASSERT_EQ(QuirenExecution_setOutput(execution.get(), 0, nullptr, output.data(), 16), 0);
  host::TakeLogRecords();
  EXPECT_EQ(QuirenExecution_compute(execution.get()), QUIREN_OP_FAILED);
  EXPECT_THAT(host::TakeLogTexts(), Contains("ERROR: [DebugExecutor] StartCompute fail: 5"));

  // Run two images, whose elements are all 2, and then a single one, whose elements are 1. In half
  // precision, 0x4000 is 2, and 0x3C00 is 1. The second run only writes the first four elements, so
  // the last one stays 2.
  for (const uint32_t batch : {2, 1}) {
    input.assign(4 * batch, batch);
    const uint32_t dims[] = {batch, 2, 2, 1};
    const QuirenOperandType type = {QUIREN_TENSOR_FLOAT32, 4, dims, 0, 0};
    ASSERT_EQ(QuirenExecution_setInput(execution.get(), 0, &type, input.data(), 16 * batch), 0);
    ASSERT_EQ(QuirenExecution_compute(execution.get()), 0);
    uint32_t outputDims[4] = {};
    EXPECT_EQ(QuirenExecution_getOutputOperandDimensions(execution.get(), 0, outputDims), 0);
    EXPECT_THAT(outputDims, ElementsAre(batch, 2, 2, 1));
    EXPECT_EQ(output[0], batch == 2 ? 0x4000 : 0x3C00);
    EXPECT_EQ(output[7], 0x4000);
  }

  // An image needs 8 bytes of output, so 7 are too few.
  ASSERT_EQ(QuirenExecution_setOutput(execution.get(), 0, nullptr, output.data(), 7), 0);
  EXPECT_EQ(QuirenExecution_compute(execution.get()), QUIREN_OUTPUT_INSUFFICIENT_SIZE);
  ASSERT_EQ(QuirenExecution_setOutput(execution.get(), 0, nullptr, output.data(), 16), 0);

  // Debug executions can't run in the background, so the output is there as soon as the call
  // returns.
  output[0] = 0;
  QuirenEvent* event = nullptr;
  ASSERT_EQ(QuirenExecution_startComputeWithDependencies(execution.get(), nullptr, 0, 0, &event),
            0);
  QuirenEvent_free(event);
  EXPECT_EQ(output[0], 0x3C00);
}

TEST_F(DebugExecutorTest, FailsIfAnOutputCannotBeWritten) {
  const ModelPtr model = MakeCastModel();
  const CompilationPtr compilation = Compile(model.get());
  const ExecutionPtr execution = Start(compilation);
  const std::vector<float> input(4, 1);
  ASSERT_EQ(QuirenExecution_setInput(execution.get(), 0, nullptr, input.data(), 16), 0);

  const HardwareBufferPtr buffer = MakeHardwareBuffer(AHARDWAREBUFFER_FORMAT_BLOB, /*width=*/8);
  QuirenMemory* memory = nullptr;
  ASSERT_EQ(QuirenMemory_createFromAHardwareBuffer(buffer.get(), &memory), 0);
  EXPECT_EQ(QuirenExecution_setOutputFromMemory(execution.get(), 0, nullptr, memory, 0, 8), 0);
  {
    const HardwareBufferLock lock(buffer);  // so that the execution can't lock the buffer
    EXPECT_EQ(QuirenExecution_compute(execution.get()), QUIREN_OP_FAILED);
  }
  EXPECT_EQ(QuirenExecution_compute(execution.get()), 0);
  {
    const HardwareBufferLock lock(buffer);
    EXPECT_EQ(*static_cast<uint16_t*>(lock.GetAddress()), 0x3C00);  // 1 in half precision
  }
  QuirenMemory_free(memory);
}

// The model has three booleans as inputs. It returns a copy of the second one, made by a cast, if
// the first one is true, and else the third. No layer copies the third one, and optimisation level
// 0 mustn't prevent that the compiler adds one.
TEST_F(DebugExecutorTest, RunsBranches) {
  Sketch layers(/*inputCount=*/2), choice(/*inputCount=*/3);
  const ModelPtr first = layers.Finish(layers.AddOperation(QUIREN_CAST, {0}, 1)),
                 second = Sketch(2).Finish({1});
  const uint32_t branches[] = {choice.AddModel(first), choice.AddModel(second)};
  const ModelPtr model =
      choice.Finish(choice.AddOperation(QUIREN_IF, {0, branches[0], branches[1], 1, 2}, 1));
  const CompilationPtr compilation = Compile(model.get(), "--opt=0");
  const ExecutionPtr execution = Start(compilation);
  EXPECT_THAT(Compute(execution, {1, 1, 0}, /*outputCount=*/1), ElementsAre(1));
  EXPECT_THAT(Compute(execution, {0, 1, 0}, /*outputCount=*/1), ElementsAre(0));
}

// The caller allows half precision, which the KIPU needs. A network with an output in half
// precision keeps the types that it states, so TOPK_V2 can't run by itself. It runs together with
// RELU, which makes Float32 of the numbers, and the run must also return their positions.
TEST_F(DebugExecutorTest, ReturnsOutputsOfLayersThatRunLater) {
  const Machine machine(
      R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
          "devices": {"EDMA": {"version": 3000000}, "KIPU": {}}})");
  RegisterAll();
  TestModel model(
      QUIREN_TOPK_V2, {X({1, 4}), /*k=*/I(2)},
      std::vector<TestOperand>{{QUIREN_TENSOR_FLOAT16, {1, 2}}, {QUIREN_TENSOR_INT32, {1, 2}}});
  const uint32_t x = 0, numbers = 2, positions = 3,
                 result = model.Add({QUIREN_TENSOR_FLOAT32, {1, 2}});
  QuirenModel_addOperation(&model.model, QUIREN_RELU, 1, &numbers, 1, &result);
  const uint32_t outputs[] = {positions, result};
  QuirenModel_identifyInputsAndOutputs(&model.model, 1, &x, 2, outputs);
  QuirenModel_relaxComputationFloat32toFloat16(&model.model, true);
  ASSERT_EQ(QuirenModel_finish(&model.model), 0);
  const CompilationPtr compilation = Compile(&model.model);
  const Buffers room(2, Buffers::value_type(8));
  EXPECT_EQ(Infer(Start(compilation), {ToValue<float>({1, 4, 3, 2})}, room),
            (Buffers{ToValue<int32_t>({1, 2}), ToValue<float>({4, 3})}));
}

// The model of an IF splits two numbers with the scale 0.5. Nothing reads the first of its results,
// so the IF may state another scale for it. But then it can only run as a part of the network. The
// log mustn't have an error because the IF was first tried by itself.
TEST_F(DebugExecutorTest, RunsABranchWithAnUnreadResultOfAnotherScale) {
  const Machine machine(R"({"devices": {"NEON": {}}})");
  RegisterAll();
  const auto bytes = [](uint32_t length, float scale, bool isInput = false) {
    return TestOperand{QUIREN_TENSOR_QUANT8_ASYMM, {length}, {}, isInput, scale};
  };
  const TestOperand x = bytes(2, 0.5f, /*isInput=*/true), part = bytes(1, 0.5f),
                    model = {QUIREN_SUBGRAPH, {}};
  TestModel split(QUIREN_SPLIT, {x, /*axis=*/I(0), /*count=*/I(2)}, {part, part});
  split.Finish();

  TestModel choice(QUIREN_IF, {X({1}, QUIREN_TENSOR_BOOL8), model, model, x},
                   {/*unread=*/bytes(1, 0.25f), part});
  for (const uint32_t operand : {1, 2}) {
    EXPECT_EQ(QuirenModel_setOperandValueFromModel(&choice.model, operand, &split.model), 0);
  }
  const uint32_t inputs[] = {0, 3}, output = 5;
  QuirenModel_identifyInputsAndOutputs(&choice.model, 2, inputs, 1, &output);
  ASSERT_EQ(QuirenModel_finish(&choice.model), 0);
  const CompilationPtr compilation = Compile(&choice.model);
  const ExecutionPtr execution = Start(compilation);
  host::TakeLogTexts();
  EXPECT_EQ(Infer(execution, {{true}, {7, 8}}, {{0}}), Buffers({{8}}));
  EXPECT_THAT(host::TakeLogTexts(), Not(Contains(HasSubstr("ERROR"))));
}

// The loop runs as long as its input is true, and its body doesn't change the input. So it ends at
// once for 0, and never for 1.
TEST_F(DebugExecutorTest, EndsLoopsThatTakeTooLong) {
  const ModelPtr same = Sketch(/*inputCount=*/1).Finish({0});
  Sketch loop(/*inputCount=*/1);
  const uint32_t condition = loop.AddModel(same), body = loop.AddModel(same);
  const ModelPtr model = loop.Finish(loop.AddOperation(QUIREN_WHILE, {condition, body, 0}, 1));
  const CompilationPtr compilation = Compile(model.get());
  const ExecutionPtr execution = Start(compilation);
  EXPECT_THAT(Compute(execution, {0}, /*outputCount=*/1), ElementsAre(0));

  const uint8_t forever = 1;
  ASSERT_EQ(QuirenExecution_setInput(execution.get(), 0, nullptr, &forever, 1), 0);
  constexpr uint64_t kMillisecond = 1'000'000;  // in nanoseconds
  ASSERT_EQ(QuirenExecution_setLoopTimeout(execution.get(), kMillisecond), 0);
  host::TakeLogTexts();
  EXPECT_EQ(QuirenExecution_compute(execution.get()), QUIREN_MISSED_DEADLINE);
  EXPECT_THAT(host::TakeLogTexts(), Contains("ERROR: A WHILE ran for more than 1 ms"));
}

// The network compiles, because its batch is dynamic. When it runs, the batch is too large for the
// only accelerator, and the log must say so. It mustn't say that the accelerator lacks Float32: the
// network may run in half precision.
TEST_F(DebugExecutorTest, TellsWhyNoTargetRunsALayer) {
  const Machine machine(R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
                            "devices": {"ZUNA": {"version": 2000000}}})");
  RegisterAll();
  const TestOperand x = X({0, 2, 2, 1});
  TestModel model(QUIREN_RELU, {x}, std::vector{x});
  const uint32_t input = 0, output = 1, dimensions[] = {256, 2, 2, 1};
  QuirenModel_identifyInputsAndOutputs(&model.model, 1, &input, 1, &output);
  QuirenModel_relaxComputationFloat32toFloat16(&model.model, true);
  ASSERT_EQ(QuirenModel_finish(&model.model), 0);
  const CompilationPtr compilation = Compile(&model.model);
  const ExecutionPtr execution = Start(compilation);

  const QuirenOperandType type = {x.type, 4, dimensions, 0, 0};
  std::array<float, 256 * 2 * 2> numbers = {};
  QuirenExecution_setInput(execution.get(), 0, &type, numbers.data(), sizeof(numbers));
  QuirenExecution_setOutput(execution.get(), 0, nullptr, numbers.data(), sizeof(numbers));
  host::TakeLogTexts();
  EXPECT_EQ(QuirenExecution_compute(execution.get()), QUIREN_OP_FAILED);
  EXPECT_THAT(host::TakeLogTexts(),
              Contains(HasSubstr("ZUNA: batch size should be smaller than 256")));
}

// ZUNA 3.0 only computes floats in half precision, if the caller allows that. Debug executions,
// which compile each layer by itself, must allow it, too.
//
// The input has the rows 1 2 3 4 and 5 6 7 8.
TEST_F(DebugExecutorTest, RunsRelaxedLayersOnTheirOnlyTarget) {
  const Machine machine(R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
                            "devices": {"ZUNA": {"version": 3000000}}})");
  RegisterAll();
  const TestOperand x = X({2, 4});
  const struct {
    int32_t operation;
    std::vector<TestOperand> operands;
    std::vector<Dimensions> results;
    std::vector<float> expected;  // the first result
  } cases[] = {
      {QUIREN_SLICE, {x, /*begin=*/Ints({0, 1}), /*size=*/Ints({2, 2})}, {{2, 2}}, {2, 3, 6, 7}},
      {QUIREN_SPLIT, {x, /*axis=*/I(1), /*count=*/I(2)}, {{2, 2}, {2, 2}}, {1, 2, 5, 6}},
      {QUIREN_TILE,
       {x, /*multiples=*/Ints({1, 2})},
       {{2, 8}},
       {1, 2, 3, 4, 1, 2, 3, 4, 5, 6, 7, 8, 5, 6, 7, 8}},
      {QUIREN_REDUCE_SUM, {x, /*axes=*/Ints({1}), /*keepDims=*/B(false)}, {{2}}, {10, 26}},
  };
  for (const auto& [operation, operands, results, expected] : cases) {
    SCOPED_TRACE(operation);
    TestModel model(operation, operands, results);
    QuirenModel_relaxComputationFloat32toFloat16(&model.model, true);
    model.Finish();
    const CompilationPtr compilation = Compile(&model.model);
    Buffers outputs;
    for (const Dimensions& dims : results) {
      outputs.emplace_back(4 * dims[0] * (dims.size() > 1 ? dims[1] : 1));
    }
    outputs = Infer(Start(compilation), {ToValue<float>({1, 2, 3, 4, 5, 6, 7, 8})}, outputs);
    EXPECT_EQ(outputs[0], ToValue(expected));
  }
}

// The caller asks for more cores than ZUNA has. A single layer must do with those that there are,
// as the whole network does.
TEST_F(DebugExecutorTest, UsesNoMoreCoresThanThereAre) {
  const Machine machine(R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
                            "devices": {"ZUNA": {"version": 3000000, "amount": 1}}})");
  RegisterAll();
  TestModel model(QUIREN_CONCATENATION, {X({1, 1, 1, 2}), X({1, 1, 1, 2}), /*axis=*/I(3)},
                  std::vector<Dimensions>{{1, 1, 1, 4}});
  QuirenModel_relaxComputationFloat32toFloat16(&model.model, true);
  model.Finish();
  const CompilationPtr compilation = Compile(&model.model, "--num-zuna=2");
  const Buffers inputs = {ToValue<float>({1, 2}), ToValue<float>({3, 4})};
  EXPECT_EQ(Infer(Start(compilation), inputs, Buffers(1, Buffers::value_type(16)))[0],
            ToValue<float>({1, 2, 3, 4}));
}

// The CPU needs the slope of a PRELU as a constant. Here another operation computes it from a
// constant, as in networks whose weights are stored in half precision. Each network runs by itself
// and as the model of an IF.
TEST_F(DebugExecutorTest, RunsLayersWhoseWeightsAreComputedFromConstants) {
  const Machine machine(R"({"devices": {"NEON": {}}})");
  RegisterAll();
  const TestOperand x = X({1, 1, 2, 1}), slope = {QUIREN_TENSOR_FLOAT32, {1}};
  const TestOperand half = {QUIREN_TENSOR_FLOAT16, {1}, ToValue<uint16_t>({0x3800})};  // 0.5
  const TestOperand pair = {QUIREN_TENSOR_FLOAT32, {2}, ToValue<float>({9, 0.5})};
  const struct {
    int32_t operation;
    std::vector<TestOperand> operands, results;  // the last result is the slope, 0.5
  } cases[] = {
      {QUIREN_CAST, {half}, {slope}},
      // The CPU doesn't support splits, so the compiler first replaces this one by slices.
      {QUIREN_SPLIT, {pair, /*axis=*/I(0), /*count=*/I(2)}, {slope, slope}},
  };
  for (const auto& [operation, operands, results] : cases) {
    SCOPED_TRACE(operation);
    TestModel model(operation, operands, results);
    const auto computedSlope = static_cast<uint32_t>(operands.size() + results.size() - 1);
    const uint32_t inputs[] = {model.Add(x), computedSlope},
                   output = model.Add({QUIREN_TENSOR_FLOAT32, x.dimensions});
    QuirenModel_addOperation(&model.model, QUIREN_PRELU, 2, inputs, 1, &output);
    QuirenModel_identifyInputsAndOutputs(&model.model, 1, inputs, 1, &output);
    ASSERT_EQ(QuirenModel_finish(&model.model), 0);

    const TestOperand branch = {QUIREN_SUBGRAPH, {}};
    TestModel choice(QUIREN_IF, {X({1}, QUIREN_TENSOR_BOOL8), branch, branch, x}, {x.dimensions});
    for (const uint32_t operand : {1, 2}) {
      EXPECT_EQ(QuirenModel_setOperandValueFromModel(&choice.model, operand, &model.model), 0);
    }
    choice.Finish();

    const auto numbers = ToValue<float>({-4, 4});
    const Buffers room(1, Buffers::value_type(8)), expected = {ToValue<float>({-2, 4})};
    EXPECT_EQ(Infer(Start(Compile(&model.model)), {numbers}, room), expected);
    EXPECT_EQ(Infer(Start(Compile(&choice.model)), {{true}, numbers}, room), expected);
  }
}

// The vision DSP can't search a constant for its largest numbers. So although RELU computes its
// result from a constant alone, TOPK_V2 must read it as an input.
TEST_F(DebugExecutorTest, RunsLayersThatCantReadConstants) {
  const Machine machine(R"({"devices": {"NEON": {}, "VPU": {"version": 2000000}}})");
  RegisterAll();
  const auto makeBytes = [](uint32_t count, std::vector<uint8_t> value = {}) {
    return TestOperand{QUIREN_TENSOR_QUANT8_ASYMM, {1, count}, value, false, /*scale=*/1};
  };
  TestModel model(QUIREN_RELU, {makeBytes(4, {1, 4, 3, 2})}, std::vector{makeBytes(4)});
  const uint32_t operands[] = {/*result of RELU*/ 1, /*k*/ model.Add(I(2))},
                 results[] = {model.Add(makeBytes(2)), model.Add({QUIREN_TENSOR_INT32, {1, 2}})};
  QuirenModel_addOperation(&model.model, QUIREN_TOPK_V2, 2, operands, 2, results);
  QuirenModel_identifyInputsAndOutputs(&model.model, 0, operands, 1, results);
  ASSERT_EQ(QuirenModel_finish(&model.model), 0);
  const CompilationPtr compilation = Compile(&model.model);
  EXPECT_EQ(Infer(Start(compilation), {}, Buffers(1, Buffers::value_type(2))), (Buffers{{4, 3}}));
}

// ZUNA 1.5 has no signed 8-bit numbers, so the compiler adds conversions. The report must still
// name the layer. The input has the rows -4 -3 -2 -1 and 0 1 2 3.
TEST_F(DebugExecutorTest, NamesTheLayerBehindItsConversions) {
  const Machine machine(R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
                            "devices": {"ZUNA": {"version": 1005000}}})");
  RegisterAll();
  const auto bytes = [](Dimensions dims, bool isInput = false) {
    return TestOperand{QUIREN_TENSOR_QUANT8_ASYMM_SIGNED, std::move(dims), {}, isInput, 0.5f, 3};
  };
  const TestOperand x = bytes({2, 4}, /*isInput=*/true);
  const struct {
    int32_t operation;
    std::vector<TestOperand> operands, results;
    const char* layer;
    std::vector<int8_t> expected;  // the first result
  } cases[] = {
      {QUIREN_SLICE,
       {x, /*begin=*/Ints({0, 1}), /*size=*/Ints({2, 2})},
       {bytes({2, 2})},
       "SliceLayer",
       {-3, -2, 1, 2}},
      {QUIREN_SPLIT,
       {x, /*axis=*/I(1), /*count=*/I(2)},
       {bytes({2, 2}), bytes({2, 2})},
       "SplitLayer",
       {-4, -3, 0, 1}},
      {QUIREN_TILE,
       {x, /*multiples=*/Ints({2, 1})},
       {bytes({4, 4})},
       "TileLayer",
       {-4, -3, -2, -1, 0, 1, 2, 3, -4, -3, -2, -1, 0, 1, 2, 3}},
  };
  for (const auto& [operation, operands, results, layer, expected] : cases) {
    SCOPED_TRACE(layer);
    TestModel model(operation, operands, results);
    model.Finish();
    const CompilationPtr compilation = Compile(&model.model);
    const Buffers outputs =
        Infer(Start(compilation), {ToValue<int8_t>({-4, -3, -2, -1, 0, 1, 2, 3})},
              Buffers(results.size(), std::vector<uint8_t>(expected.size())));
    EXPECT_EQ(outputs[0], ToValue(expected));
    EXPECT_THAT(ReadFile(TakeRun() / "summary.html"),
                HasSubstr(fmt::format("<th>{}</th>\n<th>ZUNA_1_5</th>", layer)));
  }
}

// The VPU would compute the layer in half precision, but the copy engine can't convert the input
// and output, since its driver is missing. So the CPU computes the layer, and the report must say
// so.
TEST_F(DebugExecutorTest, NamesTheTargetThatReplacesAnotherOne) {
  if (!ReplacedLibrary::kWorks) GTEST_SKIP();
  const ReplacedLibrary missing("libvelnorakolvex_v2.vyk.so");
  EXPECT_TRUE(PassInSecondProcess("*NamesTheCpuWithoutDriver"));
}
// Runs in the process that the test above starts.
TEST_F(DebugExecutorTest, DISABLED_NamesTheCpuWithoutDriver) {
  const Machine machine(R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
                            "devices": {"NEON": {}, "EDMA": {"version": 3000000},
                                        "VPU": {"version": 2000000, "attributes": {"fpu": true}}}})");
  RegisterAll();
  const Dimensions dims{1, 2, 2, 1};
  TestModel model(QUIREN_INSTANCE_NORMALIZATION,
                  {X(dims), /*gamma=*/F(1), /*beta=*/F(0), /*epsilon=*/F(0), /*nchw=*/B(false)},
                  {dims});
  QuirenModel_relaxComputationFloat32toFloat16(&model.model, true);
  model.Finish();
  const CompilationPtr compilation = Compile(&model.model);

  // The mean of the image is 2, and its standard deviation is 1.
  const Buffers outputs = Infer(Start(compilation), {ToValue<float>({1, 3, 3, 1})},
                                Buffers(1, Buffers::value_type(16)));
  EXPECT_EQ(outputs[0], ToValue<float>({-1, 1, 1, -1}));
  EXPECT_THAT(ReadFile(TakeRun() / "summary.html"),
              HasSubstr("<th>InstanceNormLayer</th>\n<th>NEON</th>"));
}

// The CPU doesn't support splits, so the compiler replaces this one by slices. The report must
// still name the split.
TEST_F(DebugExecutorTest, RunsALayerThatTheCompilerReplacesByOthers) {
  const Machine machine(R"({"devices": {"NEON": {}}})");
  RegisterAll();
  const TestOperand part = {QUIREN_TENSOR_FLOAT32, {1}};
  TestModel model(QUIREN_SPLIT, {X({2}), /*axis=*/I(0), /*count=*/I(2)}, {part, part});
  model.Finish();
  const CompilationPtr compilation = Compile(&model.model);
  EXPECT_THAT(
      Infer(Start(compilation), {ToValue<float>({1, 2})}, Buffers(2, Buffers::value_type(4))),
      ElementsAre(ToValue<float>({1}), ToValue<float>({2})));
  EXPECT_THAT(ReadFile(TakeRun() / "summary.html"), HasSubstr("<th>SplitLayer</th>"));
}

// A debug run must compute what the whole network does, also if a layer can't run by itself.
TEST_F(DebugExecutorTest, ComputesWhatTheWholeNetworkDoes) {
  struct Step {
    int32_t operation;
    std::vector<TestOperand> operands;  // after the first step, the last result comes before them
    TestOperand result;
  };
  const auto bytes = [](Dimensions dims, bool isInput = false) {
    return TestOperand{QUIREN_TENSOR_QUANT8_ASYMM, std::move(dims), {}, isInput, /*scale=*/0.5f};
  };
  const auto halves = [](Dimensions dims) {
    return TestOperand{QUIREN_TENSOR_FLOAT16, std::move(dims)};
  };
  const std::vector<uint8_t> twoByTwo = ToValue<uint16_t>({0x3C00, 0x4000, 0x4200, 0x4400});
  constexpr float kScale = 1 / 64.0f;
  const TestOperand zero = {QUIREN_TENSOR_QUANT8_ASYMM, {1, 1}, {0}, false, kScale};
  const TestOperand four = {QUIREN_TENSOR_INT32, {1}, ToValue<int32_t>({256}), false, kScale};
  const struct {
    const char* name;
    const char* devices;
    std::vector<Step> steps;
    Buffers input;
    std::vector<uint8_t> expected;
    const char* row;                  // a part of the report's table
    bool returnsFirstResult = false;  // as a second output
  } cases[] = {
      {"The GPU only transposes floats, so the compiler swaps both operations",
       R"("GPU": {})",
       {{QUIREN_TRANSPOSE, {bytes({2, 3}, true), Ints({1, 0})}, bytes({3, 2})},
        {QUIREN_DEQUANTIZE, {}, {QUIREN_TENSOR_FLOAT32, {3, 2}}}},
       {{1, 2, 3, 4, 5, 6}},
       ToValue<float>({0.5, 2, 1, 2.5, 1.5, 3}),
       "<th>TransposeLayer</th>\n<th></th>\n<th>runs together with a later layer</th></tr>"},
      {"ZUNA 2.1 only runs this ReLU before the reshape, so the compiler swaps both operations",
       R"("ZUNA": {"version": 2001000})",
       {{QUIREN_EXPAND_DIMS,
         {X({1, 2, 2, 1}, QUIREN_TENSOR_FLOAT16), I(2)},
         halves({1, 2, 1, 2, 1})},
        {QUIREN_RELU, {}, halves({1, 2, 1, 2, 1})}},
       {twoByTwo},
       twoByTwo,
       "<th>ReLULayer</th>\n<th>ZUNA_2_1</th>"},
      {"The VPU transposes halves, but only reshapes 8-bit numbers",
       R"("VPU": {"version": 2000000, "attributes": {"fpu": true}})",
       {{QUIREN_TRANSPOSE, {X({1, 4}, QUIREN_TENSOR_FLOAT16), Ints({1, 0})}, halves({4, 1})}},
       {twoByTwo},
       twoByTwo,
       "<th>TransposeLayer</th>\n<th>VPU_FPU</th>"},
      {"The scale of the bias isn't that of input times weight",
       R"("ZUNA": {"version": 2000000})",
       {{QUIREN_FULLY_CONNECTED,
         {bytes({1, 1}, true), /*weight=*/zero, /*bias=*/four, I(0)},
         bytes({1, 1})}},
       {{4}},
       {8},
       "<th>FullyConnectedLayer</th>\n<th>ZUNA_2_0</th>"},
      {"The result is constant",
       R"("ZUNA": {"version": 2001000})",
       {{QUIREN_EQUAL, {Ints({1, 2}), Ints({1, 3})}, {QUIREN_TENSOR_BOOL8, {2}}}},
       {},
       {1, 0},
       "<th>EqualLayer</th>\n<th>QVM</th>"},
      {"Only the CPU can normalise, in 32 bits, so all of the network is in 32 bits",
       R"("NEON": {}, "ZUNA": {"version": 1007000})",
       {{QUIREN_RELU, {X({1, 2, 1, 1})}, {QUIREN_TENSOR_FLOAT32, {1, 2, 1, 1}}},
        {QUIREN_INSTANCE_NORMALIZATION,
         {/*gamma=*/F(1), /*beta=*/F(0), /*epsilon=*/F(0), /*nchw=*/B(false)},
         {QUIREN_TENSOR_FLOAT32, {1, 2, 1, 1}}}},
       {ToValue<float>({2048, 2049})},
       ToValue<float>({-1, 1}),
       "<th>ReLULayer</th>\n<th>NEON</th>"},
      {"Input and output differ in precision, so all other numbers stay in 32 bits",
       R"("NEON": {}, "IMG": {})",
       {{QUIREN_SUB,
         {X({1}), {QUIREN_TENSOR_FLOAT32, {1}, ToValue<float>({2048})}, I(0)},
         {QUIREN_TENSOR_FLOAT32, {1}}},
        {QUIREN_CAST, {}, halves({1})}},
       {ToValue<float>({2049})},
       ToValue<uint16_t>({0x3C00}),
       "<th>ElementWiseSubLayer</th>\n<th>NEON</th>"},
      {"The slice is an output, so it is converted, and not the input, whose rank is too high",
       R"("ZUNA": {"version": 1005000})",
       {{QUIREN_STRIDED_SLICE,
         {bytes({2, 1, 1, 2, 2}, true), Ints({1, 0, 0, 0, 0}), Ints({2, 1, 1, 2, 2}),
          Ints({1, 1, 1, 1, 1}), I(0), I(0), I(1)},
         bytes({1, 1, 2, 2})},
        {QUIREN_EXPAND_DIMS, {I(3)}, bytes({1, 1, 2, 1, 2})},
        {QUIREN_DEQUANTIZE, {}, halves({1, 1, 2, 1, 2})}},
       {{0, 0, 0, 0, 2, 4, 6, 8}},
       twoByTwo,
       "<th>DequantizeLayer</th>\n<th>ZUNA_1_5</th>",
       /*returnsFirstResult=*/true},
  };
  for (const auto& [name, devices, steps, input, expected, row, returnsFirstResult] : cases) {
    SCOPED_TRACE(name);
    const Machine machine(fmt::format(
        R"({{"global": {{"kolvex_present": true, "kolvex_version": 2000000}}, "devices": {{{}}}}})",
        devices));
    RegisterAll();
    const Step& first = steps[0];
    TestModel model(first.operation, first.operands, std::vector{first.result});
    auto output = static_cast<uint32_t>(first.operands.size());
    const uint32_t firstResult = output;
    for (const Step& step : llvm::drop_begin(steps)) {
      std::vector<uint32_t> operands = {output};
      for (const TestOperand& operand : step.operands) operands.push_back(model.Add(operand));
      output = model.Add(step.result);
      QuirenModel_addOperation(&model.model, step.operation, operands.size(), operands.data(), 1,
                               &output);
    }
    const uint32_t x = 0;
    const uint32_t outputs[] = {output, firstResult};
    QuirenModel_identifyInputsAndOutputs(&model.model, input.size(), &x, returnsFirstResult ? 2 : 1,
                                         outputs);
    QuirenModel_relaxComputationFloat32toFloat16(&model.model, true);
    ASSERT_EQ(QuirenModel_finish(&model.model), 0);
    Buffers room = {expected};
    if (returnsFirstResult) room.push_back(expected);
    EXPECT_EQ(Infer(Start(Compile(&model.model)), input, room)[0], expected);
    EXPECT_THAT(ReadFile(TakeRun() / "summary.html"), HasSubstr(row));
  }
}

// ZUNA 2.1 runs ReLUs on up to four axes. As both outputs need the four axes of the first reshape,
// the compiler keeps them, and swaps the second reshape with its ReLU. Without the first ReLU, it
// would merge the reshapes, and the second ReLU would have five axes wherever it ran.
TEST_F(DebugExecutorTest, RunsALayerThatNeedsTheWholeNetwork) {
  const Machine machine(
      R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
          "devices": {"ZUNA": {"version": 2001000}}})");
  RegisterAll();
  const auto halves = [](Dimensions dims) {
    return TestOperand{QUIREN_TENSOR_FLOAT16, std::move(dims)};
  };
  TestModel model(QUIREN_RESHAPE, {X({1, 1, 2, 1, 2}, QUIREN_TENSOR_FLOAT16), Ints({1, 2, 1, 2})},
                  std::vector{halves({1, 2, 1, 2})});
  const uint32_t x = 0, reshaped = 2, expanding[] = {reshaped, model.Add(I(2))},
                 expanded = model.Add(halves({1, 2, 1, 1, 2})),
                 outputs[] = {model.Add(halves({1, 2, 1, 2})), model.Add(halves({1, 2, 1, 1, 2}))};
  QuirenModel_addOperation(&model.model, QUIREN_RELU, 1, &reshaped, 1, &outputs[0]);
  QuirenModel_addOperation(&model.model, QUIREN_EXPAND_DIMS, 2, expanding, 1, &expanded);
  QuirenModel_addOperation(&model.model, QUIREN_RELU, 1, &expanded, 1, &outputs[1]);
  QuirenModel_identifyInputsAndOutputs(&model.model, 1, &x, 2, outputs);
  ASSERT_EQ(QuirenModel_finish(&model.model), 0);
  const Buffers::value_type numbers = ToValue<uint16_t>({0x3C00, 0x4000, 0x4200, 0x4400});
  const Buffers both(2, numbers);
  EXPECT_EQ(Infer(Start(Compile(&model.model)), {numbers}, both), both);
}

// The compiler removes layers whose result always equals their input, such as a maximum over a
// single channel or a cast to the same type. The output must then be a copy of the input, whatever
// the optimisation level is.
TEST_F(DebugExecutorTest, RunsALayerThatTheCompilerRemoves) {
  const Machine machine(R"({"devices": {"NEON": {}}})");
  RegisterAll();
  const Buffers values = {ToValue<float>({1, 2})};
  const std::vector<Dimensions> dims = {{1, 2, 1, 1}};
  TestModel maximum(QUIREN_REDUCE_MAX, {X(dims[0]), /*axes=*/Ints({3}), /*keepDims=*/B(true)},
                    dims);
  TestModel cast(QUIREN_CAST, {X(dims[0])}, dims);
  for (TestModel* model : {&maximum, &cast}) {
    model->Finish();
    for (const char* level : {"--opt=0", "--opt=2"}) {
      const CompilationPtr compilation = Compile(&model->model, level);
      EXPECT_EQ(Infer(Start(compilation), values, Buffers(1, Buffers::value_type(8))), values);
    }
  }
}

// The interpreter supports the cast, but not the negation. That doesn't matter, since the result of
// the negation is neither an output nor read by another operation.
TEST_F(DebugExecutorTest, LeavesOutAnOperationWhoseResultNobodyReads) {
  const Machine machine("{}");
  const TestOperand halves = {QUIREN_TENSOR_FLOAT16, {1}};
  TestModel model(QUIREN_CAST, {X({1})}, std::vector{halves});
  const uint32_t input = 0, unread = model.Add({QUIREN_TENSOR_FLOAT32, {1}});
  ASSERT_EQ(QuirenModel_addOperation(&model.model, QUIREN_NEG, 1, &input, 1, &unread), 0);
  model.Finish();
  const CompilationPtr compilation = Compile(&model.model);
  EXPECT_EQ(Infer(Start(compilation), {ToValue<float>({1})}, {{0, 0}})[0],
            ToValue<uint16_t>({0x3C00}));  // 1 in half precision
}

TEST_F(DebugExecutorTest, BadConfigurationsLeaveTheDefaults) {
  const struct {
    const char* text;     // of config.json
    const char* message;  // in the log
  } kCases[] = {
      {"no json", "INFO: No valid input config, use defult config"},
      {"[]", "INFO: No valid input config, use defult config"},
      {R"({"Layers": {"index": "0"}})", R"(ERROR: Config files need a list for "Layers")"},
      {R"({"Layers": [{"index": "0", "layerName": "A", "target": 3}]})",
       R"(ERROR: Config files need a text "target" here: {"index":"0","layerName":"A","target":3})"},
      {R"({"Running Mode": [{"mode": "normal"}, {"mode": "normal"}]})",
       "ERROR: More than one running mode in config files"},
      // Only "binary" in lower case is known.
      {R"({"Format": [{"format": "Binary"}]})", "INFO: Got JSON key: Format"},
  };
  for (const auto& [text, message] : kCases) {
    std::ofstream(directory + "config.json") << text;
    host::TakeLogRecords();
    const DebugConfig config = DebugConfig::Load(directory);
    EXPECT_THAT(host::TakeLogTexts(), Contains(message));
    EXPECT_THAT(config.layers, IsEmpty());
    EXPECT_FALSE(config.runsNormally || config.isBinary);
  }
}

// Writes a report on two layers, of which the second one fails.
TEST_F(DebugExecutorTest, NamesTheLayerThatFailed) {
  {
    DebugReport report(directory, {});
    const DebugReport::Row row{"00000", "ReLULayer", "NEON"};
    report.BeginRow(row);
    report.AddResult(row, 0, {});
    report.AddFailure("00001", "SplitLayer", "NoExecPlan");
  }
  const fs::path run = TakeRun();
  EXPECT_THAT(ReadFile(run / "summary.html"), HasSubstr("00001 SplitLayer failed: NoExecPlan"));

  // The report's config.json lists no layers, but must still be valid.
  fs::copy(run / "config.json", directory);
  host::TakeLogRecords();
  DebugConfig::Load(directory);
  EXPECT_THAT(host::TakeLogTexts(), Contains("INFO: Params num of Layers: 0"));
}

TEST(FormatBytesTest, WritesThreeDigitsEach) {
  const std::array<uint8_t, 3> bytes = {7, 128, 255};
  EXPECT_EQ(FormatBytes(bytes), "007 128 255 ");
}

}  // namespace
}  // namespace quiren::test
