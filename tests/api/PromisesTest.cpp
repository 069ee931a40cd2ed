#include "api/Registrations.h"
#include "tests/api/SmallModels.h"
#include "tests/api/Surroundings.h"
#include "tests/api/mapping/TestModel.h"

// What QuirenModel_getSupportedOperations promises of very large tensors compiles.

namespace quiren::test {
namespace {

class PromisesTest : public testing::TestWithParam<const char*> {
 protected:
  // Whether the operation is promised.
  static bool Ask(TestModel& model, const std::vector<uint32_t>& inputs, uint32_t output) {
    QuirenModel_identifyInputsAndOutputs(&model.model, inputs.size(), inputs.data(), 1, &output);
    EXPECT_EQ(QuirenModel_finish(&model.model), 0);
    bool isPromised = false;
    EXPECT_EQ(QuirenModel_getSupportedOperations(&model.model, &isPromised, 1), 0);
    EXPECT_EQ(QuirenCompilation_finish(Create(&model.model).get()) == 0, isPromised);
    return isPromised;
  }
};

TEST_P(PromisesTest, HoldForLargeTensors) {
  const Machine machine(fmt::format(
      R"({{"global": {{"kolvex_present": true, "kolvex_version": 2000000}}, "devices": {{{}}}}})",
      GetParam()));
  RegisterAll();
  const auto bytes = [](Dimensions dimensions) {
    return TestOperand{QUIREN_TENSOR_QUANT8_ASYMM, std::move(dimensions), {}, false, 0.5f};
  };
  // Of 2 GB, and such that fill more in the accelerator's memory.
  const Dimensions pictures[] = {
      {1, 64, 64, 16}, {1, 8000, 8000, 33}, {1, 12000, 12000, 1}, {2, 20000, 20000, 3}};
  for (const Dimensions& picture : pictures) {
    SCOPED_TRACE(testing::PrintToString(picture));
    const bool isSmall = picture[1] == 64;
    TestModel pool(QUIREN_MAX_POOL_2D,
                   {bytes(picture), I(QUIREN_PADDING_SAME), I(1), I(1), I(3), I(3), I(0)},
                   std::vector{bytes(picture)});
    EXPECT_EQ(Ask(pool, {0}, 7), isSmall);

    Dimensions joined = picture;
    joined[3] *= 2;
    TestModel concat(QUIREN_CONCATENATION, {bytes(picture), bytes(picture), I(3)},
                     std::vector{bytes(joined)});
    EXPECT_EQ(Ask(concat, {0, 1}, 3), isSmall);
  }
}
INSTANTIATE_TEST_SUITE_P(, PromisesTest,
                         testing::Values(R"("ZUNA": {"version": 1005000})",
                                         R"("ZUNA": {"version": 1007000})",
                                         R"("ZUNA": {"version": 2000000})",
                                         R"("ZUNA": {"version": 2001000})",
                                         R"("ZUNA": {"version": 3000000})"));

}  // namespace
}  // namespace quiren::test
