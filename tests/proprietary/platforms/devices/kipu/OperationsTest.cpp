// Runs operations of the public C interface on the simulated KIPU, and compares their results with
// those of the CPU.

#include "api/StoredNetwork.h"
#include "qir/serialization/CompiledNetworkLoader.h"
#include "tests/api/SmallModels.h"
#include "tests/api/Surroundings.h"
#include "tests/api/mapping/TestModel.h"
#include "tests/support/KipuNetwork.h"

namespace quiren::test {
namespace {

struct Operation {
  int32_t type;
  std::vector<TestOperand> inputs;
  std::vector<quiren::Dimensions> outputs;
};

// Returns a constant operand for weights, with arbitrary values between -1 and 1.
TestOperand W(const quiren::Dimensions& dimensions) {
  TestOperand operand = C(dimensions);
  std::vector<float> values(operand.value.size() / sizeof(float));
  for (size_t i = 0; i < values.size(); ++i) values[i] = std::sin(i * 1.7f + 1);
  operand.value = ToValue(values);
  return operand;
}

const TestOperand kImage = X({1, 11, 13, 6}), kRow = X({3, 10});
const quiren::Dimensions kSame = {1, 11, 13, 6};

// clang-format off
const Operation kOperations[] = {
    {QUIREN_CONV_2D, {kImage, W({5, 3, 3, 6}), W({5}), I(1), I(2), I(2), I(1)}, {{1, 6, 7, 5}}},
    {QUIREN_DEPTHWISE_CONV_2D, {kImage, W({1, 3, 3, 6}), W({6}), I(1), I(1), I(1), I(1), I(3)}, {kSame}},
    {QUIREN_FULLY_CONNECTED, {kRow, W({7, 10}), W({7}), I(0)}, {{3, 7}}},
    {QUIREN_AVERAGE_POOL_2D, {kImage, I(1), I(2), I(2), I(3), I(3), I(0)}, {{1, 6, 7, 6}}},
    {QUIREN_MAX_POOL_2D, {kImage, I(2), I(2), I(2), I(2), I(2), I(0)}, {{1, 5, 6, 6}}},
    {QUIREN_ADD, {kImage, kImage, I(1)}, {kSame}},
    {QUIREN_SUB, {kImage, W({6}), I(0)}, {kSame}},
    {QUIREN_MUL, {kImage, kImage, I(0)}, {kSame}},
    {QUIREN_MAXIMUM, {kImage, kImage}, {kSame}},
    {QUIREN_MINIMUM, {kImage, W({6})}, {kSame}},
    {QUIREN_PRELU, {kImage, W({6})}, {kSame}},
    {QUIREN_RELU, {kImage}, {kSame}},
    {QUIREN_RELU6, {kImage}, {kSame}},
    {QUIREN_LOGISTIC, {kImage}, {kSame}},
    {QUIREN_TANH, {kImage}, {kSame}},
    {QUIREN_SOFTMAX, {kRow, F(2)}, {{3, 10}}},
    {QUIREN_CONCATENATION, {kImage, kImage, I(3)}, {{1, 11, 13, 12}}},
    {QUIREN_RESHAPE, {kImage, Ints({11, 78})}, {{11, 78}}},
    {QUIREN_TRANSPOSE, {kImage, Ints({0, 2, 3, 1})}, {{1, 13, 6, 11}}},
    {QUIREN_PAD, {kImage, Ints({0, 0, 1, 2, 0, 1, 0, 0}, {4, 2})}, {{1, 14, 14, 6}}},
    {QUIREN_MEAN, {kImage, Ints({1, 2}), I(1)}, {{1, 1, 1, 6}}},
    {QUIREN_RESIZE_BILINEAR, {kImage, I(7), I(20)}, {{1, 20, 7, 6}}},
    {QUIREN_STRIDED_SLICE, {kImage, Ints({0, 1, 2, 0}), Ints({1, 11, 13, 6}), Ints({1, 2, 3, 1}), I(0), I(0), I(0)}, {{1, 5, 4, 6}}},
    {QUIREN_DEPTH_TO_SPACE, {X({1, 3, 5, 8}), I(2)}, {{1, 6, 10, 2}}},
    {QUIREN_SPACE_TO_DEPTH, {X({1, 6, 10, 2}), I(2)}, {{1, 3, 5, 8}}},
};
// clang-format on

// Runs the operation on the target with this name. Returns the bytes of its first output. `stored`
// gets the compiled network.
std::vector<uint8_t> Compute(const Operation& operation, const char* target,
                             std::vector<uint8_t>& stored) {
  TestModel model(operation.type, operation.inputs, operation.outputs);
  model.Finish();
  const Variable chosen("VYKNN_ADAPTER_CONFIG_TARGET", target);
  const CompilationPtr compilation = Create(&model.model);
  EXPECT_EQ(QuirenCompilation_finish(compilation.get()), 0);
  stored = Store(compilation);
  Buffers inputs;
  for (const TestOperand& operand : operation.inputs) {
    if (!operand.isInput) continue;
    std::vector<float> values(C(operand.dimensions).value.size() / sizeof(float));
    for (size_t i = 0; i < values.size(); ++i) values[i] = std::cos(i * 0.9f + inputs.size());
    inputs.push_back(ToValue(values));
  }
  return Infer(Start(compilation), inputs, {C(operation.outputs[0]).value})[0];
}

TEST(KipuOperationsTest, GiveTheNumbersOfTheCpu) {
  const Machine machine(R"({"devices": {"NEON": {}, "KIPU": {}}})");
  RegisterAll();
  for (const Operation& operation : kOperations) {
    SCOPED_TRACE(operation.type);
    std::vector<uint8_t> stored;
    const auto expected = Compute(operation, "NEON", stored),
               computed = Compute(operation, "VPU", stored);

    // Nothing of the second network may have been left to another device.
    ModelBuilder model;
    const auto network = ReadStoredNetwork(stored, model);
    ASSERT_TRUE(network);
    const auto compiled = CompiledNetworkLoader::Load(network->network);
    for (const auto& result : compiled->GetFirstGraph().mCompiledResults) {
      EXPECT_EQ(result->GetTargetKind(), compiler::TargetId::KIPU);
    }

    ASSERT_EQ(computed.size(), expected.size());
    for (size_t i = 0; i < expected.size(); i += sizeof(float)) {
      float a, b;
      std::memcpy(&a, &expected[i], sizeof(a));
      std::memcpy(&b, &computed[i], sizeof(b));
      ASSERT_NEAR(b, a, 1e-5f * std::max(1.0f, std::abs(a))) << i;
    }
  }
}

}  // namespace
}  // namespace quiren::test
