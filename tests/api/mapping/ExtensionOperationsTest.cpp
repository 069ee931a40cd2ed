#include <gmock/gmock.h>

#include "api/DeviceTable.h"
#include "tests/api/mapping/TestModel.h"

namespace quiren {
namespace {

// Callers can add an operation by its name, such as "VYKEXT_ABS", through the general-operation
// extension. All these operations have the type kOperation. Their last input, the descriptor, holds
// the name, and has the type kDescriptor. The upper 16 bits stand for the extension.
constexpr int32_t kOperation = 1 << 16;
constexpr int32_t kDescriptor = 1 << 16 | 256;

// Returns the value of a descriptor: a text that isn't used, behind its length in one byte, and the
// name of the operation, behind its length in four bytes.
std::vector<uint8_t> Describe(const std::string& name) {
  std::string text = "\2ok";
  text.push_back(static_cast<char>(name.size()));
  text.append(3, '\0').append(name);  // the other three bytes of the length, and the name
  return {text.begin(), text.end()};
}

// A model of an operation that callers name in a descriptor.
class ExtensionModel : public TestModel {
 public:
  ExtensionModel(const std::vector<uint8_t>& descriptor, std::vector<TestOperand> inputs,
                 const std::vector<Dimensions>& outputs)
      : TestModel(kOperation, AddDescriptor(std::move(inputs), descriptor), outputs) {
    int32_t type;
    QuirenModel_getExtensionOperandType(&model, QUIREN_GENERAL_OPERATION_EXTENSION, 256, &type);
  }

 private:
  static std::vector<TestOperand> AddDescriptor(std::vector<TestOperand> inputs,
                                                const std::vector<uint8_t>& descriptor) {
    inputs.push_back({kDescriptor, {static_cast<uint32_t>(descriptor.size())}, descriptor});
    return inputs;
  }
};

const TestOperand kRow = X({1, 4});
const TestOperand kImage = X({1, 8, 8, 3});
const TestOperand kBoxes = X({2, 4});
const TestOperand kIndexes = X({2}, QUIREN_TENSOR_INT32);

// TestModel::Describe explains how the layers are written. For instance, "x0" is the first input of
// the network, and "c" a constant with many values.
TEST(ExtensionOperations, BecomeTheLayersOfTheirName) {
  const TestOperand volume = X({1, 8, 9, 10, 2});
  // clang-format off
  const struct {
    const char* name;
    std::vector<TestOperand> inputs;
    std::vector<Dimensions> outputs;
    const char* layers;  // a line for each, or "failed"
  } cases[] = {
      {"VYKEXT_ABS", {kRow}, {{1, 4}},
       "AbsLayer x0 <1 x 4>"},
      {"VYKEXT_DIV", {kRow, kRow}, {{1, 4}},
       "ElementWiseDivLayer x0 x1 <1 x 4>"},
      {"VYKEXT_SQUARED_DIFFERENCE", {kRow, kRow}, {{1, 4}},
       "SquaredDifferenceLayer x0 x1 <1 x 4>"},
      {"VYKEXT_ELU", {kRow}, {{1, 4}},
       "EluLayer x0 alpha:1 <1 x 4>"},
      {"VYKEXT_LOG", {kRow}, {{1, 4}},
       "LogLayer x0 <1 x 4>"},
      {"VYKEXT_SQUARE", {kRow}, {{1, 4}},
       "SquareLayer x0 <1 x 4>"},
      {"VYKEXT_SUM", {kRow, Ints({1}), B(true)}, {{1, 1}},
       "SumLayer x0 [1] keepDims:true <1 x 1>"},
      // The numbers are the padding scheme (1 is QUIREN_PADDING_SAME), the width and height of the
      // stride, the fuse code, and the width and height of the dilation. Unlike QUIREN_CONV_2D,
      // this operation has no flag for the layout before the dilation.
      {"VYKEXT_CONV_2D",
       {X({1, 9, 9, 3}), C({8, 3, 3, 3}), C({8}), I(1), I(2), I(1), I(0), I(2), I(3)},
       {{1, 9, 5, 8}},
       "Conv2DLayer x0 c c stride:(W:2, H:1) padding:(T:3, R:2, B:3, L:2) dilationRate:(W:2, H:3) "
       "<1 x 9 x 5 x 8>"},
      // The same numbers, and a multiplier of 2 before the fuse code: there are twice as many
      // result channels as image channels.
      {"VYKEXT_DEPTHWISE_CONV_2D",
       {X({1, 9, 9, 3}), C({1, 3, 3, 6}), C({6}), I(1), I(2), I(1), I(2), I(0), I(2), I(3)},
       {{1, 9, 5, 6}},
       "DepthwiseConv2DLayer x0 c c stride:(W:2, H:1) padding:(T:3, R:2, B:3, L:2) "
       "dilationRate:(W:2, H:3) <1 x 9 x 5 x 6>"},
      // Operations on volumes have strides, dilations and windows in the order height, depth,
      // width. A fuse code of 3 is QUIREN_FUSED_RELU6, which becomes a layer of its own.
      {"VYKEXT_CONV_3D",
       {volume, C({3, 2, 3, 4, 2}), C({3}), I(1), I(2), I(3), I(1), I(3), I(2), I(3), I(4)},
       {{1, 3, 5, 10, 3}},
       "Conv3DLayer x0 c [0 0 0] stride:(D:3, H:2, W:1) "
       "padding:(Front:1, Back:1, T:2, R:6, B:2, L:6) dilationRate:(D:3, H:2, W:4) numGroups:1 "
       "<1 x 3 x 5 x 10 x 3>\n"
       "ReLU6Layer Conv3DLayer <1 x 3 x 5 x 10 x 3>"},
      // The padding scheme, the stride, the window and the fuse code.
      {"VYKEXT_MAX_POOL_3D",
       {volume, I(1), I(3), I(2), I(5), I(3), I(4), I(6), I(3)}, {{1, 4, 3, 2, 2}},
       "MaxPool3DLayer x0 filterShape:(D:4, H:3, W:6) stride:(D:2, H:3, W:5) "
       "padding:(Front:1, Back:1, T:0, R:1, B:0, L:0) <1 x 4 x 3 x 2 x 2>\n"
       "ReLU6Layer MaxPool3DLayer <1 x 4 x 3 x 2 x 2>"},
      {"VYKEXT_AVERAGE_POOL_3D",
       {volume, I(2), I(3), I(2), I(5), I(3), I(4), I(6), I(0)}, {{1, 3, 3, 1, 2}},
       "AvgPool3DLayer x0 filterShape:(D:4, H:3, W:6) stride:(D:2, H:3, W:5) "
       "padding:(Front:0, Back:0, T:0, R:0, B:0, L:0) <1 x 3 x 3 x 1 x 2>"},
      // The result's dimensions come first, then the filter and the image. The bias is missing, so
      // the layer gets one of zeros.
      {"VYKEXT_TRANSPOSE_CONV_2D",
       {Ints({1, 8, 8, 8}), C({8, 3, 3, 3}), X({1, 4, 4, 3}), I(1), I(2), I(2), I(0)},
       {{1, 8, 8, 8}},
       "TransposeConv2DLayer x0 c c stride:(W:2, H:2) padding:(T:0, R:1, B:1, L:0) "
       "dilationRate:(W:1, H:1) <1 x 8 x 8 x 8>"},
      // With a bias, and a ReLU as its fuse code.
      {"VYK_TRANSPOSE_CONV",
       {Ints({1, 8, 8, 2}), C({2, 3, 3, 3}), X({1, 4, 4, 3}), C({2}), I(1), I(2), I(2), I(1), I(1),
        I(1), I(0)},
       {{1, 8, 8, 2}},
       "TransposeConv2DLayer x0 c [0 0] stride:(W:2, H:2) padding:(T:0, R:1, B:1, L:0) "
       "dilationRate:(W:1, H:1) <1 x 8 x 8 x 2>\n"
       "ReLULayer TransposeConv2DLayer <1 x 8 x 8 x 2>"},
      {"VYKEXT_CROP_AND_RESIZE",
       {kImage, kBoxes, kIndexes, Ints({4, 4}), F(0.5f), I(2)}, {{2, 4, 4, 3}},
       "CropAndResizeLayer x0 x1 x2 extrapolationValue:0.5 mode:NEAREST heightScaling:0.5 "
       "widthScaling:0.5 <2 x 4 x 4 x 3>"},
      {"VYKEXT_RESIZE_BILINEAR", {X({1, 2, 2, 1}), Ints({4, 4}), B(true), B(false)}, {{1, 4, 4, 1}},
       "ResizeLayer x0 mode:BILINEAR alignCorners:true halfPixelCenters:false heightScaling:2 "
       "widthScaling:2 <1 x 4 x 4 x 1>"},
      // The last two numbers aren't flags for the layout. They aren't read.
      {"VYKEXT_ROI_ALIGN",
       {kImage, kBoxes, kIndexes, Ints({4, 4}), F(2), F(4), I(1), I(3), I(1), I(1)}, {{2, 4, 4, 3}},
       "RoiAlignLayer x0 x1 x2 heightRatio:2 widthRatio:4 samplingHeight:1 samplingWidth:3 <2 x 4 "
       "x 4 x 3>"},
      {"unpackvyk", {X({2, 4}), I(-2)}, {{4}, {4}},
       "UnpackLayer x0 axis:0 <4> <4>"},
      {"reversevyk", {kRow, Ints({1})}, {{1, 4}},
       "ReverseLayer x0 [1] <1 x 4>"},
      // The model leaves out a dimension of 1 before the one that is reversed.
      {"reversevyk", {X({1, 1, 1, 1, 4}), Ints({-1})}, {{4}},
       "ReverseLayer x0 [-1] <1 x 1 x 1 x 1 x 4>\n"
       "ReshapeLayer ReverseLayer <4>"},
      {"mirrorpadvyk", {kRow, Ints({0, 0, 1, 1}, {2, 2}), I(2)}, {{1, 6}},
       "MirrorPadLayer x0 [0 0 1 1] mode:SYMMETRIC <1 x 6>"},
      {"requantizevyk", {kRow}, {{1, 4}},
       "RequantizeLayer x0 <1 x 4>"},
      // An operation that a vendor defines: its name, the device and the vendor. If the last input
      // is a constant, customData has its bytes.
      {"blur:mydsp1:acme", {kRow, I(7)}, {{1, 4}},
       "BackendCustomLayer x0 opName:blur vendorName:acme targetName:vpu "
       "customData:[7, 0, 0, 0] <1 x 4>"},
      // The caller sets the first scalar only at execution.
      {"blur:mydsp1:acme", {X({}, QUIREN_INT32), I(5), kRow}, {{1, 4}},
       "BackendCustomLayer x0 [5] x1 opName:blur vendorName:acme targetName:vpu "
       "customData:[] <1 x 4>"},
      // No operation has this name.
      {"nothing", {kRow}, {{1, 4}}, "failed"},
      // The axis is missing.
      {"VYKEXT_ARG_MAX", {kRow}, {{1, 4}}, "failed"},
      // The last number is the mode: 1 for bilinear, 2 for nearest. There is no mode 3.
      {"VYKEXT_CROP_AND_RESIZE",
       {kImage, kBoxes, kIndexes, Ints({4, 4}), F(0.5f), I(3)}, {{2, 4, 4, 3}}, "failed"},
      // The bias has truth values.
      {"VYK_TRANSPOSE_CONV",
       {Ints({1, 8, 8, 2}), C({2, 3, 3, 3}), X({1, 4, 4, 3}), {QUIREN_TENSOR_BOOL8, {2}, {0, 1}},
        I(1), I(2), I(2), I(1), I(1), I(1), I(0)},
       {{1, 8, 8, 2}}, "failed"},
      // The result has fewer elements than the input.
      {"reversevyk", {kRow, Ints({1})}, {{1, 3}}, "failed"},
  };
  // clang-format on
  for (const auto& c : cases) {
    ExtensionModel model(Describe(c.name), c.inputs, c.outputs);
    EXPECT_EQ(model.Convert(/*allowUnknown=*/false), c.layers);
    if (std::string_view(c.layers) != "failed") {
      EXPECT_TRUE(model.context.GetModule().GetMainGraph()->Verify()) << c.layers;
    }
  }
}

// Callers can declare an image whose type isn't that of a tensor. Here, a pad computes this image,
// and a transposed convolution without a bias reads it. The convolution normally gets a bias of
// zeros, with the type of the image. Without a type, there can't be such a bias.
TEST(ExtensionOperations, AnImageWithoutATypeIsRefused) {
  const TestOperand untyped = {QUIREN_SUBGRAPH, {1, 4, 4, 3}};
  ExtensionModel model(Describe("VYKEXT_TRANSPOSE_CONV_2D"),
                       {Ints({1, 8, 8, 8}), C({8, 3, 3, 3}), untyped, I(1), I(2), I(2), I(0)},
                       {{1, 8, 8, 8}});
  const uint32_t inputs[] = {model.Add(X({1, 4, 4, 3})),
                             /*paddings=*/model.Add(Ints({0, 0, 0, 0, 0, 0, 0, 0}, {4, 2}))};
  const uint32_t image = 2;  // the index of `untyped`
  QuirenModel_addOperation(&model.model, QUIREN_PAD, 2, inputs, 1, &image);
  // The pad was added last, but has to come before the convolution that reads its result.
  std::swap(model.model.graph.operations[0], model.model.graph.operations[1]);
  host::TakeLogTexts();  // forget earlier records
  EXPECT_EQ(model.Convert(/*allowUnknown=*/false), "failed");
  EXPECT_THAT(host::TakeLogTexts(), testing::Contains(testing::HasSubstr("Bias shape invalid")));
}

// Descriptors that are shorter than the lengths in them say. See Describe for their format.
TEST(ExtensionOperations, LengthsOfADescriptorAreNotTrusted) {
  const std::vector<std::vector<uint8_t>> descriptors = {
      {0},                            // the name's length is missing
      {255},                          // the first text is missing
      {0, 1, 0, 0},                   // the name's length has only three bytes
      {0, 1, 0, 0, 0},                // the name is missing
      {0, 255, 255, 255, 255, 'x'}};  // the name is shorter than 2^32 - 1
  for (const std::vector<uint8_t>& descriptor : descriptors) {
    EXPECT_EQ(ExtensionModel(descriptor, {kRow}, {{1, 4}}).Convert(/*allowUnknown=*/false),
              "failed");
  }
}

// Only the model of the branch has asked for the extension, not the model around it. The operation
// in the branch must still be known.
TEST(ExtensionOperations, BelongToTheModelTheyWereAddedTo) {
  ExtensionModel branch(Describe("VYKEXT_ABS"), {kRow}, {{1, 4}});
  branch.Finish();
  const TestOperand model = {QUIREN_SUBGRAPH, {}};
  TestModel outer(QUIREN_IF, {X({1}, QUIREN_TENSOR_BOOL8), model, model, kRow},
                  std::vector<Dimensions>{{1, 4}});
  for (const uint32_t operand : {1, 2}) {
    EXPECT_EQ(QuirenModel_setOperandValueFromModel(&outer.model, operand, &branch.model), 0);
  }
  EXPECT_EQ(outer.Convert(/*allowUnknown=*/false), "IfLayer x0 x1 <1 x 4>");
}

// QuirenModel_addOperationExtension adds an operation that a vendor defines. It becomes a custom
// layer, whose kind and target depend on the names of the operation and the device. But
// "requantizevyk" becomes a RequantizeLayer if no device is named.
TEST(NamedOperations, BecomeCustomLayers) {
  // In the texts, x0 and [5] are the first two operands. customData has the bytes of the last one,
  // the integers 1 and 2.
  const struct {
    const char* name;
    const char* device;
    const char* layers;
  } cases[] = {
      {"blur", nullptr,
       "CommonCustomLayer x0 [5] opName:blur vendorName:acme targetName:common "
       "customData:[1, 0, 0, 0, 2, 0, 0, 0] <4>"},
      {"qcv_blur", "vyk-dsp",
       "CVCommonLayer x0 [5] opName:qcv_blur vendorName:acme targetName:vpu "
       "customData:[1, 0, 0, 0, 2, 0, 0, 0] <4>"},
      {"requantizevyk", "vyk-zuna",
       "BackendCustomLayer x0 [5] opName:requantizevyk vendorName:acme targetName:zuna "
       "customData:[1, 0, 0, 0, 2, 0, 0, 0] <4>"},
      {"requantizevyk", nullptr, "RequantizeLayer x0 <4>"},
  };
  for (const auto& c : cases) {
    // TestModel can't add such an operation. So make a ReLU, remove it, and give its operands to
    // the named operation.
    TestModel model(QUIREN_RELU, {X({4}), I(5), Ints({1, 2})}, std::vector<Dimensions>{{4}});
    const std::vector<uint32_t> inputs = model.model.graph.operations[0].inputs;
    const std::vector<uint32_t> outputs = model.model.graph.operations[0].outputs;
    model.model.graph.operations.clear();
    const QuirenDevice device = {c.device ? c.device : "", ""};
    QuirenModel_addOperationExtension(&model.model, c.name, "acme", &device, 3, inputs.data(), 1,
                                      outputs.data());
    EXPECT_EQ(model.Convert(/*allowUnknown=*/false), c.layers);
  }
}

// A named operation can go without an input that has no value. But if this input is computed by the
// operation itself or by a later one, the caller has made a mistake, and the model is refused.
TEST(NamedOperations, CantReadTheirOwnResultOrALaterOne) {
  enum class Producer { kNone, kItself, kLaterOperation };  // of the input that has no value yet
  for (const Producer producer : {Producer::kNone, Producer::kItself, Producer::kLaterOperation}) {
    TestModel model(QUIREN_RELU, {X({4})}, std::vector<Dimensions>{{4}});
    const uint32_t x = 0, result = 1;
    const uint32_t missing =
        producer == Producer::kItself ? result : model.Add({QUIREN_TENSOR_FLOAT32, {4}});
    model.model.graph.operations.clear();
    const uint32_t inputs[] = {missing, x};
    QuirenModel_addOperationExtension(&model.model, "blur", "acme", /*device=*/nullptr, 2, inputs,
                                      1, &result);
    if (producer == Producer::kLaterOperation) {
      QuirenModel_addOperation(&model.model, QUIREN_TANH, 1, &x, 1, &missing);
    }
    EXPECT_EQ(model.Convert(/*allowUnknown=*/false),
              producer == Producer::kNone
                  ? "CommonCustomLayer x0 opName:blur vendorName:acme targetName:common "
                    "customData:[] <4>"
                  : "failed");
  }
}

}  // namespace
}  // namespace quiren
