#include <gmock/gmock.h>

#include <fstream>
#include <iterator>

#include "api/DeviceTable.h"
#include "api/Registrations.h"
#include "tests/api/SmallModels.h"
#include "tests/api/Surroundings.h"
#include "tests/api/mapping/TestModel.h"
#include "tests/support/SecondProcess.h"

// Runs an operation on the vision DSP that only the plug-in of examples/plugin/ knows. It computes
// x - w * y, element by element.

namespace quiren::test {
namespace {

// The environment variable that tells the second process where the stored network is.
constexpr char kPathVariable[] = "QUIREN_TEST_PLUGIN_NETWORK";
constexpr size_t kCount = 4;  // elements of each tensor

// The device that the operation needs. Quiren_getDevice can't be asked for it, since it only knows
// the devices of the first machine that this process has seen.
const QuirenDevice kDsp = {"vyk-dsp", "VPU"};

// The type of the operands in most tests. MakeModel adds the dimensions.
constexpr QuirenOperandType kFloats = {QUIREN_TENSOR_FLOAT32, 0, nullptr, 0, 0};

// Returns a model that computes relu(x - w * y). `w` is a constant, which must outlive the model.
// `device` is the one that the caller names for the plug-in's operation, or nullptr.
template <typename T>
ModelPtr MakeModel(QuirenOperandType type, const std::vector<T>& w,
                   const QuirenDevice* device = &kDsp) {
  QuirenModel* model = nullptr;
  QuirenModel_create(&model);
  const uint32_t extents[] = {1, kCount};
  type.dimensionCount = 2;
  type.dimensions = extents;
  enum { kX, kW, kY, kDifference, kResult, kOperandCount };
  for (int i = 0; i < kOperandCount; ++i) EXPECT_EQ(QuirenModel_addOperand(model, &type), 0);
  EXPECT_EQ(QuirenModel_setOperandValue(model, kW, w.data(), w.size() * sizeof(T)), 0);
  const uint32_t operands[] = {kX, kW, kY}, inputs[] = {kX, kY};
  const uint32_t difference = kDifference, result = kResult;
  EXPECT_EQ(QuirenModel_addOperationExtension(model, "subtractproduct", "example", device, 3,
                                              operands, 1, &difference),
            0);
  EXPECT_EQ(QuirenModel_addOperation(model, QUIREN_RELU, 1, &difference, 1, &result), 0);
  EXPECT_EQ(QuirenModel_identifyInputsAndOutputs(model, 2, inputs, 1, &result), 0);
  EXPECT_EQ(QuirenModel_finish(model), 0);
  return ModelPtr(model);
}

template <typename T>
std::vector<T> Compute(const CompilationPtr& compilation, const std::vector<T>& x,
                       const std::vector<T>& y) {
  const Buffers outputs = Infer(Start(compilation), {ToValue(x), ToValue(y)}, {ToValue(x)});
  std::vector<T> result(kCount);
  std::memcpy(result.data(), outputs[0].data(), outputs[0].size());
  return result;
}

class PluginTest : public testing::Test {
 protected:
  PluginTest() { RegisterAll(); }

  // Compiles the network of MakeModel, whose operands have this type.
  template <typename T>
  CompilationPtr Compile(const QuirenOperandType& type, const std::vector<T>& w) {
    model_ = MakeModel(type, w);
    bool isSupported[2] = {};
    EXPECT_EQ(QuirenModel_getSupportedOperations(model_.get(), isSupported, 2), 0);
    EXPECT_TRUE(isSupported[0]) << "the plug-in's operation";
    CompilationPtr compilation = Create(model_);
    EXPECT_EQ(QuirenCompilation_finish(compilation.get()), 0);
    return compilation;
  }

 private:
  const Machine machine_{R"({"devices": {"NEON": {}, "VPU": {"version": 2000000}}})"};
  const Variable plugins_{"VYKNN_VPU_CUSTOM_LIBRARY_PATH", QUIREN_EXAMPLE_PLUGINS};
  ModelPtr model_;
};

TEST_F(PluginTest, Runs8BitTensorsAndFloats) {
  // The first result would be 1 - 1 * 2 = -1, but the ReLU makes it 0.
  const std::vector<float> w = {1, 2, 3, -4};
  EXPECT_THAT(Compute<float>(Compile(kFloats, w), {1, 10, 3.5f, 0}, {2, 3, 1, 0.25f}),
              testing::ElementsAre(0, 4, 0.5f, 1));

  // The same numbers as above. With a scale of 0.125 and a zero point of 128, each number is stored
  // as 128 + 8 * number.
  const std::vector<uint8_t> bytes = {136, 144, 152, 96};
  EXPECT_THAT(
      Compute<uint8_t>(Compile({QUIREN_TENSOR_QUANT8_ASYMM, 0, nullptr, 0.125f, 128}, bytes),
                       {136, 208, 156, 128}, {144, 152, 136, 130}),
      testing::ElementsAre(128, 160, 132, 136));

  // The plug-in supports signed 8-bit numbers, so the compiler mustn't convert them to unsigned
  // ones. The plug-in doesn't learn their scale, and computes with the elements as they are stored:
  // 10 - 1 * 3 = 7.
  const std::vector<int8_t> numbers = {1, 2, -3, 4};
  EXPECT_THAT(
      Compute<int8_t>(Compile({QUIREN_TENSOR_QUANT8_ASYMM_SIGNED, 0, nullptr, 0.5f, 0}, numbers),
                      {10, 100, -20, 0}, {3, 4, 10, 1}),
      testing::ElementsAre(7, 92, 10, 0));
}

// With VYKNN_ENABLE_DEBUGGER, executions run the network layer by layer: first the plug-in's
// operation, then the ReLU. The results must be the same as in the test above.
TEST_F(PluginTest, RunsLayerByLayer) {
  const Variable debugger("VYKNN_ENABLE_DEBUGGER", "1");
  const std::vector<float> w = {1, 2, 3, -4};
  EXPECT_THAT(Compute<float>(Compile(kFloats, w), {1, 10, 3.5f, 0}, {2, 3, 1, 0.25f}),
              testing::ElementsAre(0, 4, 0.5f, 1));
}

// A plug-in's operation only compiles if the caller names the DSP as its device. If he doesn't, the
// log tells him to.
TEST_F(PluginTest, TheLogNamesTheDeviceThatAnOperationNeeds) {
  const std::vector<float> w(kCount);
  const ModelPtr model = MakeModel(kFloats, w, /*device=*/nullptr);
  host::TakeLogTexts();  // drops earlier texts
  EXPECT_EQ(QuirenCompilation_finish(Create(model).get()), QUIREN_COMPILE_FAILED);
  EXPECT_THAT(host::TakeLogTexts(),
              testing::Contains(testing::HasSubstr("name its device, \"vyk-dsp\"")));
}

// Only compiling needs the plug-in. This test stores a compiled network in a file, and a second
// process, which doesn't find the plug-in, runs it.
TEST_F(PluginTest, AStoredNetworkRunsWithoutThePlugin) {
  const std::vector<float> w = {1, 2, 3, 4};
  const CompilationPtr compilation = Compile(kFloats, w);
  const std::vector<uint8_t> bytes = Store(compilation);
  const std::string path = testing::TempDir() + "plugin_network" + std::to_string(getpid());
  std::ofstream(path, std::ios::binary)
      .write(reinterpret_cast<const char*>(bytes.data()), bytes.size());

  const Variable pathVariable(kPathVariable, path.c_str());
  EXPECT_TRUE(PassInSecondProcess("PluginTest.*RunsTheStoredNetwork"));
  std::filesystem::remove(path);
}

// Runs in the second process, which the test above starts.
TEST_F(PluginTest, DISABLED_RunsTheStoredNetwork) {
  const Variable noPlugins("VYKNN_VPU_CUSTOM_LIBRARY_PATH", "/nowhere");
  std::ifstream file(std::getenv(kPathVariable), std::ios::binary);
  const std::vector<uint8_t> bytes(std::istreambuf_iterator<char>(file), {});
  const Restored restored(bytes);
  ASSERT_EQ(restored.result, 0);
  // x - w * y, where the stored network has the constant w = {1, 2, 3, 4}.
  EXPECT_THAT(Compute<float>(restored.compilation, {5, 5, 5, 5}, {1, 1, 1, 1}),
              testing::ElementsAre(4, 3, 2, 1));
}

}  // namespace
}  // namespace quiren::test
