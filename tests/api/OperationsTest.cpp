// Tests operations as callers describe them: on which accelerators they run, and whether ZUNA
// computes the same as the CPU. Both get the same layers, so this doesn't show whether an operation
// becomes the right layers: mapping/OperationTest.cpp tests that.

#include "api/ModelTypes.h"
#include "api/Registrations.h"
#include "tests/api/SmallModels.h"
#include "tests/api/Surroundings.h"
#include "tests/api/mapping/TestModel.h"
#include "tests/support/ExpectedText.h"
#include "tests/support/NetworkExample.h"
#include "tests/support/ZunaGraph.h"

namespace quiren::test {
namespace {

using Values = NetworkExample::Values;
using Types = std::vector<int32_t>;

const Types kFloats = {QUIREN_TENSOR_FLOAT32, QUIREN_TENSOR_FLOAT16};
const Types kIntegers = {QUIREN_TENSOR_QUANT8_ASYMM, QUIREN_TENSOR_QUANT8_ASYMM_SIGNED,
                         QUIREN_TENSOR_QUANT16_SYMM};
const Types kTruth = {QUIREN_TENSOR_BOOL8};
const Types kAll = {QUIREN_TENSOR_FLOAT32, QUIREN_TENSOR_FLOAT16, QUIREN_TENSOR_QUANT8_ASYMM,
                    QUIREN_TENSOR_QUANT8_ASYMM_SIGNED, QUIREN_TENSOR_QUANT16_SYMM};

// An example of an operation. Its tensors of Float32 stand for each of the types in `types`: the
// test converts them.
struct Case {
  int32_t operation;
  std::vector<TestOperand> inputs;
  std::vector<TestOperand> outputs;
  float range = 1;  // the results lie between -range and range; sets the scale of quantised ones
  Types types = kAll;
  float low = -1;  // the smallest number in an input
};

TestOperand Constant(const quiren::Dimensions& dimensions, const Values& values) {
  return {QUIREN_TENSOR_FLOAT32, dimensions, ToValue(values)};
}
// Returns a constant with numbers between -1 and 1.
TestOperand Weights(const quiren::Dimensions& dimensions) {
  size_t count = 1;
  for (const uint32_t extent : dimensions) count *= extent;
  Values values(count);
  for (size_t i = 0; i < count; ++i) values[i] = std::sin(i * 1.7f + 1);
  return Constant(dimensions, values);
}

// Returns an output of the network.
TestOperand Y(const quiren::Dimensions& dimensions, int32_t type = QUIREN_TENSOR_FLOAT32) {
  return {type, dimensions};
}

const TestOperand kImage = X({1, 8, 8, 16}), kSmall = X({1, 4, 6, 8}), kRows = X({4, 32});
const TestOperand kSame = I(QUIREN_PADDING_SAME), kValid = I(QUIREN_PADDING_VALID);
const TestOperand kTruths = X({4, 32}, QUIREN_TENSOR_BOOL8),
                  kTruthsOut = Y({4, 32}, QUIREN_TENSOR_BOOL8);
const TestOperand kZero = I(0), kOne = I(1), kTwo = I(2), kNo = B(false);
// The fused activation of an operation, which many operations have as an input.
const TestOperand kUnfused = I(QUIREN_FUSED_NONE), kWithRelu = I(QUIREN_FUSED_RELU),
                  kWithRelu6 = I(QUIREN_FUSED_RELU6);

// Returns an example of QUIREN_QUANTIZED_16BIT_LSTM, whose operands can only have these types. It
// has no tensor of Float32, so the test converts nothing.
Case MakeLstm() {
  constexpr float kScale = 0.005f;
  const TestOperand x = {QUIREN_TENSOR_QUANT8_ASYMM, {2, 16}, {}, true, 0x1p-7f, 128};
  const TestOperand state = {QUIREN_TENSOR_QUANT16_SYMM, {2, 16}, {}, true, 0x1p-11f};
  std::vector<TestOperand> inputs = {x};
  // Adds a constant for each of the four gates. It has `count` numbers around `zeroPoint`.
  const auto addForGates = [&]<typename T>(TestOperand operand, T zeroPoint, size_t count) {
    for (int gate = 0; gate < 4; ++gate) {
      std::vector<T> values(count);
      for (size_t i = 0; i < count; ++i) {
        values[i] = zeroPoint + std::lround(100 * std::sin(i * 1.3f + inputs.size()));
      }
      operand.value = ToValue(values);
      inputs.push_back(operand);
    }
  };
  // The input weights and the recurrent weights.
  for (int i = 0; i < 2; ++i) {
    addForGates({QUIREN_TENSOR_QUANT8_ASYMM, {16, 16}, {}, false, kScale, 120}, uint8_t{120},
                16 * 16);
  }
  // The biases. Their scale is that of the weights times that of `x`.
  addForGates({QUIREN_TENSOR_INT32, {16}, {}, false, kScale * 0x1p-7f}, int32_t{0}, 16);
  // The cell state and the output of the previous step. The output has the type of `x`.
  inputs.push_back(state);
  inputs.push_back(x);
  return {QUIREN_QUANTIZED_16BIT_LSTM,
          inputs,
          {{state.type, state.dimensions, {}, false, state.scale},
           {x.type, x.dimensions, {}, false, x.scale, x.zeroPoint}},
          1,
          {QUIREN_TENSOR_QUANT8_ASYMM}};
}

// Operations that ZUNA supports, and whose results the test compares. QuirenOperationCode in
// include/quiren/quiren.h lists the inputs of each operation in this order. A number behind the
// outputs is Case::range.
const Case kCases[] = {
    {QUIREN_CONV_2D,
     {kImage, Weights({16, 3, 3, 16}), Weights({16}), kSame, kOne, kOne, kUnfused},
     {Y({1, 8, 8, 16})},
     13},
    {QUIREN_DEPTHWISE_CONV_2D,
     {kImage, Weights({1, 3, 3, 16}), Weights({16}), kValid, kTwo, kTwo, /*multiplier=*/kOne,
      kWithRelu6},
     {Y({1, 3, 3, 16})},
     4},
    {QUIREN_GROUPED_CONV_2D,
     {kImage, Weights({16, 3, 3, 4}), Weights({16}), kSame, kOne, kOne, /*groups=*/I(4), kUnfused,
      kNo},
     {Y({1, 8, 8, 16})},
     7},
    {QUIREN_TRANSPOSE_CONV_2D,
     {X({1, 4, 4, 8}), Weights({16, 3, 3, 8}), Weights({16}), Ints({1, 8, 8, 16}), kSame, kTwo,
      kTwo, kUnfused, kNo},
     {Y({1, 8, 8, 16})},
     9},
    {QUIREN_FULLY_CONNECTED, {kRows, Weights({16, 32}), Weights({16}), kWithRelu}, {Y({4, 16})}, 6},
    {QUIREN_AVERAGE_POOL_2D, {kImage, kSame, kOne, kOne, I(3), I(3), kUnfused}, {Y({1, 8, 8, 16})}},
    // A single result has no next one, so the stride doesn't matter.
    {QUIREN_AVERAGE_POOL_2D,
     {kImage, kSame, I(INT32_MAX), I(INT32_MAX), kOne, kOne, kUnfused},
     {Y({1, 1, 1, 16})}},
    {QUIREN_MAX_POOL_2D,
     {kImage, kValid, I(INT32_MAX), I(INT32_MAX), I(8), I(8), kUnfused},
     {Y({1, 1, 1, 16})}},
    {QUIREN_MAX_POOL_2D, {kImage, kValid, kTwo, kTwo, kTwo, kTwo, kUnfused}, {Y({1, 4, 4, 16})}},
    {QUIREN_L2_POOL_2D,
     {kImage, kValid, kTwo, kTwo, kTwo, kTwo, kUnfused},
     {Y({1, 4, 4, 16})},
     1,
     kIntegers},

    {QUIREN_RELU, {kSmall}, {Y({1, 4, 6, 8})}},
    {QUIREN_RELU1, {kSmall}, {Y({1, 4, 6, 8})}},
    {QUIREN_RELU6, {kSmall}, {Y({1, 4, 6, 8})}},
    {QUIREN_LOGISTIC, {kSmall}, {Y({1, 4, 6, 8})}},
    {QUIREN_TANH, {kSmall}, {Y({1, 4, 6, 8})}},
    {QUIREN_ELU, {kSmall, F(1)}, {Y({1, 4, 6, 8})}},
    {QUIREN_HARD_SWISH, {kSmall}, {Y({1, 4, 6, 8})}},
    {QUIREN_PRELU, {kSmall, Weights({8})}, {Y({1, 4, 6, 8})}},
    {QUIREN_ABS, {kSmall}, {Y({1, 4, 6, 8})}},
    {QUIREN_NEG, {kSmall}, {Y({1, 4, 6, 8})}},
    {QUIREN_EXP, {kSmall}, {Y({1, 4, 6, 8})}, 3},
    {QUIREN_SQRT, {kSmall}, {Y({1, 4, 6, 8})}, 1, kAll, 0.1f},
    {QUIREN_RSQRT, {kSmall}, {Y({1, 4, 6, 8})}, 3.5f, kAll, 0.1f},
    {QUIREN_POW, {kSmall, Constant({1}, {2})}, {Y({1, 4, 6, 8})}, 1, kFloats},

    {QUIREN_ADD, {kSmall, kSmall, kWithRelu}, {Y({1, 4, 6, 8})}, 2},
    {QUIREN_SUB, {kSmall, Weights({8}), kUnfused}, {Y({1, 4, 6, 8})}, 2},
    {QUIREN_MUL, {kSmall, X({8}), kUnfused}, {Y({1, 4, 6, 8})}},
    {QUIREN_DIV, {kSmall, Constant({1}, {2}), kUnfused}, {Y({1, 4, 6, 8})}, 1, kFloats},
    {QUIREN_MAXIMUM, {kSmall, kSmall}, {Y({1, 4, 6, 8})}},
    {QUIREN_MINIMUM, {kSmall, kSmall}, {Y({1, 4, 6, 8})}},

    {QUIREN_QUANTIZE, {X({1, 4, 6, 8}, QUIREN_TENSOR_FLOAT16)}, {Y({1, 4, 6, 8})}, 1, kIntegers},
    {QUIREN_DEQUANTIZE, {kSmall}, {Y({1, 4, 6, 8}, QUIREN_TENSOR_FLOAT16)}, 1, kIntegers},
    {QUIREN_CAST, {kSmall}, {Y({1, 4, 6, 8})}, 1, kIntegers},

    {QUIREN_SOFTMAX, {kRows, F(1)}, {Y({4, 32})}},
    {QUIREN_SOFTMAX, {kRows, F(-8)}, {Y({4, 32})}},
    {QUIREN_INSTANCE_NORMALIZATION, {kImage, F(1), F(0), F(0.01f), kNo}, {Y({1, 8, 8, 16})}, 3},
    {QUIREN_MEAN, {kImage, Ints({1, 2}), kOne}, {Y({1, 1, 1, 16})}},
    {QUIREN_REDUCE_MAX, {kSmall, Ints({1}), kNo}, {Y({1, 6, 8})}},
    {QUIREN_REDUCE_MIN, {kSmall, Ints({2}), B(true)}, {Y({1, 4, 1, 8})}},
    {QUIREN_REDUCE_SUM, {kSmall, Ints({1, 2}), kNo}, {Y({1, 8})}, 12},

    {QUIREN_RESHAPE, {kSmall, Ints({1, 2, 3, 32})}, {Y({1, 2, 3, 32})}},
    {QUIREN_EXPAND_DIMS, {kRows, kOne}, {Y({4, 1, 32})}},
    {QUIREN_SQUEEZE, {X({4, 1, 32}), Ints({1})}, {Y({4, 32})}},
    {QUIREN_CONCATENATION, {kSmall, kSmall, I(3)}, {Y({1, 4, 6, 16})}},
    {QUIREN_SPLIT, {kSmall, kOne, kTwo}, {Y({1, 2, 6, 8}), Y({1, 2, 6, 8})}},
    {QUIREN_SLICE, {kSmall, Ints({0, 1, 2, 0}), Ints({1, 2, 3, -1})}, {Y({1, 2, 3, 8})}},
    {QUIREN_STRIDED_SLICE,
     {kSmall, Ints({0, 1, 0, 0}), Ints({1, 4, 6, 8}), Ints({1, 2, 1, 1}), kZero, kZero, kZero},
     {Y({1, 2, 6, 8})}},
    {QUIREN_STRIDED_SLICE,
     {kSmall, Ints({0, 0, 1, 0}), Ints({1, 3, 4, 5}), Ints({1, 2, 1, 1}), kZero, kZero, kZero},
     {Y({1, 2, 3, 5})}},
    {QUIREN_STRIDED_SLICE,
     {kSmall, Ints({0, 1, 0, 0}), Ints({1, 4, 6, 8}), Ints({1, INT32_MAX, 1, 1}), kZero, kZero,
      kZero},
     {Y({1, 1, 6, 8})}},
    {QUIREN_TRANSPOSE, {kSmall, Ints({0, 2, 1, 3})}, {Y({1, 6, 4, 8})}},
    {QUIREN_PAD, {kSmall, Ints({0, 0, 1, 2, 0, 1, 0, 0}, {4, 2})}, {Y({1, 7, 7, 8})}},
    {QUIREN_PAD_V2,
     {kSmall, Ints({0, 0, 1, 2, 0, 1, 0, 0}, {4, 2}), F(0.5f)},
     {Y({1, 7, 7, 8})},
     1,
     kFloats},
    {QUIREN_PAD_V2,
     {kSmall, Ints({0, 0, 1, 2, 0, 1, 0, 0}, {4, 2}), I(50)},
     {Y({1, 7, 7, 8})},
     1,
     kIntegers},
    {QUIREN_TILE, {kSmall, Ints({1, 2, 1, 3})}, {Y({1, 8, 6, 24})}},
    {QUIREN_DEPTH_TO_SPACE, {kImage, kTwo}, {Y({1, 16, 16, 4})}},
    {QUIREN_SPACE_TO_DEPTH, {kSmall, kTwo}, {Y({1, 2, 3, 32})}},
    {QUIREN_BATCH_TO_SPACE_ND, {X({4, 2, 3, 8}), Ints({2, 2})}, {Y({1, 4, 6, 8})}},
    {QUIREN_SPACE_TO_BATCH_ND,
     {kSmall, Ints({2, 2}), Ints({0, 0, 0, 0}, {2, 2})},
     {Y({4, 2, 3, 8})}},
    {QUIREN_RESIZE_BILINEAR, {kSmall, I(12), I(8)}, {Y({1, 8, 12, 8})}},
    {QUIREN_RESIZE_NEAREST_NEIGHBOR, {kSmall, I(12), I(8), kNo}, {Y({1, 8, 12, 8})}},

    MakeLstm(),
};

// Returns whether the third input of the operation is a bias.
bool HasBias(int32_t operation) {
  constexpr int32_t kOperations[] = {QUIREN_CONV_2D, QUIREN_DEPTHWISE_CONV_2D,
                                     QUIREN_GROUPED_CONV_2D, QUIREN_TRANSPOSE_CONV_2D,
                                     QUIREN_FULLY_CONNECTED};
  return llvm::is_contained(kOperations, operation);
}

// Returns a model of the operation, in which the tensors of Float32 have become tensors of `type`.
std::unique_ptr<TestModel> MakeModel(const Case& c, int32_t type) {
  // Chooses the scale and the zero point of quantised tensors.
  const ZunaGraph types(FindOperandType(type)->dataType, compiler::TargetId::ZUNA_2_0);
  // Gives an operand another type, and stores its constant value, if it has one, in that type.
  const auto setType = [](TestOperand& operand, int32_t code, const qir::Shape& shape) {
    if (!operand.value.empty()) {
      Values values(operand.value.size() / sizeof(float));
      std::memcpy(values.data(), operand.value.data(), operand.value.size());
      operand.value = NetworkExample::Store(shape, values);
    }
    operand.type = code;
    operand.scale = shape.GetScale();
    operand.zeroPoint = shape.GetZeroPoint();
  };
  // Converts the tensors of Float32 for numbers between -range and range. Scalars of Float32 only
  // change if the tensors are in half precision.
  const auto convert = [&](std::vector<TestOperand> operands, float range) {
    for (TestOperand& operand : operands) {
      if (operand.type == QUIREN_TENSOR_FLOAT32) {
        setType(operand, type, types.Type(qir::Dimensions(operand.dimensions), range));
      } else if (operand.type == QUIREN_FLOAT32 && type == QUIREN_TENSOR_FLOAT16) {
        setType(operand, QUIREN_FLOAT16, {qir::DataType::Float16, {}});
      }
    }
    return operands;
  };
  std::vector<TestOperand> inputs = convert(c.inputs, /*range=*/1);
  // The bias of a quantised operation has 32-bit integers. Their scale is that of the input times
  // that of the filter.
  if (HasBias(c.operation) && qir::IsQuantized(types.type)) {
    inputs[2] = c.inputs[2];
    const float scale = inputs[0].scale * inputs[1].scale;
    setType(inputs[2], QUIREN_TENSOR_INT32,
            {qir::DataType::Int32Symmetric, qir::Dimensions(inputs[2].dimensions), scale});
  }

  auto model = std::make_unique<TestModel>(c.operation, inputs, convert(c.outputs, c.range));
  // ZUNA only takes Float32 if it may compute in half precision.
  QuirenModel_relaxComputationFloat32toFloat16(&model->model, type == QUIREN_TENSOR_FLOAT32);
  model->Finish();
  return model;
}

// Returns the outputs that a target computes, or std::nullopt if it can't run the whole model.
std::optional<std::vector<Values>> RunOn(const TestModel& model, const NetworkExample& example,
                                         const char* target) {
  const Variable chosen("VYKNN_ADAPTER_CONFIG_TARGET", target);
  const CompilationPtr compilation = Create(const_cast<QuirenModel*>(&model.model));
  if (QuirenCompilation_finish(compilation.get()) != 0) return std::nullopt;
  return example.ReadOutputs(
      Infer(Start(compilation), example.StoreInputs(), example.MakeOutputs()));
}

// Returns whether ZUNA computes the operation in half precision, whatever its type is.
bool UsesHalves(int32_t operation) {
  constexpr int32_t kOperations[] = {QUIREN_SOFTMAX, QUIREN_INSTANCE_NORMALIZATION,
                                     QUIREN_REDUCE_SUM, QUIREN_RSQRT};
  return llvm::is_contained(kOperations, operation);
}

// Returns the largest difference between computed and expected numbers. It is 1 for quantised
// numbers that are off by a step, and for numbers in half precision that are off by a few units of
// the last place.
float Compare(const Case& c, const NetworkExample& example, const std::vector<Values>& computed,
              const std::vector<Values>& expected) {
  float largest = 0;
  for (size_t i = 0; i < expected.size(); ++i) {
    const qir::Shape& shape = example.outputShapes[i];
    for (size_t j = 0; j < expected[i].size(); ++j) {
      const float number = expected[i][j];
      // Half precision can't hold all 16-bit numbers. So quantised ones may be off by 64 steps,
      // which is 2^-10 of their range.
      const bool isCoarse = GetDataTypeSize(shape.type) == 2 && UsesHalves(c.operation);
      const float unit = shape.IsQuantized() ? shape.GetScale() * (isCoarse ? 64 : 1)
                                             : 0x1p-9f * std::max(1.0f, std::abs(number));
      const float difference = std::abs(computed[i][j] - number) / unit;
      largest = std::isnan(difference) ? INFINITY : std::max(largest, difference);
    }
  }
  return largest;
}

// The largest result of Compare that tests accept. It is above 1 because Compare itself rounds.
constexpr float kMaxDifference = 1.01f;

// The parameter is the version of ZUNA, such as 2000000 for ZUNA 2.0.
class ZunaOperations : public testing::TestWithParam<uint32_t> {};

// Runs each operation of kCases in each of its types on ZUNA and on the CPU, with the same random
// inputs.
TEST_P(ZunaOperations, GiveTheNumbersOfTheCpu) {
  const Machine machine(fmt::format(
      R"({{"global": {{"kolvex_present": true, "kolvex_version": 2000000}},
           "devices": {{"NEON": {{"version": 1000000}}, "ZUNA": {{"version": {}}}}}}})",
      GetParam()));
  RegisterAll();
  for (const Case& c : kCases) {
    for (const int32_t type : c.types) {
      SCOPED_TRACE(
          fmt::format("{}, {}", GetOperationName(c.operation), FindOperandType(type)->dumpName));
      const auto model = MakeModel(c, type);

      // Make random inputs, and compute the outputs with the plain kernels.
      ASSERT_NE(model->Convert(), "failed");
      const NetworkExample example(*model->context.GetModule().GetMainGraph(),
                                   GraphRunner::Functions::kInLines, c.low);

      const auto computed = RunOn(*model, example, "ZUNA");
      EXPECT_TRUE(computed) << "ZUNA must support all of kCases";
      if (!computed) continue;
      // If the CPU doesn't support the operation, compare with the plain kernels.
      const auto onCpu = RunOn(*model, example, "NEON");
      EXPECT_LE(Compare(c, example, *computed, onCpu.value_or(example.outputs)), kMaxDifference);
    }
  }
}

// ZUNA 1.5 has no signed 8-bit numbers, so the compiler converts them to unsigned ones. The results
// must still be those that the plain kernels compute from the signed numbers.
TEST(Zuna15Operations, GiveRightResultsForSignedNumbers) {
  const Machine machine(R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
                            "devices": {"NEON": {"version": 1000000}, "ZUNA": {"version": 1005000}}})");
  RegisterAll();
  const TestOperand x = {QUIREN_TENSOR_QUANT8_ASYMM_SIGNED, {2, 16}, {}, true, 0.01f, 20};
  const TestOperand y = {QUIREN_TENSOR_QUANT8_SYMM, {2, 16}, {}, true, 0.01f};
  const TestOperand sum = {x.type, x.dimensions, {}, false, 0.02f, -10};
  const Case cases[] = {{QUIREN_ADD, {x, y, kUnfused}, {sum}},
                        {QUIREN_SUB, {y, x, kUnfused}, {sum}},
                        {QUIREN_MUL, {x, y, kUnfused}, {sum}},
                        {QUIREN_CAST, {x}, {sum}},
                        {QUIREN_CAST, {x}, {{QUIREN_TENSOR_QUANT8_ASYMM, {2, 16}, {}, false, 1}}}};
  for (const Case& c : cases) {
    SCOPED_TRACE(GetOperationName(c.operation));
    TestModel model(c.operation, c.inputs, c.outputs);
    model.Finish();
    ASSERT_NE(model.Convert(), "failed");
    const NetworkExample example(*model.context.GetModule().GetMainGraph());
    const auto computed = RunOn(model, example, "ZUNA");
    // The last case must be refused: neither ZUNA 1.5 nor the interpreter can cast signed numbers
    // to unsigned ones.
    const bool isCastToUnsigned = &c == std::end(cases) - 1;
    ASSERT_EQ(computed.has_value(), !isCastToUnsigned);
    if (!computed) continue;
    EXPECT_LE(Compare(c, example, *computed, example.outputs), kMaxDifference);
  }
}

// More examples for the table of operations below: those that ZUNA doesn't support, or not in this
// form, or whose results can't be compared, and operations of kCases without their activation. The
// texts tell different forms of an operation apart.
const std::pair<const char*, Case> kOthers[] = {
    {"", {QUIREN_ADD, {kSmall, kSmall, kUnfused}, {Y({1, 4, 6, 8})}, 2}},
    {"", {QUIREN_ARGMAX, {kRows, kOne}, {Y({4}, QUIREN_TENSOR_INT32)}}},
    {"", {QUIREN_ARGMIN, {kRows, kOne}, {Y({4}, QUIREN_TENSOR_INT32)}}},
    {"",
     {QUIREN_AXIS_ALIGNED_BBOX_TRANSFORM,
      {X({3, 4}), X({3, 8}), X({3}, QUIREN_TENSOR_INT32), X({1, 2})},
      {Y({3, 8})},
      1,
      kFloats}},
    {"",
     {QUIREN_BOX_WITH_NMS_LIMIT,
      {X({9, 2}), X({9, 8}), X({9}, QUIREN_TENSOR_INT32), F(0.1f), I(5), kZero, F(0.5f), F(1),
       F(0)},
      {Y({5}), Y({5, 4}), Y({5}, QUIREN_TENSOR_INT32), Y({5}, QUIREN_TENSOR_INT32)},
      1,
      kFloats}},
    {" from bytes with scale 1",
     {QUIREN_CAST,
      {{QUIREN_TENSOR_QUANT8_ASYMM, {1, 4, 6, 8}, {}, true, 1}},
      {Y({1, 4, 6, 8})},
      1,
      kFloats}},
    {" to FLOAT16", {QUIREN_CAST, {kSmall}, {Y({1, 4, 6, 8}, QUIREN_TENSOR_FLOAT16)}}},
    {" to INT32", {QUIREN_CAST, {kSmall}, {Y({1, 4, 6, 8}, QUIREN_TENSOR_INT32)}}},
    {"", {QUIREN_CHANNEL_SHUFFLE, {kSmall, kTwo, I(3)}, {Y({1, 4, 6, 8})}}},
    {"", {QUIREN_DIV, {kSmall, Constant({1}, {1}), kUnfused}, {Y({1, 4, 6, 8})}, 2, kIntegers}},
    {", by what is computed", {QUIREN_DIV, {kSmall, kSmall, kUnfused}, {Y({1, 4, 6, 8})}}},
    {"", {QUIREN_EQUAL, {kSmall, kSmall}, {Y({1, 4, 6, 8}, QUIREN_TENSOR_BOOL8)}}},
    {"", {QUIREN_NOT_EQUAL, {kSmall, kSmall}, {Y({1, 4, 6, 8}, QUIREN_TENSOR_BOOL8)}}},
    {"", {QUIREN_GREATER, {kSmall, kSmall}, {Y({1, 4, 6, 8}, QUIREN_TENSOR_BOOL8)}}},
    {"", {QUIREN_GREATER_EQUAL, {kSmall, kSmall}, {Y({1, 4, 6, 8}, QUIREN_TENSOR_BOOL8)}}},
    {"", {QUIREN_LESS, {kSmall, kSmall}, {Y({1, 4, 6, 8}, QUIREN_TENSOR_BOOL8)}}},
    {"", {QUIREN_LESS_EQUAL, {kSmall, kSmall}, {Y({1, 4, 6, 8}, QUIREN_TENSOR_BOOL8)}}},
    {"", {QUIREN_FILL, {Ints({4, 32}), F(1)}, {Y({4, 32})}, 1, kFloats}},
    {"", {QUIREN_FLOOR, {kSmall}, {Y({1, 4, 6, 8})}, 1, kFloats}},
    {"",
     {QUIREN_FULLY_CONNECTED,
      {kRows, Weights({16, 32}), Weights({16}), kUnfused},
      {Y({4, 16})},
      6}},
    {", constant indexes", {QUIREN_GATHER, {kRows, kOne, Ints({3, 1})}, {Y({4, 2})}}},
    {", computed indexes",
     {QUIREN_GATHER, {kRows, kOne, X({2}, QUIREN_TENSOR_INT32)}, {Y({4, 2})}}},
    {"",
     {QUIREN_HEATMAP_MAX_KEYPOINT,
      {X({2, 8, 8, 3}), X({2, 4}), kNo},
      {Y({2, 3}), Y({2, 3, 2})},
      1,
      kFloats}},
    {"", {QUIREN_L2_NORMALIZATION, {kSmall}, {Y({1, 4, 6, 8})}}},
    {"",
     {QUIREN_L2_POOL_2D,
      {kImage, kValid, kTwo, kTwo, kTwo, kTwo, kUnfused},
      {Y({1, 4, 4, 16})},
      1,
      kFloats}},
    {"", {QUIREN_LOGICAL_AND, {kTruths, kTruths}, {kTruthsOut}, 1, kTruth}},
    {"", {QUIREN_LOGICAL_NOT, {kTruths}, {kTruthsOut}, 1, kTruth}},
    {"", {QUIREN_LOGICAL_OR, {kTruths, kTruths}, {kTruthsOut}, 1, kTruth}},
    {"", {QUIREN_LOG_SOFTMAX, {kRows, F(1), kOne}, {Y({4, 32})}, 8}},
    {", of channels", {QUIREN_MEAN, {kSmall, Ints({3}), kOne}, {Y({1, 4, 6, 1})}}},
    {", exponent 0.5",
     {QUIREN_POW, {kSmall, Constant({1}, {0.5f})}, {Y({1, 4, 6, 8})}, 1, kFloats}},
    {"", {QUIREN_REDUCE_ANY, {kTruths, Ints({1}), kNo}, {Y({4}, QUIREN_TENSOR_BOOL8)}, 1, kTruth}},
    {", aligned corners",
     {QUIREN_RESIZE_BILINEAR, {kSmall, I(13), I(9), kNo, B(true)}, {Y({1, 9, 13, 8})}}},
    {", half-pixel centres",
     {QUIREN_RESIZE_BILINEAR, {kSmall, I(13), I(9), kNo, kNo, B(true)}, {Y({1, 9, 13, 8})}}},
    {", half-pixel centres, to a half or a multiple",
     {QUIREN_RESIZE_BILINEAR, {kSmall, I(12), I(8), kNo, kNo, B(true)}, {Y({1, 8, 12, 8})}}},
    {", aligned corners",
     {QUIREN_RESIZE_NEAREST_NEIGHBOR, {kSmall, I(13), I(9), kNo, B(true)}, {Y({1, 9, 13, 8})}}},
    {", half-pixel centres",
     {QUIREN_RESIZE_NEAREST_NEIGHBOR,
      {kSmall, I(13), I(9), kNo, kNo, B(true)},
      {Y({1, 9, 13, 8})}}},
    {", half-pixel centres, to a multiple",
     {QUIREN_RESIZE_NEAREST_NEIGHBOR,
      {kSmall, I(12), I(8), kNo, kNo, B(true)},
      {Y({1, 8, 12, 8})}}},
    {"",
     {QUIREN_ROI_ALIGN,
      {kImage, X({3, 4}), X({3}, QUIREN_TENSOR_INT32), kTwo, kTwo, F(1), F(1), kTwo, kTwo, kNo},
      {Y({3, 2, 2, 16})},
      1,
      kFloats}},
    {"", {QUIREN_SELECT, {kTruths, kRows, kRows}, {Y({4, 32})}}},
    {"", {QUIREN_TOPK_V2, {kRows, kTwo}, {Y({4, 2}), Y({4, 2}, QUIREN_TENSOR_INT32)}}},
    {", of channels", {QUIREN_TRANSPOSE, {kSmall, Ints({0, 3, 1, 2})}, {Y({1, 8, 4, 6})}}},
};

// Compiles each example for each accelerator and for the CPU, writes the table of
// include/quiren/operations.md from what compiles, and compares it with the file. If this fails, an
// operation runs on other targets or with other types than the file says. A new operation needs an
// example above.
TEST(AllOperations, RunWhereTheTableSays) {
  constexpr struct {
    const char *name, *device;
    uint32_t version;
  } kMachines[] = {{"CPU", "NEON", 1000000},      {"GPU", "GPU", 1000000},
                   {"IMG", "IMG", 1000000},       {"ZUNA 1.5", "ZUNA", 1005000},
                   {"ZUNA 2.0", "ZUNA", 2000000}, {"ZUNA 3.0", "ZUNA", 3000000},
                   {"VPU", "VPU", 2000000},       {"KIPU", "KIPU", 1000000}};
  constexpr std::pair<int32_t, const char*> kTypes[] = {
      {QUIREN_TENSOR_FLOAT32, " f32"},      {QUIREN_TENSOR_FLOAT16, " f16"},
      {QUIREN_TENSOR_QUANT8_ASYMM, " u8"},  {QUIREN_TENSOR_QUANT8_ASYMM_SIGNED, " i8"},
      {QUIREN_TENSOR_QUANT16_SYMM, " i16"}, {QUIREN_TENSOR_BOOL8, " bool"}};
  // The first two lines of the table, and its other rows by the name of their operation.
  std::string head = "| |", line = "|---|";
  std::map<std::string, std::string> rows;
  for (const auto& [name, device, version] : kMachines) {
    head += fmt::format(" {} |", name);
    line += "---|";
    const Machine machine(fmt::format(
        R"({{"global": {{"kolvex_present": true, "kolvex_version": 2000000}},
             "devices": {{"{}": {{"version": {}, "attributes": {{"fpu": true}}}}}}}})",
        device, version));
    const Variable chosen("VYKNN_ADAPTER_CONFIG_TARGET", device);
    RegisterAll();

    // Find the types with which each operation compiles for this device. `form` is the text that
    // follows the operation's name in the table.
    std::map<std::string, std::set<int32_t>> supportedTypes;
    const auto compileInEachType = [&](const char* form, const Case& c) {
      auto& types = supportedTypes[fmt::format("{}{}", GetOperationName(c.operation), form)];
      for (const int32_t type : c.types) {
        const auto model = MakeModel(c, type);
        if (QuirenCompilation_finish(Create(&model->model).get()) == 0) types.insert(type);
      }
    };
    for (const Case& c : kCases) {
      // The QUIREN_CAST in kCases keeps the type, so the compiler removes it. That it compiles
      // would say nothing about the target.
      if (c.operation != QUIREN_CAST) compileInEachType("", c);
    }
    for (const auto& [form, c] : kOthers) compileInEachType(form, c);

    // Add the device's column to each row.
    for (const auto& [operation, types] : supportedTypes) {
      std::string& row = rows[operation];
      for (const auto& [type, text] : kTypes) row += types.contains(type) ? text : "";
      row += " |";
    }
  }

  std::string text = R"(# Where operations run

f32 and f16 are floats, u8, i8 and i16 quantised numbers. ZUNA and the VPU take f32 only where the
model allows half precision, and the VPU needs an FPU for floats. A fused activation counts as an
operation of its own. `IF` and `WHILE` run anywhere.

ZUNA 1.7 takes what 1.5 does, and `RESIZE_NEAREST_NEIGHBOR`; 2.1 takes what 2.0 does.

The table is about operations with usual extents and parameters. For other ones, ask
`QuirenModel_getSupportedOperationsForDevices`. If an accelerator can't run them, the log says why.

)" + head + "\n" + line +
                     "\n";
  for (const auto& [operation, row] : rows) text += fmt::format("| {} |{}\n", operation, row);
  ExpectText(text, QUIREN_TEST_DATA "/../../include/quiren/operations.md");
}

INSTANTIATE_TEST_SUITE_P(Versions, ZunaOperations, testing::Values(2000000, 3000000));

}  // namespace
}  // namespace quiren::test
