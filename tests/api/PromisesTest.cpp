#include "api/Registrations.h"
#include "tests/api/SmallModels.h"
#include "tests/api/Surroundings.h"
#include "tests/api/mapping/TestModel.h"

// Checks that a model compiles if QuirenModel_getSupportedOperations says that all of its
// operations are supported, however large the tensors are. That is called a promise here.

namespace quiren::test {
namespace {

// Runs on each version of ZUNA, with the copy engine EDMA. The parameter is the version of ZUNA,
// such as 1'005'000 for ZUNA 1.5.
class PromisesTest : public testing::TestWithParam<int> {
 protected:
  PromisesTest()
      : machine_(fmt::format(R"({{"global": {{"kolvex_present": true, "kolvex_version": 2000000}},
              "devices": {{"ZUNA": {{"version": {}}}, "EDMA": {{"version": {}}}}}}})",
                             GetParam(), GetParam() < 3'000'000 ? 2'000'000 : 3'000'000)) {
    RegisterAll();
  }

  // Returns an operand of quantised 8-bit numbers.
  static TestOperand Bytes(Dimensions dimensions) {
    return {QUIREN_TENSOR_QUANT8_ASYMM, std::move(dimensions), {}, false, 0.5f};
  }
  // Returns whether QuirenModel_getSupportedOperations promises that the model's only operation is
  // supported. Expects the model to compile if it does, and to fail if it doesn't. `inputs` and
  // `output` are the indexes of the network's operands.
  static bool CheckPromise(TestModel& model, const std::vector<uint32_t>& inputs, uint32_t output) {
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
  // ZUNA can address 2 GiB of a tensor, and may have to pad each pixel to a multiple of 16 bytes.
  // With this padding, all images but the first are larger, so their operations must be refused.
  const Dimensions images[] = {
      {1, 64, 64, 16}, {1, 8000, 8000, 33}, {1, 12000, 12000, 1}, {1, 20000, 20000, 3}};
  for (const Dimensions& image : images) {
    SCOPED_TRACE(testing::PrintToString(image));
    const bool isSmall = image == images[0];

    TestModel pool(QUIREN_MAX_POOL_2D,
                   {Bytes(image), I(QUIREN_PADDING_SAME), /*strideW=*/I(1), /*strideH=*/I(1),
                    /*windowW=*/I(3), /*windowH=*/I(3), I(QUIREN_FUSED_NONE)},
                   std::vector{Bytes(image)});
    EXPECT_EQ(CheckPromise(pool, /*inputs=*/{0}, /*output=*/7), isSmall);

    Dimensions joined = image;
    joined[3] *= 2;
    TestModel concat(QUIREN_CONCATENATION, {Bytes(image), Bytes(image), /*axis=*/I(3)},
                     std::vector{Bytes(joined)});
    EXPECT_EQ(CheckPromise(concat, /*inputs=*/{0, 1}, /*output=*/3), isSmall);
  }
}

// The elements stay in their order, so that the transposition is only a reshape. But ZUNA 1.5 and
// 1.7 can't reshape more than 255 images if these have few channels, as the result has here.
TEST_P(PromisesTest, HoldForTransposedPixels) {
  TestModel model(QUIREN_TRANSPOSE, {Bytes({256, 1, 1, 2000}), Ints({0, 3, 1, 2})},
                  std::vector{Bytes({256, 2000, 1, 1})});
  EXPECT_EQ(CheckPromise(model, /*inputs=*/{0}, /*output=*/2), GetParam() >= 2'000'000);
}

// The caller's floats take a bit less than 2 GiB with 8 channels, and more with 9. Both must
// compile, since the accelerator has the tensor in half precision, where it takes less than 2 GiB.
TEST_P(PromisesTest, HoldForLargeFloatsOfTheCaller) {
  for (const uint32_t channels : {8, 9}) {
    TestModel model(QUIREN_RELU, {X({1, 8000, 8000, channels})},
                    std::vector<Dimensions>{{1, 8000, 8000, channels}});
    QuirenModel_relaxComputationFloat32toFloat16(&model.model, true);
    EXPECT_TRUE(CheckPromise(model, /*inputs=*/{0}, /*output=*/1)) << channels << " channels";
  }
}

INSTANTIATE_TEST_SUITE_P(, PromisesTest,
                         testing::Values(1'005'000, 1'007'000, 2'000'000, 2'001'000, 3'000'000));

// The library can't convert QUIREN_LOG and QUIREN_RNN into layers, and 999 is no operation's code.
// Compiling fails if a model or one of its branches has such an operation, even if no other
// operation reads its result.
TEST(Promises, AreNotMadeForOperationsThatCantBeConverted) {
  const Machine machine(R"({"devices": {"NEON": {}}})");
  RegisterAll();
  const TestOperand row = X({1, 4});
  const std::vector<Dimensions> result = {{1, 4}};
  TestModel branch(QUIREN_LOG, {row}, result);
  branch.Finish();
  for (const int32_t operation : {+QUIREN_LOG, +QUIREN_RNN, 999, +QUIREN_IF}) {
    SCOPED_TRACE(operation);
    // The first operation is a ReLU, which is supported.
    TestModel model(QUIREN_RELU, {row}, result);

    // The second one is `operation`. It reads the same input, and nothing reads its result.
    std::vector<uint32_t> inputs = {0};
    if (operation == QUIREN_IF) {
      // The condition, the models of the two branches, and the input that they get.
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

// An operand refers to a model that can't be converted. Compiling fails then, even if no operation
// runs this model.
TEST(Promises, AreNotMadeBesideAModelThatCantBeConverted) {
  const Machine machine(R"({"devices": {"NEON": {}}})");
  RegisterAll();
  TestModel unused(QUIREN_LOG, {X({1, 4})}, std::vector<Dimensions>{{1, 4}});
  unused.Finish();
  TestModel model(QUIREN_RELU, {X({1, 4})}, std::vector<Dimensions>{{1, 4}});
  QuirenModel_setOperandValueFromModel(&model.model, model.Add({QUIREN_SUBGRAPH, {}}),
                                       &unused.model);
  model.Finish();

  bool isPromised = true;
  EXPECT_EQ(QuirenModel_getSupportedOperations(&model.model, &isPromised, 1), 0);
  EXPECT_FALSE(isPromised);
  EXPECT_EQ(QuirenCompilation_finish(Create(&model.model).get()), QUIREN_COMPILE_FAILED);
}

// The accelerators' addresses have 32 bits, for 4.3 GB. Each of the three tensors takes 1.6 GB, so
// there are addresses for each of them, but not for all together. Compiling must fail then,
// although the accelerators support the operation.
TEST(Promises, CompilingFailsIfTheTensorsNeedTooManyAddresses) {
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
