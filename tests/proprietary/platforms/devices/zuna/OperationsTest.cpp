// Operations as callers describe them, which nobody but ZUNA may take. Both sides compute the
// layers of the same mapping: whether these are right, tests/api/mapping/OperationTest.cpp tells.

#include "api/ModelTypes.h"
#include "api/Registrations.h"
#include "tests/api/SmallModels.h"
#include "tests/api/Surroundings.h"
#include "tests/api/mapping/TestModel.h"
#include "tests/support/NetworkExample.h"
#include "tests/support/ZunaGraph.h"

namespace quiren::test {
namespace {

using Values = NetworkExample::Values;
using Types = std::vector<int32_t>;

const Types kFloats = {QUIREN_TENSOR_FLOAT32, QUIREN_TENSOR_FLOAT16};
const Types kIntegers = {QUIREN_TENSOR_QUANT8_ASYMM, QUIREN_TENSOR_QUANT8_ASYMM_SIGNED,
                         QUIREN_TENSOR_QUANT16_SYMM};
const Types kAll = {QUIREN_TENSOR_FLOAT32, QUIREN_TENSOR_FLOAT16, QUIREN_TENSOR_QUANT8_ASYMM,
                    QUIREN_TENSOR_QUANT8_ASYMM_SIGNED, QUIREN_TENSOR_QUANT16_SYMM};

struct Case {
  int32_t operation;
  std::vector<TestOperand> inputs;
  std::vector<TestOperand> outputs;
  float range = 1;     // of the results
  Types types = kAll;  // for which tensors of Float32 stand
  float low = -1;      // the smallest input
};

TestOperand Constant(const quiren::Dimensions& dimensions, const Values& values) {
  return {QUIREN_TENSOR_FLOAT32, dimensions, ToValue(values)};
}
TestOperand Weights(const quiren::Dimensions& dimensions) {
  size_t count = 1;
  for (const uint32_t extent : dimensions) count *= extent;
  Values values(count);
  for (size_t i = 0; i < count; ++i) values[i] = std::sin(i * 1.7f + 1);
  return Constant(dimensions, values);
}

TestOperand Y(const quiren::Dimensions& dimensions, int32_t type = QUIREN_TENSOR_FLOAT32) {
  return {type, dimensions};
}

const TestOperand kImage = X({1, 8, 8, 16}), kSmall = X({1, 4, 6, 8}), kRows = X({4, 32});
const TestOperand kSame = I(QUIREN_PADDING_SAME), kValid = I(QUIREN_PADDING_VALID);
const TestOperand kZero = I(0), kOne = I(1), kTwo = I(2), kNo = B(false);

// The types of its operands are fixed.
Case MakeLstm() {
  constexpr float kScale = 0.005f;
  const TestOperand x = {QUIREN_TENSOR_QUANT8_ASYMM, {2, 16}, {}, true, 0x1p-7f, 128};
  const TestOperand state = {QUIREN_TENSOR_QUANT16_SYMM, {2, 16}, {}, true, 0x1p-11f};
  std::vector<TestOperand> inputs = {x};
  const auto add = [&]<typename T>(TestOperand operand, T zeroPoint, size_t count) {
    for (int gate = 0; gate < 4; ++gate) {
      std::vector<T> values(count);
      for (size_t i = 0; i < count; ++i) {
        values[i] = zeroPoint + std::lround(100 * std::sin(i * 1.3f + inputs.size()));
      }
      operand.value = ToValue(values);
      inputs.push_back(operand);
    }
  };
  for (int i = 0; i < 2; ++i) {
    add({QUIREN_TENSOR_QUANT8_ASYMM, {16, 16}, {}, false, kScale, 120}, uint8_t{120}, 256);
  }
  add({QUIREN_TENSOR_INT32, {16}, {}, false, kScale * 0x1p-7f}, int32_t{0}, 16);
  inputs.push_back(state);
  inputs.push_back(x);
  return {QUIREN_QUANTIZED_16BIT_LSTM,
          inputs,
          {{state.type, state.dimensions, {}, false, state.scale},
           {x.type, x.dimensions, {}, false, x.scale, x.zeroPoint}},
          1,
          {QUIREN_TENSOR_QUANT8_ASYMM}};
}

const Case kCases[] = {
    {QUIREN_CONV_2D,
     {kImage, Weights({16, 3, 3, 16}), Weights({16}), kSame, kOne, kOne, kZero},
     {Y({1, 8, 8, 16})},
     13},
    {QUIREN_DEPTHWISE_CONV_2D,
     {kImage, Weights({1, 3, 3, 16}), Weights({16}), kValid, kTwo, kTwo, kOne, I(3)},
     {Y({1, 3, 3, 16})},
     4},
    {QUIREN_GROUPED_CONV_2D,
     {kImage, Weights({16, 3, 3, 4}), Weights({16}), kSame, kOne, kOne, I(4), kZero, kNo},
     {Y({1, 8, 8, 16})},
     7},
    {QUIREN_TRANSPOSE_CONV_2D,
     {X({1, 4, 4, 8}), Weights({16, 3, 3, 8}), Weights({16}), Ints({1, 8, 8, 16}), kSame, kTwo,
      kTwo, kZero, kNo},
     {Y({1, 8, 8, 16})},
     9},
    {QUIREN_FULLY_CONNECTED, {kRows, Weights({16, 32}), Weights({16}), kOne}, {Y({4, 16})}, 6},
    {QUIREN_AVERAGE_POOL_2D, {kImage, kSame, kOne, kOne, I(3), I(3), kZero}, {Y({1, 8, 8, 16})}},
    {QUIREN_MAX_POOL_2D, {kImage, kValid, kTwo, kTwo, kTwo, kTwo, kZero}, {Y({1, 4, 4, 16})}},
    {QUIREN_L2_POOL_2D,
     {kImage, kValid, kTwo, kTwo, kTwo, kTwo, kZero},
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

    {QUIREN_ADD, {kSmall, kSmall, kOne}, {Y({1, 4, 6, 8})}, 2},
    {QUIREN_SUB, {kSmall, Weights({8}), kZero}, {Y({1, 4, 6, 8})}, 2},
    {QUIREN_MUL, {kSmall, X({8}), kZero}, {Y({1, 4, 6, 8})}},
    {QUIREN_DIV, {kSmall, Constant({1}, {2}), kZero}, {Y({1, 4, 6, 8})}, 1, kFloats},
    {QUIREN_MAXIMUM, {kSmall, kSmall}, {Y({1, 4, 6, 8})}},
    {QUIREN_MINIMUM, {kSmall, kSmall}, {Y({1, 4, 6, 8})}},

    {QUIREN_QUANTIZE, {X({1, 4, 6, 8}, QUIREN_TENSOR_FLOAT16)}, {Y({1, 4, 6, 8})}, 1, kIntegers},
    {QUIREN_DEQUANTIZE, {kSmall}, {Y({1, 4, 6, 8}, QUIREN_TENSOR_FLOAT16)}, 1, kIntegers},
    {QUIREN_CAST, {kSmall}, {Y({1, 4, 6, 8})}, 1, kIntegers},

    {QUIREN_SOFTMAX, {kRows, F(1)}, {Y({4, 32})}},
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

bool HasBias(int32_t operation) {
  constexpr int32_t kOperations[] = {QUIREN_CONV_2D, QUIREN_DEPTHWISE_CONV_2D,
                                     QUIREN_GROUPED_CONV_2D, QUIREN_TRANSPOSE_CONV_2D,
                                     QUIREN_FULLY_CONNECTED};
  return llvm::is_contained(kOperations, operation);
}

// The operation for numbers of this type, ready for a compilation.
std::unique_ptr<TestModel> MakeModel(const Case& c, int32_t type) {
  const ZunaGraph types(FindOperandType(type)->dataType, compiler::TargetId::ZUNA_2_0);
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
  std::vector<TestOperand> inputs = convert(c.inputs, 1);
  if (HasBias(c.operation) && qir::IsQuantized(types.type)) {
    inputs[2] = c.inputs[2];
    const float scale = inputs[0].scale * inputs[1].scale;
    setType(inputs[2], QUIREN_TENSOR_INT32,
            {qir::DataType::Int32Symmetric, qir::Dimensions(inputs[2].dimensions), scale});
  }
  auto model = std::make_unique<TestModel>(c.operation, inputs, convert(c.outputs, c.range));
  QuirenModel_relaxComputationFloat32toFloat16(&model->model, type == QUIREN_TENSOR_FLOAT32);
  model->Finish();
  return model;
}

// Nothing when this target alone doesn't take the model.
std::optional<std::vector<Values>> RunOn(const TestModel& model, const NetworkExample& example,
                                         const char* target) {
  const Variable chosen("VYKNN_ADAPTER_CONFIG_TARGET", target);
  const CompilationPtr compilation = Create(const_cast<QuirenModel*>(&model.model));
  if (QuirenCompilation_finish(compilation.get()) != 0) return std::nullopt;
  return example.ReadOutputs(
      Infer(Start(compilation), example.StoreInputs(), example.MakeOutputs()));
}

// Whether the CPU takes them, too. Where it refuses them, the plain kernels stand in for it.
bool IsOnCpu(int32_t operation, int32_t type) {
  switch (operation) {
    case QUIREN_EXP:
    case QUIREN_POW:
    case QUIREN_REDUCE_MIN:
    case QUIREN_TILE:
      return false;
    case QUIREN_ABS:
    case QUIREN_ELU:
    case QUIREN_NEG:
    case QUIREN_REDUCE_SUM:
    case QUIREN_RSQRT:
    case QUIREN_SQRT:
      return llvm::is_contained(kFloats, type);
    case QUIREN_AVERAGE_POOL_2D:
    case QUIREN_CONCATENATION:
      return type != QUIREN_TENSOR_FLOAT16 && type != QUIREN_TENSOR_QUANT16_SYMM;
    case QUIREN_INSTANCE_NORMALIZATION:
      return type == QUIREN_TENSOR_FLOAT32;
    case QUIREN_CAST:
      return true;
    default:
      return type != QUIREN_TENSOR_QUANT16_SYMM;
  }
}

// The accelerator computes them in half precision, whatever the type.
bool UsesHalves(int32_t operation) {
  constexpr int32_t kOperations[] = {QUIREN_SOFTMAX, QUIREN_INSTANCE_NORMALIZATION,
                                     QUIREN_REDUCE_SUM, QUIREN_RSQRT};
  return llvm::is_contained(kOperations, operation);
}

// The largest difference. It is 1 for integers that are off by a step, and for halves that are off
// by a few of their last bits.
float Compare(const Case& c, const NetworkExample& example, const std::vector<Values>& computed,
              const std::vector<Values>& expected) {
  float largest = 0;
  for (size_t i = 0; i < expected.size(); ++i) {
    const qir::Shape& shape = example.outputShapes[i];
    for (size_t j = 0; j < expected[i].size(); ++j) {
      const float number = expected[i][j];
      const bool isCoarse = GetDataTypeSize(shape.type) == 2 && UsesHalves(c.operation);
      const float unit = shape.IsQuantized() ? shape.GetScale() * (isCoarse ? 64 : 1)
                                             : 0x1p-9f * std::max(1.0f, std::abs(number));
      const float difference = std::abs(computed[i][j] - number) / unit;
      largest = std::isnan(difference) ? INFINITY : std::max(largest, difference);
    }
  }
  return largest;
}

class ZunaOperations : public testing::TestWithParam<uint32_t> {};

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
      ASSERT_NE(model->Convert(), "failed");
      const NetworkExample example(*model->context.GetModule().GetMainGraph(),
                                   GraphRunner::Functions::kInLines, c.low);
      const auto computed = RunOn(*model, example, "ZUNA");
      EXPECT_TRUE(computed);
      if (!computed) continue;
      const auto onCpu = RunOn(*model, example, "NEON");
      EXPECT_EQ(onCpu.has_value(), IsOnCpu(c.operation, type));
      EXPECT_LE(Compare(c, example, *computed, onCpu.value_or(example.outputs)), 1.01f);
    }
  }
}

// With this generation, signed numbers become unsigned ones before anybody computes.
TEST(Zuna15Operations, TakeSignedNumbersForWhatTheyAre) {
  const Machine machine(R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
                            "devices": {"NEON": {"version": 1000000}, "ZUNA": {"version": 1005000}}})");
  RegisterAll();
  const TestOperand x = {QUIREN_TENSOR_QUANT8_ASYMM_SIGNED, {2, 16}, {}, true, 0.01f, 20};
  const TestOperand y = {QUIREN_TENSOR_QUANT8_SYMM, {2, 16}, {}, true, 0.01f};
  const TestOperand sum = {x.type, x.dimensions, {}, false, 0.02f, -10};
  const Case cases[] = {{QUIREN_ADD, {x, y, kZero}, {sum}},
                        {QUIREN_SUB, {y, x, kZero}, {sum}},
                        {QUIREN_MUL, {x, y, kZero}, {sum}},
                        {QUIREN_CAST, {x}, {sum}},
                        {QUIREN_CAST, {x}, {{QUIREN_TENSOR_QUANT8_ASYMM, {2, 16}, {}, false, 1}}}};
  for (const Case& c : cases) {
    SCOPED_TRACE(GetOperationName(c.operation));
    TestModel model(c.operation, c.inputs, c.outputs);
    model.Finish();
    ASSERT_NE(model.Convert(), "failed");
    const NetworkExample example(*model.context.GetModule().GetMainGraph());
    const auto computed = RunOn(model, example, "ZUNA");
    ASSERT_EQ(computed.has_value(), &c != std::end(cases) - 1) << "it can't be cast to UInt8";
    if (!computed) continue;
    EXPECT_LE(Compare(c, example, *computed, example.outputs), 1.01f);
  }
}

INSTANTIATE_TEST_SUITE_P(Versions, ZunaOperations, testing::Values(2000000, 3000000));

}  // namespace
}  // namespace quiren::test
