#include "api/Registrations.h"
#include "tests/api/RandomModel.h"
#include "tests/api/Surroundings.h"
#include "tests/api/mapping/TestModel.h"

// Runs random networks with a dynamic batch, or with branches and loops. A dynamic batch is a
// number of images that isn't known when the network is compiled. The parameter is the machine's
// accelerators.

namespace quiren::test {
namespace {

class RandomModelTest : public testing::TestWithParam<std::string> {
 protected:
  RandomModelTest() { RegisterAll(); }

  // Calls `check(network, batch, compilation)` for random networks, without the operations that the
  // machine doesn't support. With `depth` 0, they have a dynamic batch, and `batch` is 0. Else they
  // have branches and loops, which are nested up to this depth. QUIREN_RANDOM_NETWORKS changes the
  // number of networks, and QUIREN_FIRST is the first one's number.
  template <typename F>
  static void ForEachNetwork(uint32_t depth, F check) {
    const char* given = std::getenv("QUIREN_RANDOM_NETWORKS");
    const uint32_t networks = given ? std::atoi(given) : depth == 0 ? 60 : 20;
    const char* start = std::getenv("QUIREN_FIRST");
    const uint32_t first = start ? std::atoi(start) : 0;
    uint32_t testedNetworks = 0;
    for (uint32_t i = first; i < first + networks; ++i) {
      RandomModel network(i, depth);
      const uint32_t batch = depth == 0 ? 0 : 1 + i % 3;
      if (!network.KeepSupported(batch) || (depth != 0 && !network.HasDecisions())) continue;
      ++testedNetworks;
      SCOPED_TRACE(fmt::format("network {}\n{}", i, network.Print()));
      const ModelPtr model = network.MakeModel(batch);
      const CompilationPtr compilation = Create(model);
      ASSERT_EQ(QuirenCompilation_finish(compilation.get()), QUIREN_NO_ERROR);
      ASSERT_NO_FATAL_FAILURE(check(network, batch, compilation));
    }
    if (given) std::printf("%u of %u taken\n", testedNetworks, networks);
    EXPECT_GT(testedNetworks, 0u);
  }

 private:
  const Machine machine_{
      R"({"global": {"kolvex_present": true, "kolvex_version": 2000000}, "devices": {"NEON": {}, )" +
      GetParam() + "}}"};
};

// Compiles networks without branches and loops for a dynamic batch, and runs them with several
// batches. The outputs must be equal to those of the same network, compiled for exactly this batch.
TEST_P(RandomModelTest, ADynamicBatchGivesTheSameAsAFixedOne) {
  ForEachNetwork(0, [](const RandomModel& network, uint32_t, const CompilationPtr& dynamic) {
    const ExecutionPtr execution = Start(dynamic);
    ASSERT_TRUE(execution);
    // For other fixed batches, old generations of ZUNA leave some operations to the CPU, which
    // rounds differently.
    for (const uint32_t batch : {1, 4, 8, 2}) {
      const ModelPtr fixed = network.MakeModel(batch);
      const CompilationPtr plain = Create(fixed);
      ASSERT_EQ(QuirenCompilation_finish(plain.get()), QUIREN_NO_ERROR);
      const auto expected = network.Infer(Start(plain), batch);
      ASSERT_TRUE(expected);
      EXPECT_TRUE(network.Infer(execution, batch) == expected) << batch << " images";
    }
  });
}

// Runs networks with branches and loops, nested up to depth 2, and compares their outputs with
// those of InferInParts. That function takes the decisions itself, and only runs the operations
// between them as networks. A network that was stored and restored must give the same outputs, too.
//
// One network in thousands fails, since it rounds differently if its parts are fused.
TEST_P(RandomModelTest, BranchesAndLoopsGiveTheSameAsIfTheCallerDecided) {
  ForEachNetwork(2, [](const RandomModel& network, uint32_t batch, const CompilationPtr& made) {
    const std::vector<uint8_t> stored = Store(made);
    const Restored restored(stored);
    ASSERT_TRUE(restored.compilation);
    const ExecutionPtr execution = Start(made), restoredExecution = Start(restored.compilation);
    ASSERT_TRUE(execution && restoredExecution);
    for (uint32_t seed = 0; seed < 4; ++seed) {
      const Buffers inputs = network.MakeInputs(batch, seed);
      const auto answer = network.Infer(execution, batch, inputs);
      ASSERT_TRUE(answer);
      EXPECT_TRUE(network.Infer(restoredExecution, batch, inputs) == answer)
          << "restored, inputs " << seed;
      // If a part can't run in half precision, the whole network runs in floats.
      const auto isRight = [&](bool isRelaxed) {
        return *answer == network.InferInParts(batch, inputs, isRelaxed);
      };
      EXPECT_TRUE(isRight(true) || isRight(false)) << "inputs " << seed;
    }
  });
}

// Callers can do without conversions and hand over tensors in the accelerator's layout. But
// branches and loops run on the interpreter, which doesn't know that layout, and must get converted
// tensors.
TEST_P(RandomModelTest, BranchesKeepConversionsThatTheirCallerGoesWithout) {
  ForEachNetwork(2, [](const RandomModel& network, uint32_t batch, const CompilationPtr&) {
    const ModelPtr model = network.MakeModel(batch, /*isRelaxed=*/false);
    QuirenModel_suppressInputConversion(model.get(), true);
    QuirenModel_suppressOutputConversion(model.get(), true);
    const CompilationPtr compilation = Create(model);
    // Some networks don't compile, since they would need the same input in two layouts.
    if (QuirenCompilation_finish(compilation.get()) != QUIREN_NO_ERROR) return;
    const Buffers inputs = network.MakeInputs(batch, /*seed=*/0);
    const Buffers expected = network.InferInParts(batch, inputs, /*isRelaxed=*/false);
    // Returns whether the accelerator's layout has no padding, so that the numbers can be compared.
    const auto arePlain = [&](const Buffers& buffers, auto getPaddedSize) {
      for (size_t i = 0, size = 0; i < buffers.size(); ++i) {
        EXPECT_EQ(getPaddedSize(compilation.get(), i, &size), 0);
        if (size != buffers[i].size()) return false;
      }
      return true;
    };
    if (arePlain(inputs, QuirenCompilation_getInputPaddedSize) &&
        arePlain(expected, QuirenCompilation_getOutputPaddedSize)) {
      EXPECT_TRUE(network.Infer(Start(compilation), batch, inputs) == expected);
    }
  });
}

INSTANTIATE_TEST_SUITE_P(
    Machines, RandomModelTest,
    testing::Values(R"("ZUNA": {"version": 1005000})", R"("ZUNA": {"version": 1007000})",
                    R"("ZUNA": {"version": 2000000}, "EDMA": {"version": 3000000})",
                    R"("ZUNA": {"version": 2001000}, "EDMA": {"version": 2000000})",
                    R"("ZUNA": {"version": 3000000}, "GPU": {}, "IMG": {})",
                    R"("KIPU": {}, "VPU": {"version": 2000000})"));

// A network with two operations that don't depend on each other: a cast to half precision with a
// dynamic batch, and a branch. Each of them would also run alone on the interpreter.
TEST(DynamicBatch, WorksBesideABranch) {
  const Machine machine(R"({"devices": {"NEON": {}}})");
  RegisterAll();

  const ChoiceModel choice;
  const TestOperand flag = {QUIREN_TENSOR_BOOL8, {1}};

  // The cast, of rows of two floats. Operand 0 is its input, and operand 1 its result.
  TestModel network(QUIREN_CAST, {X({0, 2})}, {{QUIREN_TENSOR_FLOAT16, {0, 2}}});

  // The branch. Its operands are the condition, the models for true and false, and the two inputs
  // that these models get. The first model returns the first input, and the other one the second.
  std::vector<uint32_t> operands = {network.Add(flag)};
  for (const ModelPtr& branch : {std::ref(choice.second), std::ref(choice.third)}) {
    operands.push_back(network.Add({QUIREN_SUBGRAPH, {}}));
    QuirenModel_setOperandValueFromModel(&network.model, operands.back(), branch.get());
  }
  for (int i = 0; i < 2; ++i) operands.push_back(network.Add(flag));
  const uint32_t chosen = network.Add(flag);
  QuirenModel_addOperation(&network.model, QUIREN_IF, 5, operands.data(), 1, &chosen);
  const uint32_t inputs[] = {0, operands[0], operands[3], operands[4]}, outputs[] = {1, chosen};
  QuirenModel_identifyInputsAndOutputs(&network.model, 4, inputs, 2, outputs);
  QuirenModel_finish(&network.model);

  const CompilationPtr compilation = Create(&network.model);
  ASSERT_EQ(QuirenCompilation_finish(compilation.get()), QUIREN_NO_ERROR);

  // Run it with a batch of three rows. The condition is false, so the branch must return its second
  // input, `yes`.
  const ExecutionPtr execution = Start(compilation);
  const std::array<float, 6> numbers = {1, 2, 1, 2, 1, 2};
  const uint8_t no = 0, yes = 1;
  std::array<uint16_t, 6> halves = {};
  uint8_t answer = 9;  // neither `no` nor `yes`
  const uint32_t extents[] = {3, 2};
  const QuirenOperandType from = {QUIREN_TENSOR_FLOAT32, 2, extents, 0, 0},
                          to = {QUIREN_TENSOR_FLOAT16, 2, extents, 0, 0};
  QuirenExecution_setInput(execution.get(), 0, &from, numbers.data(), sizeof numbers);
  QuirenExecution_setInput(execution.get(), 1, nullptr, &no, 1);
  QuirenExecution_setInput(execution.get(), 2, nullptr, &no, 1);
  QuirenExecution_setInput(execution.get(), 3, nullptr, &yes, 1);
  QuirenExecution_setOutput(execution.get(), 0, &to, halves.data(), sizeof halves);
  QuirenExecution_setOutput(execution.get(), 1, nullptr, &answer, 1);
  EXPECT_EQ(QuirenExecution_compute(execution.get()), QUIREN_NO_ERROR);
  // 0x3C00 is 1 in half precision, and 0x4000 is 2.
  EXPECT_THAT(halves, testing::ElementsAre(0x3C00, 0x4000, 0x3C00, 0x4000, 0x3C00, 0x4000));
  EXPECT_EQ(answer, yes);
}

// A batch that is too large for the accelerators' memory fails. Afterwards, the same execution must
// run smaller ones. EDMA converts the images for ZUNA, which needs 16 bytes for each of their
// bytes.
TEST(DynamicBatch, WorksAfterOneThatWasTooLarge) {
  const Machine machine(
      R"({"global": {"kolvex_present": true, "kolvex_version": 2000000}, "devices":
          {"NEON": {}, "ZUNA": {"version": 2000000}, "EDMA": {"version": 3000000}}})");
  RegisterAll();

  constexpr uint32_t kHeight = 256, kWidth = 1024, kImageSize = kHeight * kWidth;
  const TestOperand image = {.type = QUIREN_TENSOR_QUANT8_ASYMM,
                             .dimensions = {0, kHeight, kWidth, 1},
                             .isInput = true,
                             .scale = 1};
  TestModel network(QUIREN_RELU, {image}, {image});
  const uint32_t input = 0, output = 1;
  QuirenModel_identifyInputsAndOutputs(&network.model, 1, &input, 1, &output);
  QuirenModel_finish(&network.model);
  const CompilationPtr compilation = Create(&network.model);
  ASSERT_EQ(QuirenCompilation_finish(compilation.get()), QUIREN_NO_ERROR);
  const ExecutionPtr execution = Start(compilation);

  // Runs a batch whose first image consists of sevens, which the ReLU doesn't change. The other
  // images aren't initialised, so that the system needn't provide memory for them.
  const auto run = [&](uint32_t batch) {
    const auto from = std::make_unique_for_overwrite<uint8_t[]>(batch * kImageSize);
    const auto to = std::make_unique_for_overwrite<uint8_t[]>(batch * kImageSize);
    std::fill_n(from.get(), kImageSize, 7);
    const uint32_t extents[] = {batch, kHeight, kWidth, 1};
    const QuirenOperandType type = {image.type, 4, extents, image.scale, 0};
    QuirenExecution_setInput(execution.get(), 0, &type, from.get(), batch * kImageSize);
    QuirenExecution_setOutput(execution.get(), 0, &type, to.get(), batch * kImageSize);
    const int result = QuirenExecution_compute(execution.get());
    if (result == QUIREN_NO_ERROR) {
      EXPECT_TRUE(std::all_of(to.get(), to.get() + kImageSize, [](uint8_t x) { return x == 7; }));
    }
    return result;
  };
  EXPECT_EQ(run(250), QUIREN_OP_FAILED);
  EXPECT_EQ(run(1), QUIREN_NO_ERROR);
}

}  // namespace
}  // namespace quiren::test
