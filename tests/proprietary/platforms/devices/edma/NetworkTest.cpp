// Runs networks of the public interface on machines with EDMA, the copy engine. It converts their
// tensors to the element type and memory layout that the CPU or ZUNA needs.

#include <gmock/gmock.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <random>

#include "host/platform/LogRecords.h"
#include "tests/api/SmallModels.h"
#include "tests/proprietary/platforms/devices/edma/Machines.h"
#include "tests/support/CallerNetwork.h"
#include "tests/support/SecondProcess.h"

namespace quiren::test {
namespace {

using testing::Contains;
using testing::HasSubstr;
using Bytes = std::vector<uint8_t>;

// Adds a ZUNA 2.0 to an EdmaMachine.
constexpr char kZuna[] = R"(, "ZUNA": {"version": 2000000})";

// A generation of EDMA. `descriptorBegin` has the first bytes of the command that converts the
// input of a relaxed network from float to half precision. Such a command has `descriptorSize`
// bytes.
struct Generation {
  const char* version;  // for an EdmaMachine
  const char* name;
  Bytes descriptorBegin;
  size_t descriptorSize;
};

class EdmaNetworkTest : public testing::TestWithParam<Generation> {
 protected:
  // Simulates an EdmaMachine from now on. `edma` is the version of EDMA, or empty for none.
  void UseMachine(const std::string& edma, const std::string& others = "") {
    machine_.reset();
    machine_.emplace(edma, others);
  }
  // Runs a network that may compute in half precision, and returns its results. `stored` gets the
  // compiled network.
  static std::vector<float> RunRelaxed(Bytes* stored = nullptr) {
    return CallerNetwork(/*isRelaxed=*/true).Run("", stored);
  }

 private:
  std::optional<EdmaMachine> machine_;
};
INSTANTIATE_TEST_SUITE_P(
    , EdmaNetworkTest,
    testing::Values(Generation{"2000000", "EDMA_2_0", {7, 0, 7, 0, 7, 0, 0, 0, 8, 0, 0, 0, 64}, 96},
                    Generation{"3000000", "EDMA_3_0", {0xA0, 0, 0, 0, 3, 0, 0, 0}, 64}),
    [](const auto& generation) { return std::string(generation.param.name); });

// The network runs in half precision on the CPU, and its input and output are 32-bit floats. EDMA
// must convert them to the same numbers as the interpreter, which does that without EDMA.
TEST_P(EdmaNetworkTest, ConvertsForTheCpu) {
  UseMachine("");
  const std::vector<float> expected = RunRelaxed();

  // With EDMA, the logged execution plan has EDMA before and after the CPU (NEON).
  UseMachine(GetParam().version);
  const Variable plan("VYKNN_ADAPTER_SHOW_EXEC_PLAN", "1");
  host::TakeLogTexts();
  Bytes stored;
  EXPECT_EQ(RunRelaxed(&stored), expected);
  const std::string name = GetParam().name;
  EXPECT_THAT(host::TakeLogTexts(),
              Contains(HasSubstr("├ " + name + "\n ├ NEON\n └ " + name + "\n")));

  // A second process restores the stored network, and gets the same results.
  const std::string path = testing::TempDir() + "edma-network" + std::to_string(getpid());
  std::ofstream(path, std::ios::binary)
      .write(reinterpret_cast<const char*>(expected.data()), 4 * expected.size())
      .write(reinterpret_cast<const char*>(stored.data()), stored.size());
  const Variable file("QUIREN_TEST_NETWORK", path.c_str());
  EXPECT_TRUE(PassInSecondProcess("*AfterwardsToo"));
  std::filesystem::remove(path);
}

// Runs in the process that EdmaNetworkTest.ConvertsForTheCpu starts. The file has the expected
// results, which are the probabilities of ten classes, and then the stored network.
TEST(EdmaStoredNetwork, DISABLED_AfterwardsToo) {
  std::ifstream file(std::getenv("QUIREN_TEST_NETWORK"), std::ios::binary);
  std::vector<float> expected(10);
  file.read(reinterpret_cast<char*>(expected.data()), 4 * expected.size());
  const Bytes stored(std::istreambuf_iterator<char>(file), {});
  EXPECT_EQ(CallerNetwork::RunStored(stored), expected);
}

// EDMA can only be reached through Kolvex, which this machine lacks. So the interpreter (QVM) has
// to convert the network's input and output, as the test below checks in a second process.
TEST(EdmaWithoutKolvex, ConvertsNothing) {
  const Machine machine(
      R"({"devices": {"NEON": {"version": 1000000}, "EDMA": {"version": 3000000}}})");
  // In this process, the accelerators of earlier tests' machines are still registered.
  EXPECT_TRUE(PassInSecondProcess("*LeavesConversionsToTheInterpreter"));
}
// Runs in the process that the test above starts. The logged execution plan must have the QVM, not
// EDMA, before and after the CPU (NEON).
TEST(EdmaWithoutKolvex, DISABLED_LeavesConversionsToTheInterpreter) {
  const Variable plan("VYKNN_ADAPTER_SHOW_EXEC_PLAN", "1");
  CallerNetwork(/*isRelaxed=*/true).Run("");
  EXPECT_THAT(host::TakeLogTexts(), Contains(HasSubstr("├ QVM\n ├ NEON\n └ QVM\n")));
}

// Changes single bits of the command that EDMA gets for a stored network. Such a network may fail
// or compute something else, but it mustn't harm the process or later networks.
TEST_P(EdmaNetworkTest, SurvivesDamagedCommands) {
  UseMachine(GetParam().version);
  Bytes stored;
  const std::vector<float> expected = RunRelaxed(&stored);

  // Find the command in the stored network.
  const auto descriptor = std::ranges::search(stored, GetParam().descriptorBegin).begin();
  ASSERT_NE(descriptor, stored.end());

  // Change the lowest and the highest bit of each of its bytes, one at a time.
  int changedResults = 0;
  for (size_t i = 0; i < GetParam().descriptorSize; ++i) {
    for (const uint8_t change : {1, 0x80}) {
      descriptor[i] ^= change;
      const Restored restored(stored);
      std::vector<float> classes;
      const bool runs = restored.result == 0 &&
                        CallerNetwork::TryToCompute(restored.compilation.get(), classes) == 0;
      changedResults += !runs || classes != expected;
      descriptor[i] ^= change;
    }
  }

  // Many of the changes must have had an effect. Otherwise, these bytes weren't the command.
  EXPECT_GT(changedResults, 20);
  EXPECT_EQ(CallerNetwork::RunStored(stored), expected);
}

// ZUNA computes the first layers of the network, and the CPU the others. The results must be the
// same whether EDMA or, on a machine without it, the interpreter converts the input and the output.
TEST_P(EdmaNetworkTest, ConvertsForZuna) {
  UseMachine("", kZuna);
  const std::vector<float> expected = RunRelaxed();
  UseMachine(GetParam().version, kZuna);
  EXPECT_EQ(RunRelaxed(), expected);
}

// Returns a model that computes the ReLU of images of 5 x 7 pixels with 3 channels. The number of
// images is dynamic, which the 0 in `dims` stands for: it is only known at an inference.
ModelPtr MakeDynamicModel() {
  QuirenModel* created = nullptr;
  QuirenModel_create(&created);
  ModelPtr model(created);
  const uint32_t dims[] = {0, 5, 7, 3}, input = 0, output = 1;
  const QuirenOperandType images = {QUIREN_TENSOR_FLOAT32, 4, dims, 0, 0};
  QuirenModel_addOperand(created, &images);
  QuirenModel_addOperand(created, &images);
  QuirenModel_addOperation(created, QUIREN_RELU, 1, &input, 1, &output);
  QuirenModel_identifyInputsAndOutputs(created, 1, &input, 1, &output);
  QuirenModel_relaxComputationFloat32toFloat16(created, true);
  EXPECT_EQ(QuirenModel_finish(created), 0);
  return model;
}

// Runs the model above with `batch` images. Element i is i % 999 if i is odd, and otherwise -1,
// which the ReLU turns into 0. Returns the results, or nothing if the inference fails.
std::vector<float> RunDynamic(const CompilationPtr& compilation, uint32_t batch) {
  std::vector<float> values(batch * 5 * 7 * 3), results(values.size());
  for (size_t i = 0; i < values.size(); ++i) values[i] = i % 2 ? 1.0f * (i % 999) : -1;
  const uint32_t dims[] = {batch, 5, 7, 3};
  const QuirenOperandType type = {QUIREN_TENSOR_FLOAT32, 4, dims, 0, 0};
  const ExecutionPtr execution = Start(compilation);
  if (!execution) return {};
  QuirenExecution_setInput(execution.get(), 0, &type, values.data(), 4 * values.size());
  QuirenExecution_setOutput(execution.get(), 0, nullptr, results.data(), 4 * results.size());
  if (QuirenExecution_compute(execution.get()) != 0) results.clear();
  return results;
}

// EDMA converts the input and output of a ReLU that runs on ZUNA. The network is compiled once, and
// each inference has another number of images, so EDMA has to convert another number of elements.
TEST_P(EdmaNetworkTest, ConvertsDynamicBatches) {
  UseMachine(GetParam().version, kZuna);
  const ModelPtr model = MakeDynamicModel();
  const CompilationPtr compilation = Create(model);
  ASSERT_EQ(QuirenCompilation_finish(compilation.get()), 0);
  for (const uint32_t batch : {3, 1, 40}) {
    const std::vector<float> results = RunDynamic(compilation, batch);
    ASSERT_EQ(results.size(), batch * 5 * 7 * 3);
    for (size_t i = 0; i < results.size(); ++i) ASSERT_EQ(results[i], i % 2 ? i % 999 : 0) << i;
  }
}

// Runs a stored network with a dynamic batch 500 times, each time with another damaged byte: it
// gets a random value or 0. The inference may fail, but mustn't harm the process or other networks.
TEST_P(EdmaNetworkTest, SurvivesDamagedDynamicNetworks) {
  UseMachine(GetParam().version, kZuna);
  const ModelPtr model = MakeDynamicModel();
  const CompilationPtr compilation = Create(model);
  ASSERT_EQ(QuirenCompilation_finish(compilation.get()), 0);
  const Bytes stored = Store(compilation);
  std::minstd_rand random;
  for (int i = 0; i < 500; ++i) {
    Bytes changed = stored;
    changed[random() % changed.size()] = i % 2 ? random() : 0;
    RunDynamic(Restored(changed).compilation, /*batch=*/3);
  }
  // The undamaged network still runs.
  EXPECT_FALSE(RunDynamic(compilation, /*batch=*/3).empty());
}

// Of this machine's accelerators, only EDMA can compute a slice. The ReLU layers before and after
// it run on the CPU.
TEST(EdmaSliceNetwork, RunsBetweenLayersOfTheCpu) {
  const EdmaMachine machine("3000000");
  QuirenModel* created = nullptr;
  QuirenModel_create(&created);
  const ModelPtr model(created);
  const uint32_t whole[] = {1, 3, 2, 2}, part[] = {1, 2, 2, 1}, four = 4;
  const QuirenOperandType image = {QUIREN_TENSOR_FLOAT32, 4, whole, 0, 0},
                          slice = {QUIREN_TENSOR_FLOAT32, 4, part, 0, 0},
                          position = {QUIREN_TENSOR_INT32, 1, &four, 0, 0};
  // The operands are the network's input, the result of the first ReLU, the begin and the size of
  // the slice, the slice itself, and the result of the second ReLU.
  for (const auto* type : {&image, &image, &position, &position, &slice, &slice}) {
    ASSERT_EQ(QuirenModel_addOperand(created, type), 0);
  }
  const int32_t begin[] = {0, 1, 0, 1};  // the second row and the second channel
  QuirenModel_setOperandValue(created, 2, begin, sizeof(begin));
  QuirenModel_setOperandValue(created, 3, part, sizeof(part));
  const uint32_t operands[] = {0, 1, 2, 3, 4, 5};
  QuirenModel_addOperation(created, QUIREN_RELU, 1, &operands[0], 1, &operands[1]);
  QuirenModel_addOperation(created, QUIREN_SLICE, 3, &operands[1], 1, &operands[4]);
  QuirenModel_addOperation(created, QUIREN_RELU, 1, &operands[4], 1, &operands[5]);
  QuirenModel_identifyInputsAndOutputs(created, 1, &operands[0], 1, &operands[5]);
  ASSERT_EQ(QuirenModel_finish(created), 0);

  const CompilationPtr compilation = Create(model);
  ASSERT_EQ(QuirenCompilation_finish(compilation.get()), 0);
  const ExecutionPtr execution = Start(compilation);
  const float input[] = {1, 2, 3, 4, 5, -6, 7, 8, 9, 10, 11, -12};
  float output[4];
  QuirenExecution_setInput(execution.get(), 0, nullptr, input, sizeof(input));
  QuirenExecution_setOutput(execution.get(), 0, nullptr, output, sizeof(output));
  ASSERT_EQ(QuirenExecution_compute(execution.get()), 0);
  // The slice has the second channel of the last two rows: -6, 8, 10 and -12. ReLU makes the
  // negative numbers 0.
  EXPECT_THAT(output, testing::ElementsAre(0, 8, 10, 0));
}

}  // namespace
}  // namespace quiren::test
