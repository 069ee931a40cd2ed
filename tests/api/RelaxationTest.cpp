#include <gmock/gmock.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <filesystem>

#include "api/Registrations.h"
#include "host/platform/LogRecords.h"
#include "tests/api/SmallModels.h"
#include "tests/api/Surroundings.h"
#include "tests/api/mapping/TestModel.h"

namespace quiren::test {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Returns a model that pools an image of 2 x 2 pixels into one. It is relaxed: accelerators may
// compute it in half precision. `type` is the operation, such as QUIREN_MAX_POOL_2D.
ModelPtr MakePoolModel(int32_t type) {
  QuirenModel* model = nullptr;
  QuirenModel_create(&model);
  const uint32_t image[] = {1, 2, 2, 1}, pixel[] = {1, 1, 1, 1};
  const QuirenOperandType types[] = {{QUIREN_TENSOR_FLOAT32, 4, image, 0, 0},
                                     {QUIREN_TENSOR_FLOAT32, 4, pixel, 0, 0}};
  for (const QuirenOperandType& operand : types) QuirenModel_addOperand(model, &operand);
  const QuirenOperandType number = {QUIREN_INT32, 0, nullptr, 0, 0};
  const int32_t parameters[] = {QUIREN_PADDING_VALID, /*strides=*/1, 1, /*window=*/2, 2,
                                QUIREN_FUSED_NONE};
  for (uint32_t i = 0; i < std::size(parameters); ++i) {
    QuirenModel_addOperand(model, &number);
    QuirenModel_setOperandValue(model, 2 + i, &parameters[i], sizeof(int32_t));
  }
  const uint32_t inputs[] = {0, 2, 3, 4, 5, 6, 7}, output = 1;
  QuirenModel_addOperation(model, type, 7, inputs, 1, &output);
  QuirenModel_identifyInputsAndOutputs(model, 1, inputs, 1, &output);
  QuirenModel_relaxComputationFloat32toFloat16(model, true);
  EXPECT_EQ(QuirenModel_finish(model), 0);
  return ModelPtr(model);
}

// A compilation for debugging, with a folder for its reports.
class DebugCompilation {
 public:
  explicit DebugCompilation(const ModelPtr& model) {
    std::filesystem::create_directories(report_);
    QuirenDebug_setReportPath(model.get(), report_.c_str());
    QuirenCompilation* created = nullptr;
    EXPECT_EQ(QuirenCompilation_createForDebug(model.get(), &created), 0);
    compilation.reset(created);
  }
  ~DebugCompilation() { std::filesystem::remove_all(report_); }

  CompilationPtr compilation;

 private:
  const std::string report_ = testing::TempDir() + "relaxed-" + std::to_string(getpid()) + "/";
};

// Runs a pool model on the pixels 1, 2, 3 and 4, and expects this result.
void ExpectResult(const CompilationPtr& compilation, float result) {
  const ExecutionPtr execution = Start(compilation);
  const std::array<float, 4> input = {1, 2, 3, 4};
  std::array<float, 1> output = {};
  QuirenExecution_setInput(execution.get(), 0, nullptr, input.data(), sizeof(input));
  QuirenExecution_setOutput(execution.get(), 0, nullptr, output.data(), sizeof(output));
  EXPECT_EQ(QuirenExecution_compute(execution.get()), 0);
  EXPECT_THAT(output, ElementsAre(result));
}

// The CPU supports average pools only in Float32, but max pools also in half precision. A relaxed
// model must run in both cases. If it has to stay in Float32, a warning says so.
TEST(Relaxation, NeverCostsANetworkItsTarget) {
  const struct {
    int32_t type;
    float result;
    bool isRelaxed;  // whether the CPU computes it in half precision
  } cases[] = {{QUIREN_MAX_POOL_2D, 4, true}, {QUIREN_AVERAGE_POOL_2D, 2.5, false}};
  for (const auto& [type, result, isRelaxed] : cases) {
    const auto warning = Contains(HasSubstr("the network stays in Float32"));
    const ModelPtr model = MakePoolModel(type);
    host::TakeLogRecords();
    bool isSupported = false;
    ASSERT_EQ(QuirenModel_getSupportedOperations(model.get(), &isSupported, 1), 0);
    EXPECT_TRUE(isSupported);

    host::TakeLogRecords();
    const CompilationPtr compilation = Create(model);
    ASSERT_EQ(QuirenCompilation_finish(compilation.get()), 0);
    const auto log = host::TakeLogTexts();
    if (isRelaxed) {
      EXPECT_THAT(log, Not(warning));
    } else {
      EXPECT_THAT(log, warning);
    }

    // The model must also run layer by layer, as compilations for debugging do it.
    ExpectResult(compilation, result);
    const DebugCompilation debug(model);
    ASSERT_EQ(QuirenCompilation_finish(debug.compilation.get()), 0);
    ExpectResult(debug.compilation, result);
  }
}

// This machine can't run the second operation, a LogSoftMax. ZUNA supports the first one, a ReLU,
// in half precision, but not in Float32. The compiler tries both types, and must log the report on
// half precision. It explains the failure better, since it only names the LogSoftMax.
TEST(Relaxation, AFailureIsExplainedByTheAttemptThatCameFurther) {
  const Machine machine(R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
                            "devices": {"ZUNA": {"version": 3000000}}})");
  RegisterAll();
  TestModel model(QUIREN_RELU, {X({1, 4})}, std::vector<Dimensions>{{1, 4}});
  const uint32_t reluResult = 1;
  const uint32_t beta = model.Add(F(1)), axis = model.Add(I(1));
  const uint32_t operands[] = {reluResult, beta, axis};
  const uint32_t result = model.Add({QUIREN_TENSOR_FLOAT32, {1, 4}});
  QuirenModel_addOperation(&model.model, QUIREN_LOG_SOFTMAX, 3, operands, 1, &result);
  const uint32_t input = 0;
  QuirenModel_identifyInputsAndOutputs(&model.model, 1, &input, 1, &result);
  QuirenModel_relaxComputationFloat32toFloat16(&model.model, true);
  QuirenModel_finish(&model.model);
  host::TakeLogTexts();

  // The report is the log text that follows its heading.
  const auto expectReport = [] {
    const std::vector<std::string> log = host::TakeLogTexts();
    const auto heading = std::ranges::find(log, "ERROR: Target report:");
    ASSERT_LT(heading - log.begin() + 1, std::ssize(log));
    const std::string& report = *std::next(heading);
    EXPECT_THAT(report, HasSubstr("LogSoftMaxLayer"));
    EXPECT_THAT(report, Not(HasSubstr("ReLULayer")));
  };

  // The report is logged both by the query for supported operations and by the compilation.
  bool isSupported[2] = {};
  EXPECT_EQ(QuirenModel_getSupportedOperations(&model.model, isSupported, 2), 0);
  EXPECT_THAT(isSupported, ElementsAre(true, false));
  expectReport();
  EXPECT_EQ(QuirenCompilation_finish(Create(&model.model).get()), QUIREN_COMPILE_FAILED);
  expectReport();
}

// Compiles and runs a max pool without conversion of its input and output. Expects the caller's
// buffers to hold half precision then, although the model declares floats.
void ExpectHalfPrecisionWithoutConversion(const CompilationPtr& compilation) {
  ASSERT_EQ(QuirenCompilation_finish(compilation.get()), 0);
  const std::array<uint16_t, 4> input = {0x3C00, 0x4000, 0x4200, 0x4400};  // 1, 2, 3, 4
  std::array<uint16_t, 1> output = {};
  size_t size = 0;
  EXPECT_EQ(QuirenCompilation_getInputPaddedSize(compilation.get(), 0, &size), 0);
  EXPECT_EQ(size, sizeof(input));
  const ExecutionPtr execution = Start(compilation);
  EXPECT_EQ(QuirenExecution_setInput(execution.get(), 0, nullptr, input.data(), sizeof(input)), 0);
  QuirenExecution_setOutput(execution.get(), 0, nullptr, output.data(), sizeof(output));
  EXPECT_EQ(QuirenExecution_compute(execution.get()), 0);
  EXPECT_THAT(output, ElementsAre(0x4400));  // 4, the maximum
}

TEST(Relaxation, WithoutConversionTheCallersBuffersHoldHalfPrecision) {
  const ModelPtr model = MakePoolModel(QUIREN_MAX_POOL_2D);

  // Suppress the conversions by options of the compilation.
  const CompilationPtr compilation = Create(model);
  QuirenCompilation_setOptimizationString(compilation.get(), "--suppress-input --suppress-output");
  ExpectHalfPrecisionWithoutConversion(compilation);

  // Suppress them in the model.
  QuirenModel_suppressInputConversion(model.get(), true);
  QuirenModel_suppressOutputConversion(model.get(), true);
  ExpectHalfPrecisionWithoutConversion(Create(model));
  ExpectHalfPrecisionWithoutConversion(DebugCompilation(model).compilation);
}

// A relaxed network can have a dynamic dimension, which is only known when the network runs. In the
// model, it is 0. The network has a single operand, which is both its input and its output.
TEST(Relaxation, NeedsNoFixedShapes) {
  for (std::vector<uint32_t> dimensions :
       {std::vector<uint32_t>{1, 1, 0, 2}, {0, 1, 1, 2}, {0, 2}}) {
    QuirenModel* model = nullptr;
    QuirenModel_create(&model);
    const ModelPtr owner(model);
    const QuirenOperandType type = {QUIREN_TENSOR_FLOAT32, static_cast<uint32_t>(dimensions.size()),
                                    dimensions.data(), 0, 0};
    const uint32_t index = 0;
    QuirenModel_addOperand(model, &type);
    QuirenModel_identifyInputsAndOutputs(model, 1, &index, 1, &index);
    QuirenModel_relaxComputationFloat32toFloat16(model, true);
    QuirenModel_finish(model);
    const CompilationPtr compilation = Create(owner);
    ASSERT_EQ(QuirenCompilation_finish(compilation.get()), 0);

    const ExecutionPtr execution = Start(compilation);
    // Run it with an extent of 2 for the dynamic dimension. `type` refers to `dimensions`, so it
    // changes, too.
    std::ranges::replace(dimensions, 0u, 2u);
    const std::array<float, 4> input = {1, 2, 3, 4};
    std::array<float, 4> output = {};
    QuirenExecution_setInput(execution.get(), 0, &type, input.data(), sizeof(input));
    QuirenExecution_setOutput(execution.get(), 0, nullptr, output.data(), sizeof(output));
    EXPECT_EQ(QuirenExecution_compute(execution.get()), 0);
    EXPECT_EQ(output, input);
  }
}

}  // namespace
}  // namespace quiren::test
