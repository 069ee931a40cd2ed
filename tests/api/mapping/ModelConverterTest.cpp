#include <gmock/gmock.h>

#include <memory>

#include "api/mapping/Mapping.h"
#include "api/mapping/ModelConverter.h"
#include "api/mapping/OperandTensor.h"
#include "api/mapping/StridedSlice.h"
#include "runtime/ExecutionOptions.h"
#include "tests/api/mapping/TestModel.h"

namespace quiren {
namespace {

using qir::DataType;
using testing::ElementsAre;
using testing::HasSubstr;

const TestOperand kRow = X({1, 4});
const std::vector<Dimensions> kResult = {{1, 4}};

TEST(OperandType, ComesFromCodeAndQuantisation) {
  const struct {
    int32_t type;
    float scale;
    const char* expected;  // the type, scale and zero point of the tensor
  } cases[] = {
      // Floats, and integers without a scale, aren't quantised.
      {QUIREN_TENSOR_FLOAT32, 0.5f, "Float32 1 0"},
      {QUIREN_TENSOR_INT32, 0, "Int32 1 0"},
      {QUIREN_TENSOR_INT32, 0.5f, "Int32-Symmetric 0.5 3"},
      {QUIREN_TENSOR_QUANT8_ASYMM, 0.5f, "UInt8-Asymmetric 0.5 3"},
      {QUIREN_TENSOR_QUANT8_ASYMM_SIGNED, 0.5f, "Int8-Asymmetric 0.5 3"},
      {QUIREN_TENSOR_QUANT16_SYMM, 0.5f, "Int16-Symmetric 0.5 3"},
      // A model isn't a tensor.
      {QUIREN_SUBGRAPH, 0, "Invalid 1 0"},
      // An unknown type, and the type of an extension.
      {9001, 0, "UInt32 1 0"},
      {1 << 16, 0, "UInt32 1 0"},
  };
  qir::Context context;
  for (const auto& c : cases) {
    OperandRecord operand;
    operand.type = c.type;
    operand.scale = c.scale;
    operand.zeroPoint = 3;
    const qir::Shape shape = ConvertOperandType(context, operand);
    EXPECT_EQ(fmt::format("{} {} {}", shape.type, shape.GetScale(), shape.GetZeroPoint()),
              c.expected);
  }
}

// The scheme QUIREN_PADDING_SAME pads an axis so that it has input / stride windows, rounded up.
// `head` and `tail` are the elements that are added before and after the input.
TEST(ImplicitPadding, GivesTheOddElementToTheTail) {
  const struct {
    int64_t input, stride, filter;
    int32_t scheme;
    uint32_t head, tail;
  } cases[] = {
      // 112 windows of 3 elements, 2 apart, take 111 * 2 + 3 = 225 elements.
      {224, 2, 3, QUIREN_PADDING_SAME, 0, 1},
      {5, 1, 3, QUIREN_PADDING_SAME, 1, 1},
      {224, 2, 3, QUIREN_PADDING_VALID, 0, 0},
      // Two windows of 2 elements, 4 apart, only take 6 of the 8 elements.
      {8, 4, 2, QUIREN_PADDING_SAME, 0, 0},
  };
  for (const auto& c : cases) {
    const auto padding = ComputeImplicitPadding(c.input, c.stride, c.filter, c.scheme);
    ASSERT_TRUE(padding);
    EXPECT_EQ(padding->head, c.head);
    EXPECT_EQ(padding->tail, c.tail);
  }
  EXPECT_FALSE(
      ComputeImplicitPadding(/*input=*/224, /*stride=*/0, /*filter=*/3, QUIREN_PADDING_SAME));
}

// Slices a dimension of 5 elements, forwards and backwards. Negative positions count from its end.
TEST(StridedSlice, WalksEitherWay) {
  const struct {
    int32_t begin, end, stride;
    uint32_t beginMask, endMask;
    int32_t resolvedBegin;  // the position of the first element
    uint32_t count;         // of elements in the slice
  } cases[] = {
      {-1, 0, -1, 0, 0, 4, 4},  // elements 4, 3, 2, 1
      {7, 9, 1, 0, 0, 5, 0},    // none: the slice begins behind the last element
      {1, 9, 3, 0, 0, 1, 2},    // elements 1, 4
      // With the masks, `begin` and `end` don't count: the slice spans the whole dimension.
      {0, 0, 2, 1, 1, 0, 3},    // elements 0, 2, 4
      {0, 0, -2, 1, 1, 4, 3},   // elements 4, 2, 0
      {-9, -2, 1, 0, 0, 0, 3},  // elements 0, 1, 2
  };
  for (const auto& c : cases) {
    const auto shape = ComputeStridedSliceShape(
        5u, {c.begin, c.end, c.stride, c.beginMask, c.endMask, /*shrinkMask=*/0});
    ASSERT_TRUE(shape);
    EXPECT_THAT(shape->begin, ElementsAre(c.resolvedBegin));
    EXPECT_THAT(shape->dimensions, ElementsAre(c.count)) << c.begin << " " << c.end;
  }

  // Refused: a stride of 0, a dynamic dimension, and a dimension that should be dropped (the last
  // number, shrinkMask) although it has 5 elements.
  EXPECT_FALSE(ComputeStridedSliceShape(5u, {0, 5, /*strides=*/0, 0, 0, 0}));
  EXPECT_FALSE(ComputeStridedSliceShape(0u, {0, 5, /*strides=*/1, 0, 0, 0}));
  EXPECT_FALSE(ComputeStridedSliceShape(5u, {0, 5, /*strides=*/1, 0, 0, /*shrinkMask=*/1}));
}

// The bias of a quantised convolution needs the scale of the image, 0.5, times that of the filter,
// 0.25. Callers may have rounded it, or left it out. Its values must stay as they are.
TEST(QuantisedConvolution, GetsTheBiasScaleItNeeds) {
  const TestOperand image = {QUIREN_TENSOR_QUANT8_ASYMM, {1, 4, 4, 2}, {}, true, 0.5f, 128};
  const struct {
    int32_t filterType;
    float biasScale;
    std::vector<float> expected;
  } cases[] = {
      {QUIREN_TENSOR_QUANT8_ASYMM, 0.125f, {0.125f}},
      {QUIREN_TENSOR_QUANT8_ASYMM, 0.126f, {0.125f}},
      // With this type of filter, the bias keeps the caller's scale.
      {QUIREN_TENSOR_QUANT8_SYMM, 0.126f, {0.126f}},
      // The filter has the scales 1 and 2 for its two channels.
      {QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL, 0, {0.5f, 1}},
  };
  for (const auto& c : cases) {
    TestOperand bias = Ints({7, 8});
    bias.scale = c.biasScale;
    const TestOperand filter = {c.filterType, {2, 1, 1, 2}, {1, 2, 3, 4}, false, 0.25f, 0};
    TestModel model(QUIREN_CONV_2D, {image, filter, bias, I(1), I(1), I(1), I(0)},
                    std::vector<TestOperand>{{QUIREN_TENSOR_QUANT8_ASYMM, {1, 4, 4, 2}}});
    if (c.filterType == QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL) {
      const float scales[] = {1, 2};
      const QuirenSymmPerChannelQuantParams params = {/*channelDim=*/0, /*scaleCount=*/2, scales};
      EXPECT_EQ(QuirenModel_setOperandSymmPerChannelQuantParams(&model.model, 1, &params), 0);
    }
    ASSERT_THAT(model.Convert(), HasSubstr("Conv2DLayer"));
    constexpr uint32_t kBias = 2;
    const qir::Tensor* result = model.context.GetModule().GetMainGraph()->front().GetInput(kBias);
    EXPECT_EQ(result->shape.type, DataType::Int32Symmetric);
    EXPECT_EQ(result->shape.quant.GetScales().vec(), c.expected);
    EXPECT_THAT(qir::GetConstantValues<int32_t>(result).vec(), ElementsAre(7, 8));
  }
}

// QUIREN_QUANTIZE becomes a QuantizeLayer only for floats. If the input is quantised already, its
// scale or type changes, which a RequantizeLayer does.
TEST(Quantise, ChangesTheTypeOrOnlyTheScale) {
  const auto convert = [](int32_t operation, int32_t from, int32_t to) {
    const TestOperand input = {from, {4}, {}, true, 0.5f, 0};
    const TestOperand output = {to, {4}, {}, false, 0.25f, 0};
    return TestModel(operation, {input}, std::vector<TestOperand>{output}).Convert();
  };
  constexpr int32_t kUInt8 = QUIREN_TENSOR_QUANT8_ASYMM;
  EXPECT_EQ(convert(QUIREN_QUANTIZE, QUIREN_TENSOR_FLOAT32, kUInt8), "QuantizeLayer x0 <4>");
  EXPECT_EQ(convert(QUIREN_QUANTIZE, kUInt8, kUInt8), "RequantizeLayer x0 <4>");
  EXPECT_EQ(convert(QUIREN_QUANTIZE, kUInt8, QUIREN_TENSOR_QUANT8_ASYMM_SIGNED),
            "RequantizeLayer x0 <4>");
  EXPECT_EQ(convert(QUIREN_DEQUANTIZE, kUInt8, QUIREN_TENSOR_FLOAT32), "DequantizeLayer x0 <4>");
}

// Adds an operand to a valid model, which must be refused then, although no operation reads the
// operand.
TEST(Conversion, RefusesWhatCantBeATensor) {
  const std::vector<uint8_t> four(4);
  const struct {
    TestOperand operand;
    const char* log;
  } cases[] = {
      {{QUIREN_TENSOR_FLOAT32, {}}, "PrepareTensors: Currently we can't support dynamic shape"},
      // The limit is 4 GiB. The size of the second tensor doesn't even fit into 64 bits.
      {{QUIREN_TENSOR_FLOAT32, {65536, 65536}}, "takes more than"},
      {{QUIREN_TENSOR_FLOAT32, {1u << 31, 1u << 31, 1u << 31}}, "takes more than"},
      // These have four bytes, but a tensor with their dimensions has sixteen.
      {{QUIREN_INT32, {4}, four}, ""},
      {{1 << 16, {4}, four}, ""},
  };
  for (const auto& c : cases) {
    TestModel model(QUIREN_RELU, {kRow}, kResult);
    model.Add(c.operand);
    host::TakeLogTexts();
    EXPECT_EQ(model.Convert(), "failed");
    const auto log = host::TakeLogTexts();
    EXPECT_THAT(log.front(), HasSubstr(c.log));
    EXPECT_EQ(log.back(), "ERROR: Fail to convert model");
  }

  // A constant can't have a dynamic dimension, which is 0 in a model.
  TestModel empty(QUIREN_RELU, {kRow}, kResult);
  const uint32_t index = empty.Add({QUIREN_TENSOR_FLOAT32, {0}});
  EXPECT_EQ(QuirenModel_setOperandValue(&empty.model, index, four.data(), 0), 0);
  EXPECT_EQ(empty.Convert(), "failed");
}

TEST(Conversion, RefusesOperandsThatArentThere) {
  TestModel model(QUIREN_RELU, {kRow}, kResult);
  // An operation reads operand 77, which doesn't exist.
  const uint32_t wild[] = {77}, known[] = {0};
  QuirenModel_addOperation(&model.model, QUIREN_RELU, 1, wild, 1, known);
  EXPECT_EQ(model.Convert(), "failed");

  // Without operations, nothing computes the output.
  TestModel silent(QUIREN_RELU, {kRow}, kResult);
  silent.model.graph.operations.clear();
  EXPECT_EQ(silent.Convert(), "failed");
}

// The floats of the constant begin at an odd address.
TEST(Conversion, TakesConstantsFromAnyAddress) {
  TestModel model(QUIREN_ADD, {X({64}), C({64}), I(0)}, std::vector<Dimensions>{{64}});
  alignas(4) static char bytes[64 * sizeof(float) + 1];
  EXPECT_EQ(QuirenModel_setOperandValue(&model.model, 1, bytes + 1, 64 * sizeof(float)), 0);
  EXPECT_EQ(model.Convert(), "ElementWiseAddLayer x0 c <64>");
}

// Wraps an Abs in three Ifs. Each If runs the previous model, whether its condition is true or not.
TEST(Conversion, NestedModelsBecomeGraphs) {
  std::vector<std::unique_ptr<TestModel>> models;
  models.push_back(std::make_unique<TestModel>(QUIREN_ABS, std::vector{kRow}, kResult));
  for (int depth = 0; depth < 3; ++depth) {
    models.back()->Finish();
    const TestOperand branch = {QUIREN_SUBGRAPH, {}};
    const std::vector inputs = {X({1}, QUIREN_TENSOR_BOOL8), branch, branch, kRow};
    auto model = std::make_unique<TestModel>(QUIREN_IF, inputs, kResult);
    for (const uint32_t operand : {1, 2}) {
      EXPECT_EQ(QuirenModel_setOperandValueFromModel(&model->model, operand, &models.back()->model),
                0);
    }
    models.push_back(std::move(model));
  }
  TestModel& outermost = *models.back();
  EXPECT_EQ(outermost.Convert(/*allowUnknown=*/false), "IfLayer x0 x1 <1 x 4>");

  // Follow the branches down to the innermost graph.
  const qir::Graph* graph = outermost.context.GetModule().GetMainGraph();
  for (int depth = 0; depth < 3; ++depth) {
    const auto* layer = graph->front().As<qir::IfLayer>();
    ASSERT_TRUE(layer);
    graph = layer->subgraphs.second.Get();
  }
  EXPECT_EQ(TestModel::Describe(graph->front()), "AbsLayer x0 <1 x 4>");
}

// Models that are nested too deeply to run must not compile either.
TEST(Conversion, NestedModelsFitTheStack) {
  for (const uint32_t depth : {kMaxNestedGraphs, kMaxNestedGraphs + 1}) {
    // Each model has an operand that refers to the previous model.
    std::vector<std::unique_ptr<TestModel>> models;
    for (uint32_t i = 0; i <= depth; ++i) {
      models.push_back(std::make_unique<TestModel>(QUIREN_ABS, std::vector{kRow}, kResult));
      TestModel& model = *models.back();
      const uint32_t inner = model.Add({QUIREN_SUBGRAPH, {}});
      if (i > 0) QuirenModel_setOperandValueFromModel(&model.model, inner, &models[i - 1]->model);
      model.Finish();
    }
    EXPECT_EQ(models.back()->Convert(),
              depth == kMaxNestedGraphs ? "AbsLayer x0 <1 x 4>" : "failed");
  }
}

// Callers can't leave out an operand through the interface, so this test calls the mapper itself.
TEST(Mapper, KnowsOperandsThatAreLeftOut) {
  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  const ModelBuilder model;
  std::vector<OperandRecord> operands(3);
  operands[0].type = operands[2].type = QUIREN_TENSOR_FLOAT32;
  operands[0].dimensions = {1, 2, 3, 4};
  operands[2].dimensions = {4, 3, 2, 1};
  operands[1].lifetime = OperandLifetime::kNoValue;  // left out
  OperationMapper mapper{
      {}, model, operands, std::vector<qir::Tensor*>(3), qir::GraphBuilder(graph)};
  mapper.tensors[0] = graph.AddInput(ConvertOperandType(context, operands[0]), {0, 0, true});

  // A transposition may lack its permutation. Then it reverses the dimensions.
  EXPECT_EQ(MapOperation(mapper, {QUIREN_TRANSPOSE, {0, 1}, {2}, {}, {}, {}},
                         /*allowUnknown=*/false),
            MapResult::kMapped);
  EXPECT_EQ(TestModel::Describe(graph.front()), "TransposeLayer x0 [3 2 1 0] <4 x 3 x 2 x 1>");

  // A maximum needs both inputs, and has only one output.
  host::TakeLogTexts();
  EXPECT_EQ(MapOperation(mapper, {QUIREN_MAXIMUM, {0, 1}, {2, 2}, {}, {}, {}},
                         /*allowUnknown=*/false),
            MapResult::kFailed);
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("ERROR: MAXIMUM in operand 1 is required but missing.",
                          "ERROR: MAXIMUM: Invalid number of out operands. Got 2 of 1"));
}

}  // namespace
}  // namespace quiren
