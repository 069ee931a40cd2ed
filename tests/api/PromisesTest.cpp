#include "api/Registrations.h"
#include "tests/api/SmallModels.h"
#include "tests/api/Surroundings.h"
#include "tests/api/mapping/TestModel.h"

// Checks that a model compiles if QuirenModel_getSupportedOperations says that all of its
// operations are supported, however large the tensors are. That is called a promise here.

namespace quiren::test {
namespace {

// Runs on each generation of ZUNA, with the copy engine EDMA. The parameter is the generation's
// version.
class PromisesTest : public testing::TestWithParam<int> {
 protected:
  PromisesTest()
      : machine_(fmt::format(R"({{"global": {{"kolvex_present": true, "kolvex_version": 2000000}},
              "devices": {{"ZUNA": {{"version": {}}}, "EDMA": {{"version": {}}}}}}})",
                             GetParam(), GetParam() < 3'000'000 ? 2'000'000 : 3'000'000)) {
    RegisterAll();
  }

  static TestOperand Bytes(Dimensions dimensions) {
    return {QUIREN_TENSOR_QUANT8_ASYMM, std::move(dimensions), {}, false, 0.5f};
  }
  // Returns whether the model's operation is said to be supported. Expects it to compile in this
  // case only.
  static bool Ask(TestModel& model, const std::vector<uint32_t>& inputs, uint32_t output) {
    QuirenModel_identifyInputsAndOutputs(&model.model, inputs.size(), inputs.data(), 1, &output);
    EXPECT_EQ(QuirenModel_finish(&model.model), 0);
    bool isPromised = false;
    EXPECT_EQ(QuirenModel_getSupportedOperations(&model.model, &isPromised, 1), 0);
    EXPECT_EQ(QuirenCompilation_finish(Create(&model.model).get()) == 0, isPromised);
    return isPromised;
  }

 private:
  const Machine machine_;
};

TEST_P(PromisesTest, HoldForLargeTensors) {
  // All but the first take about 2 GB, or more than that in the accelerator's memory, where they
  // are padded.
  const Dimensions images[] = {
      {1, 64, 64, 16}, {1, 8000, 8000, 33}, {1, 12000, 12000, 1}, {1, 20000, 20000, 3}};
  for (const Dimensions& image : images) {
    SCOPED_TRACE(testing::PrintToString(image));
    const bool isSmall = image[1] == 64;
    TestModel pool(QUIREN_MAX_POOL_2D,
                   {Bytes(image), I(QUIREN_PADDING_SAME), I(1), I(1), I(3), I(3), I(0)},
                   std::vector{Bytes(image)});
    EXPECT_EQ(Ask(pool, {0}, 7), isSmall);

    Dimensions joined = image;
    joined[3] *= 2;
    TestModel concat(QUIREN_CONCATENATION, {Bytes(image), Bytes(image), I(3)},
                     std::vector{Bytes(joined)});
    EXPECT_EQ(Ask(concat, {0, 1}, 3), isSmall);
  }
}

// The elements stay in their order, so that the transposition is only a reshape. But old
// generations have no command that reshapes so many images.
TEST_P(PromisesTest, HoldForTransposedPixels) {
  TestModel model(QUIREN_TRANSPOSE, {Bytes({256, 1, 1, 2000}), Ints({0, 3, 1, 2})},
                  std::vector{Bytes({256, 2000, 1, 1})});
  EXPECT_EQ(Ask(model, {0}, 2), GetParam() >= 2'000'000);
}

// The caller's floats take about 2 GB, but the accelerator has them in half precision.
TEST_P(PromisesTest, HoldForLargeFloatsOfTheCaller) {
  for (const uint32_t channels : {8, 9}) {
    TestModel model(QUIREN_RELU, {X({1, 8000, 8000, channels})},
                    std::vector<Dimensions>{{1, 8000, 8000, channels}});
    QuirenModel_relaxComputationFloat32toFloat16(&model.model, true);
    EXPECT_TRUE(Ask(model, {0}, 1)) << channels;
  }
}

INSTANTIATE_TEST_SUITE_P(, PromisesTest,
                         testing::Values(1'005'000, 1'007'000, 2'000'000, 2'001'000, 3'000'000));

// Compiling fails if a model has such an operation, even if no other operation reads its result.
TEST(Promises, AreNotMadeForOperationsThatNoModelCanHave) {
  const Machine machine(R"({"devices": {"NEON": {}}})");
  RegisterAll();
  const TestOperand row = X({1, 4});
  const std::vector<Dimensions> result = {{1, 4}};
  TestModel branch(QUIREN_LOG, {row}, result);
  branch.Finish();
  for (const int32_t operation : {+QUIREN_LOG, +QUIREN_RNN, 999, +QUIREN_IF}) {
    SCOPED_TRACE(operation);
    TestModel model(QUIREN_RELU, {row}, result);
    std::vector<uint32_t> inputs = {0};
    if (operation == QUIREN_IF) {
      inputs = {model.Add(X({1}, QUIREN_TENSOR_BOOL8)), model.Add({QUIREN_SUBGRAPH, {}}),
                model.Add({QUIREN_SUBGRAPH, {}}), 0};
      for (const uint32_t i : {1, 2}) {
        QuirenModel_setOperandValueFromModel(&model.model, inputs[i], &branch.model);
      }
    }
    const uint32_t unread = model.Add({QUIREN_TENSOR_FLOAT32, {1, 4}});
    QuirenModel_addOperation(&model.model, operation, inputs.size(), inputs.data(), 1, &unread);
    model.Finish();
    bool isPromised[2] = {};
    EXPECT_EQ(QuirenModel_getSupportedOperations(&model.model, isPromised, 2), 0);
    EXPECT_THAT(isPromised, testing::ElementsAre(true, false));
    EXPECT_EQ(QuirenCompilation_finish(Create(&model.model).get()), QUIREN_COMPILE_FAILED);
  }
}

// The accelerator's memory has room for each of these tensors, but not for all of them together.
TEST(Promises, EndWhereMemoryDoes) {
  for (const char* device : {R"("ZUNA": {"version": 2000000})", R"("ZUNA": {"version": 3000000})",
                             R"("VPU": {"version": 2000000})"}) {
    SCOPED_TRACE(device);
    const Machine machine(fmt::format(
        R"({{"global": {{"kolvex_present": true, "kolvex_version": 2000000}},
            "devices": {{"NEON": {{}}, {}}}}})",
        device));
    RegisterAll();
    const TestOperand image = {QUIREN_TENSOR_QUANT8_ASYMM, {1, 10000, 10000, 16}, {}, false, 0.5f};
    TestModel model(QUIREN_MAXIMUM, {image, image}, std::vector{image});
    const uint32_t inputs[] = {0, 1}, output = 2;
    QuirenModel_identifyInputsAndOutputs(&model.model, 2, inputs, 1, &output);
    EXPECT_EQ(QuirenModel_finish(&model.model), 0);
    EXPECT_EQ(QuirenCompilation_finish(Create(&model.model).get()), QUIREN_COMPILE_FAILED);
  }
}

}  // namespace
}  // namespace quiren::test
