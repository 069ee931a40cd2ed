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

// An operation of the C interface. `inputs` are its operands in the order of the interface. They
// are made by functions of TestModel.h: X returns an input of the network, I and F return a
// constant integer or float, and Ints returns a constant list of integers.
struct Operation {
  int32_t type;  // such as QUIREN_ADD
  std::vector<TestOperand> inputs;
  std::vector<quiren::Dimensions> outputs;
};

// Returns the bytes of a tensor of floats that are all 0.
std::vector<uint8_t> MakeZeros(const quiren::Dimensions& dimensions) { return C(dimensions).value; }

// Returns a constant operand for weights, with arbitrary values between -1 and 1.
TestOperand W(const quiren::Dimensions& dimensions) {
  std::vector<float> values(MakeZeros(dimensions).size() / sizeof(float));
  for (size_t i = 0; i < values.size(); ++i) values[i] = std::sin(i * 1.7f + 1);
  return {QUIREN_TENSOR_FLOAT32, dimensions, ToValue(values)};
}

const TestOperand kImage = X({1, 11, 13, 6}), kRow = X({3, 10});
const quiren::Dimensions kSame = {1, 11, 13, 6};

// clang-format off
const Operation kOperations[] = {
    // Behind the weights: the padding scheme, two strides, the multiplier of a depthwise
    // convolution, and the fused activation. A fully connected layer only has the activation.
    {QUIREN_CONV_2D, {kImage, W({5, 3, 3, 6}), W({5}), I(1), I(2), I(2), I(1)}, {{1, 6, 7, 5}}},
    {QUIREN_DEPTHWISE_CONV_2D, {kImage, W({1, 3, 3, 6}), W({6}), I(1), I(1), I(1), I(1), I(3)}, {kSame}},
    {QUIREN_FULLY_CONNECTED, {kRow, W({7, 10}), W({7}), I(0)}, {{3, 7}}},
    // Behind the image: the padding scheme, two strides, two extents of the window, and the
    // fused activation.
    {QUIREN_AVERAGE_POOL_2D, {kImage, I(1), I(2), I(2), I(3), I(3), I(0)}, {{1, 6, 7, 6}}},
    {QUIREN_MAX_POOL_2D, {kImage, I(2), I(2), I(2), I(2), I(2), I(0)}, {{1, 5, 6, 6}}},
    // The integer is the fused activation.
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
    {QUIREN_SOFTMAX, {kRow, F(2)}, {{3, 10}}},  // beta
    {QUIREN_CONCATENATION, {kImage, kImage, I(3)}, {{1, 11, 13, 12}}},  // the axis
    {QUIREN_RESHAPE, {kImage, Ints({11, 78})}, {{11, 78}}},
    {QUIREN_TRANSPOSE, {kImage, Ints({0, 2, 3, 1})}, {{1, 13, 6, 11}}},
    {QUIREN_PAD, {kImage, Ints({0, 0, 1, 2, 0, 1, 0, 0}, {4, 2})}, {{1, 14, 14, 6}}},  // before and behind each axis
    {QUIREN_MEAN, {kImage, Ints({1, 2}), I(1)}, {{1, 1, 1, 6}}},  // the axes, and whether they stay
    {QUIREN_RESIZE_BILINEAR, {kImage, I(7), I(20)}, {{1, 20, 7, 6}}},  // the new width and height
    // Behind the image: begin, end and stride for each axis, then three bit masks.
    {QUIREN_STRIDED_SLICE, {kImage, Ints({0, 1, 2, 0}), Ints({1, 11, 13, 6}), Ints({1, 2, 3, 1}), I(0), I(0), I(0)}, {{1, 5, 4, 6}}},
    // The integer is the width and height of a block.
    {QUIREN_DEPTH_TO_SPACE, {X({1, 3, 5, 8}), I(2)}, {{1, 6, 10, 2}}},
    {QUIREN_SPACE_TO_DEPTH, {X({1, 6, 10, 2}), I(2)}, {{1, 3, 5, 8}}},
};
// clang-format on

// Runs the operation on the target with this name, for arbitrary inputs that are the same for each
// target. Returns the bytes of its first output. `stored` gets the compiled network.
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
    std::vector<float> values(MakeZeros(operand.dimensions).size() / sizeof(float));
    for (size_t i = 0; i < values.size(); ++i) values[i] = std::cos(i * 0.9f + inputs.size());
    inputs.push_back(ToValue(values));
  }
  return Infer(Start(compilation), inputs, {MakeZeros(operation.outputs[0])})[0];
}

// Runs each operation on the CPU and on the KIPU, and compares the results. The target name "VPU"
// also stands for the KIPU, which is the only vector processor of this machine.
TEST(KipuOperationsTest, GiveTheNumbersOfTheCpu) {
  const Machine machine(R"({"devices": {"NEON": {}, "KIPU": {}}})");
  RegisterAll();
  for (const Operation& operation : kOperations) {
    SCOPED_TRACE(operation.type);
    std::vector<uint8_t> stored;
    const auto expected = Compute(operation, "NEON", stored),
               computed = Compute(operation, "VPU", stored);

    // The KIPU must have computed all of the second network.
    ModelBuilder model;
    const auto network = ReadStoredNetwork(stored, model);
    ASSERT_TRUE(network);
    const auto compiled = CompiledNetworkLoader::Load(network->network);
    for (const auto& result : compiled->GetFirstGraph().mCompiledResults) {
      EXPECT_EQ(result->GetTargetKind(), compiler::TargetId::KIPU);
    }

    // The results are floats, which may differ by rounding.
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
