#include "api/Registrations.h"
#include "tests/api/SmallModels.h"
#include "tests/api/Surroundings.h"
#include "tests/api/mapping/TestModel.h"

// Tests the messages for callers who describe a network wrongly. For a new mistake, add a row to
// kCases. quiren.h lists the inputs of each operation in their order.

namespace quiren::test {
namespace {

using testing::Contains;

// Returns a tensor of floats as an 8-bit one.
TestOperand Bytes(TestOperand operand) {
  operand.type = QUIREN_TENSOR_QUANT8_ASYMM;
  operand.value.resize(operand.value.size() / sizeof(float));
  operand.scale = 0.5f;
  return operand;
}

const TestOperand kRow = X({1, 4});
const TestOperand kImage = X({1, 4, 4, 4});
const TestOperand kFilter = C({4, 1, 1, 4});
const TestOperand kBias = C({4});

// Operations with a mistake, and the error that must name it. A QUIREN_CONV_2D ends with its
// padding scheme, the width and height of its stride, and its fuse code, which names an activation.
// So "I(2), I(1), I(1), I(0)" means no padding, a stride of 1 and no activation.
const struct {
  int32_t operation;
  std::vector<TestOperand> inputs, outputs;
  const char* answer;
} kCases[] = {
    {QUIREN_SOFTMAX, {kRow, I(1)}, {kRow}, "MapSoftMax: input 1 holds Int32, expected Float32"},
    {QUIREN_CONV_2D,
     {Bytes(kImage), Bytes(kFilter), kBias, I(2), I(1), I(1), I(0)},
     {Bytes(kImage)},
     "MapConv2D: input 2 holds Float32, expected Int32"},
    {QUIREN_CONV_2D,
     {kImage, kFilter, kBias, I(2), F(1), I(1), I(0)},
     {kImage},
     "MapConv2D: input 4 holds Float32, expected Int32"},
    {QUIREN_CONV_2D,
     {kImage, kFilter, kBias, I(2), I(1), I(1), I(9)},
     {kImage},
     "MapConv2D: input 6 is 9, which is no fuse code"},
    {QUIREN_CONV_2D,
     {kImage, kFilter, C({3}), I(2), I(1), I(1), I(0)},
     {kImage},
     "Conv2DLayer: output channel should be equal to bias dim, got 4 != 3."},
    {QUIREN_CONV_2D,
     {kImage, kFilter, kBias, I(2), I(1), I(1), I(0)},
     {X({1, 2, 2, 4})},
     "MapConv2D: output 0 is <1 x 4 x 4 x 4>, but the model says <1 x 2 x 2 x 4>"},
    {QUIREN_DEPTHWISE_CONV_2D,
     {kImage, C({1, 1, 1, 4}), kBias, I(2), I(1), I(1), I(2), I(0)},
     {kImage},
     "MapConv2D: input 6 is 2, but the image has 4 channels and the filter 4"},
    {QUIREN_FULLY_CONNECTED,
     {kRow, C({4, 4}), Ints({1, 2, 3, 4}), I(0)},
     {kRow},
     "MapFullyConnected: input 2 holds Int32, expected Float32"},
    {QUIREN_FULLY_CONNECTED,
     {kRow, C({4, 4}), kBias, I(0)},
     {X({2, 1, 4})},
     "MapFullyConnected: output 0 is <1 x 4>, but the model says <2 x 1 x 4>"},
    {QUIREN_MAX_POOL_2D,
     {kImage, I(2), I(2), I(2), I(2), I(2), I(0)},
     {kImage},
     "MapPool2D: output 0 is <1 x 2 x 2 x 4>, but the model says <1 x 4 x 4 x 4>"},
    // The batch is dynamic, but the height and the width are known.
    {QUIREN_MAX_POOL_2D,
     {X({0, 4, 4, 4}), I(2), I(2), I(2), I(2), I(2), I(0)},
     {X({0, 1, 1, 4})},
     "MapPool2D: output 0 is <? x 2 x 2 x 4>, but the model says <? x 1 x 1 x 4>"},
    {QUIREN_GATHER,
     {kRow, I(1), Ints({4})},
     {X({1, 1})},
     "MapGather: index 4 lies outside of its axis, which has 4"},
    {QUIREN_ADD,
     {kRow, X({4}), I(0)},
     {X({1, 3})},
     "MapElementWiseOp: output 0 is <1 x 4>, but the model says <1 x 3>"},
    {QUIREN_ADD,
     {kRow, kRow, I(0)},
     {X({4, 1})},
     "MapElementWiseOp: output 0 is <1 x 4>, but the model says <4 x 1>"},
    {QUIREN_REDUCE_MAX,
     {kRow, Ints({-1}), B(true)},
     {kRow},
     "MapReduceOps: output 0 is <1 x 1>, but the model says <1 x 4>"},
    {QUIREN_ARGMAX,
     {kRow, I(1)},
     {{QUIREN_TENSOR_INT32, {1, 4}}},
     "MapArgOps: output 0 is <1>, but the model says <1 x 4>"},
    {QUIREN_SPACE_TO_BATCH_ND,
     {kImage, Ints({2, 2}), Ints({0, 0, 0, 0}, {2, 2})},
     {X({4, 2, 2, 1})},
     "MapSpaceToBatch: output 0 is <4 x 2 x 2 x 4>, but the model says <4 x 2 x 2 x 1>"},
    {QUIREN_L2_NORMALIZATION,
     {kRow},
     {X({1, 3})},
     "MapL2Norm: output 0 is <1 x 4>, but the model says <1 x 3>"},
    {QUIREN_INSTANCE_NORMALIZATION,
     {kImage, F(1), F(0), F(0.1f), B(false)},
     {X({4, 4, 4})},
     "MapInstanceNorm: output 0 is <1 x 4 x 4 x 4>, but the model says <4 x 4 x 4>"},
    {QUIREN_INSTANCE_NORMALIZATION,
     {kImage, F(1), {QUIREN_FLOAT16, {}, {0, 0}}, F(0.1f), B(false)},
     {kImage},
     "MapInstanceNorm: input 2 holds Float16, expected Float32"},
    {QUIREN_SLICE,
     {kRow, C({2}), Ints({1, 4})},
     {kRow},
     "MapSlice: input 1 holds Float32, expected Int32"},
    {QUIREN_SLICE,
     {kRow, Ints({0, 1}), Ints({1, 4})},
     {kRow},
     "MapSlice: dimension 1 has 4 elements, but the slice has 4 from element 1 on"},
    {QUIREN_FILL,
     {Ints({4, 1}), F(1)},
     {kRow},
     "MapFill: input 0 is <4 x 1>, but the model says <1 x 4>"},
    {QUIREN_RESIZE_BILINEAR,
     {kImage, I(8), I(8), B(false), B(true), B(true)},
     {X({1, 8, 8, 4})},
     "MapResize: alignCorners and halfPixelCenters can't both be true"},
    // The second region is in an image that the batch doesn't have.
    {QUIREN_ROI_ALIGN,
     {kImage, X({2, 4}), Ints({0, 1}), I(1), I(1), F(1), F(1), I(1), I(1), B(false)},
     {X({2, 1, 1, 4})},
     "MapRoiAlign: index 1 lies outside of its axis, which has 1"},
    {QUIREN_AXIS_ALIGNED_BBOX_TRANSFORM,
     {X({2, 4}), X({2, 4}), Ints({0, -1}), X({1, 2})},
     {X({2, 4})},
     "MapBboxTransform: index -1 lies outside of its axis, which has 1"},
    {QUIREN_RELU,
     {{QUIREN_TENSOR_QUANT16_SYMM, {1, 4}, {}, /*isInput=*/true, 0.5f, /*zeroPoint=*/3}},
     {{QUIREN_TENSOR_QUANT16_SYMM, {1, 4}, {}, /*isInput=*/false, 0.5f}},
     "the zero point is 3, but a symmetric type needs 0"},
    {QUIREN_RELU,
     {{QUIREN_TENSOR_QUANT8_SYMM, {1, 4}, {}, /*isInput=*/true, 0.5f}},
     {{QUIREN_TENSOR_QUANT8_SYMM_PER_CHANNEL, {1, 4}, {}, /*isInput=*/false, 0.5f}},
     "the operand has no scales: set them for each channel"},
};

TEST(WrongDescriptions, AreRefusedWithTheirCause) {
  for (const char* devices :
       {R"({"devices": {"NEON": {}}})", R"({"devices": {"NEON": {}, "KIPU": {}}})"}) {
    const Machine machine(devices);
    RegisterAll();
    for (const auto& c : kCases) {
      // Some outputs are made by X, which marks them as inputs of the network.
      std::vector<TestOperand> outputs = c.outputs;
      for (TestOperand& output : outputs) output.isInput = false;
      TestModel model(c.operation, c.inputs, outputs);
      model.Finish();
      host::TakeLogTexts();
      EXPECT_EQ(QuirenCompilation_finish(Create(&model.model).get()), QUIREN_COMPILE_FAILED)
          << c.answer;
      EXPECT_THAT(host::TakeLogTexts(), Contains(std::string("ERROR: ") + c.answer));
    }
  }
}

// Two operations write operand 1, a ReLU and a Tanh.
TEST(WrongDescriptions, AnOperandHasOneValue) {
  TestModel model(QUIREN_RELU, {kRow}, std::vector<Dimensions>{{1, 4}});
  const uint32_t input = 0, output = 1;
  QuirenModel_addOperation(&model.model, QUIREN_TANH, 1, &input, 1, &output);
  host::TakeLogTexts();
  EXPECT_EQ(model.Convert(), "failed");
  EXPECT_THAT(host::TakeLogTexts(), Contains("ERROR: operand 1 has its value already: another "
                                             "operation writes it, or it comes from the caller"));
}

// The value of an input comes from the caller at each inference. So an operand can't be both an
// input and a constant, or two inputs. The model is a sum: operands 0 and 1 are its summands, 2 is
// its fuse code, a scalar, and 3 its result.
TEST(WrongDescriptions, AnInputHasTheCallersValue) {
  const struct {
    std::vector<uint32_t> inputs;      // of the network, as indexes of operands
    std::optional<uint32_t> constant;  // the operand that gets a value afterwards
    const char* answer;
  } cases[] = {
      {{0, 1}, 1, "operand 1 is input 1, and was given a constant value, too"},
      {{1, 2, 0}, 2, "operand 2 is input 1, and was given a constant value, too"},
      {{0, 1, 0}, {}, "operand 0 is listed twice among the inputs"},
  };
  for (const auto& c : cases) {
    TestModel model(QUIREN_ADD, {kRow, kRow, I(0)}, std::vector<Dimensions>{{1, 4}});
    const uint32_t output = 3;
    const float values[4] = {};
    QuirenModel_identifyInputsAndOutputs(&model.model, c.inputs.size(), c.inputs.data(), 1,
                                         &output);
    if (c.constant) {
      const bool isScalar = *c.constant == 2;
      EXPECT_EQ(QuirenModel_setOperandValue(&model.model, *c.constant, values,
                                            isScalar ? sizeof(int32_t) : sizeof values),
                QUIREN_NO_ERROR);
    }
    QuirenModel_finish(&model.model);
    host::TakeLogTexts();
    EXPECT_EQ(model.Convert(), "failed");
    EXPECT_THAT(host::TakeLogTexts(), Contains(std::string("ERROR: ") + c.answer));
  }
}

}  // namespace
}  // namespace quiren::test
