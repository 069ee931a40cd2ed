#include <gtest/gtest.h>

#include <deque>
#include <set>

#include "tests/api/SmallModels.h"
#include "tests/support/ZunaRun.h"

// The optimisation hints by which a caller allows the planner to cut a network into tiles.

namespace quiren::zuna {
namespace {

using namespace test::zuna_run;  // NOLINT: this is what the tests are about

// A batch of three images and two convolutions, described through the C interface.
class CallersBatch {
 public:
  CallersBatch() {
    QuirenModel* model = nullptr;
    QuirenModel_create(&model);
    model_.reset(model);
    uint32_t x = AddTensor({3, 80, 80, 8}, 0.01f);
    const uint32_t input = x;
    for (int i = 0; i < 2; ++i) {
      const uint32_t result = AddTensor({3, 80, 80, 8}, 0.02f);
      const uint32_t operands[] = {x,
                                   AddFilter(),
                                   AddBias(),
                                   AddInt(QUIREN_PADDING_SAME),
                                   AddInt(1),
                                   AddInt(1),
                                   AddInt(QUIREN_FUSED_RELU)};
      EXPECT_EQ(QuirenModel_addOperation(model, QUIREN_CONV_2D, 7, operands, 1, &result), 0);
      x = result;
    }
    QuirenModel_identifyInputsAndOutputs(model, 1, &input, 1, &x);
    EXPECT_EQ(QuirenModel_finish(model), 0);
  }

  // Compiles the network with this hint, or with none if it is 0. Returns its results for images
  // that are the same in each call.
  std::vector<uint8_t> Run(uint32_t hint) const {
    const test::CompilationPtr compilation = test::Create(model_);
    EXPECT_EQ(QuirenCompilation_setOptimizationHint(compilation.get(), hint), 0);
    EXPECT_EQ(QuirenCompilation_finish(compilation.get()), 0);
    std::vector<uint8_t> images(3 * 80 * 80 * 8);
    for (size_t i = 0; i < images.size(); ++i) images[i] = i * 7 % 251;
    // The output is as large as the input.
    return test::Infer(test::Start(compilation), {images}, {images})[0];
  }

 private:
  // These add an operand to the model and return its number.
  uint32_t Add(const QuirenOperandType& type) {
    QuirenModel_addOperand(model_.get(), &type);
    return operands_++;
  }
  uint32_t AddTensor(const std::vector<uint32_t>& dims, float scale) {
    return Add({QUIREN_TENSOR_QUANT8_ASYMM, uint32_t(dims.size()), dims.data(), scale, 128});
  }
  template <typename T>
  uint32_t SetValue(uint32_t operand, const std::vector<T>& values) {
    QuirenModel_setOperandValue(model_.get(), operand, values.data(), values.size() * sizeof(T));
    return operand;
  }
  uint32_t AddFilter() { return SetValue(AddTensor({8, 3, 3, 8}, 0.01f), filter_); }
  uint32_t AddBias() {
    const uint32_t eight = 8;
    const bool isFirstConvolution = operands_ < 5;  // the first bias is operand 3
    const float inputScale = isFirstConvolution ? 0.01f : 0.02f;
    return SetValue(Add({QUIREN_TENSOR_INT32, 1, &eight, inputScale * 0.01f, 0}), bias_);
  }
  uint32_t AddInt(int32_t value) {
    return SetValue(Add({QUIREN_INT32, 0, nullptr, 0, 0}), ints_.emplace_back(1, value));
  }

  test::ModelPtr model_;
  uint32_t operands_ = 0;
  std::vector<uint8_t> filter_ = [] {
    std::vector<uint8_t> weights(8 * 3 * 3 * 8);
    for (size_t i = 0; i < weights.size(); ++i) weights[i] = 100 + i * 5 % 57;
    return weights;
  }();
  std::vector<int32_t> bias_ = {100, 200, 300, 400, -100, -200, -300, -400};
  std::deque<std::vector<int32_t>> ints_;  // never moves them: the model may point there
};

class HintsTest : public ZunaPhoneTest {};

// The hints allow the planner to compute the images of a batch one by one, to compute layers tile
// by tile, and to use several cores. The results must be the same as without hints.
TEST_P(HintsTest, DontChangeResults) {
  const CallersBatch batch;
  const std::vector<uint8_t> expected = batch.Run(/*hint=*/0);
  // If most results were the same number, the comparisons below would hardly notice a fault.
  EXPECT_GT(std::set(expected.begin(), expected.end()).size(), 50u);

  constexpr uint32_t kAll =
      QUIREN_OPTIMIZE_BATCH | QUIREN_OPTIMIZE_DEPTH_FIRST | QUIREN_OPTIMIZE_MULTI_CORE;
  for (const uint32_t hint :
       {uint32_t{QUIREN_OPTIMIZE_BATCH}, uint32_t{QUIREN_OPTIMIZE_DEPTH_FIRST},
        uint32_t{QUIREN_OPTIMIZE_MULTI_CORE}, kAll}) {
    EXPECT_TRUE(batch.Run(hint) == expected) << "hint " << hint;
  }
}

INSTANTIATE_TEST_SUITE_P(Generations, HintsTest, kPhones);
INSTANTIATE_TEST_SUITE_P(Zuna30, HintsTest,
                         testing::Values(std::pair(TargetId::ZUNA_3_0, /*version=*/3000000)));

}  // namespace
}  // namespace quiren::zuna
