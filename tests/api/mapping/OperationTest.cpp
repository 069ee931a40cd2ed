#include <gmock/gmock.h>

#include <random>
#include <set>
#include <sstream>

#include "api/ModelTypes.h"
#include "api/mapping/Mapping.h"
#include "qir/Dump.h"
#include "tests/api/mapping/TestModel.h"

namespace quiren {
namespace {

// An operation, and the layers that it is converted into. TestModel.h has the functions that write
// the inputs: X is an input of the network, C a constant tensor of zeros, and I, F and B are
// scalars.
struct Case {
  int32_t operation;
  std::vector<TestOperand> inputs;
  std::vector<Dimensions> outputs;  // the dimensions that the model states for the results
  // A line for each layer, as TestModel::Describe writes it: "GatherLayer x0 [3] axis:1 <1 x 1>".
  const char* layers;
};

const TestOperand kImage = X({1, 224, 224, 3});
const TestOperand kRow = X({1, 4});
const TestOperand kIndexes = X({2}, QUIREN_TENSOR_INT32);
const TestOperand kFilter = C({8, 3, 3, 3});
const TestOperand kBias = C({8});

// clang-format off
const Case kCases[] = {
    // The third input of the first four operations is the fuse code, which names an activation: 0
    // for none, 1 for ReLU, 2 for ReLU1 and 3 for ReLU6. An activation becomes a layer of its own.
    {QUIREN_ADD, {kRow, X({4}), I(0)}, {{1, 4}},
     "ElementWiseAddLayer x0 x1 <1 x 4>"},
    {QUIREN_SUB, {kRow, X({4}), I(0)}, {{1, 4}},
     "ElementWiseSubLayer x0 x1 <1 x 4>"},
    {QUIREN_MUL, {kRow, X({4}), I(0)}, {{1, 4}},
     "ElementWiseMulLayer x0 x1 <1 x 4>"},
    {QUIREN_DIV, {kRow, X({4}), I(3)}, {{1, 4}},
     "ElementWiseDivLayer x0 x1 <1 x 4>\n"
     "ReLU6Layer ElementWiseDivLayer <1 x 4>"},
    {QUIREN_MAXIMUM, {kRow, X({4})}, {{1, 4}},
     "ElementWiseMaxLayer x0 x1 <1 x 4>"},
    {QUIREN_ELU, {kRow, F(0.5f)}, {{1, 4}},
     "EluLayer x0 alpha:0.5 <1 x 4>"},
    {QUIREN_PRELU, {kRow, C({4})}, {{1, 4}},
     "PReluLayer x0 [0 0 0 0] <1 x 4>"},
    {QUIREN_SOFTMAX, {kRow, F(2)}, {{1, 4}},
     "SoftMaxLayer x0 beta:2 axis:1 <1 x 4>"},
    {QUIREN_LOG_SOFTMAX, {kRow, F(1), I(0)}, {{1, 4}},
     "LogSoftMaxLayer x0 beta:1 axis:0 <1 x 4>"},
    {QUIREN_ARGMAX, {kRow, I(-1)}, {{1}},
     "ArgMaxLayer x0 axis:1 <1>"},
    {QUIREN_ARGMIN, {kRow, I(0)}, {{4}},
     "ArgMinLayer x0 axis:0 <4>"},
    {QUIREN_REDUCE_ANY, {kRow, Ints({0}), B(false)}, {{4}},
     "ReduceAnyLayer x0 [0] keepDims:false <4>"},
    {QUIREN_REDUCE_MAX, {kRow, Ints({1}), B(true)}, {{1, 1}},
     "ReduceMaxLayer x0 [1] keepDims:true <1 x 1>"},
    {QUIREN_REDUCE_MIN, {kRow, Ints({1}), B(true)}, {{1, 1}},
     "ReduceMinLayer x0 [1] keepDims:true <1 x 1>"},
    {QUIREN_REDUCE_SUM, {kRow, Ints({1}), B(true)}, {{1, 1}},
     "SumLayer x0 [1] keepDims:true <1 x 1>"},
    {QUIREN_MEAN, {kRow, Ints({1}), I(0)}, {{1}},
     "MeanLayer x0 [1] keepDims:false <1>"},
    {QUIREN_L2_NORMALIZATION, {kRow}, {{1, 4}},
     "L2NormLayer x0 [-1] <1 x 4>"},
    {QUIREN_INSTANCE_NORMALIZATION, {kImage, F(1), F(0), F(0.25f), B(false)}, {{1, 224, 224, 3}},
     "InstanceNormLayer x0 [1] [0] epsilon:0.25 perChannel:false <1 x 224 x 224 x 3>"},

    // After image, filter and bias, the inputs of a convolution are either
    //
    //   padding scheme, stride W, stride H, [groups], fuse code, [NCHW], [dilation W, H]       or
    //   left, right, top, bottom, stride W, stride H, [groups], fuse code, [NCHW], [dilation W, H]
    //
    // Not every convolution has those in brackets: a plain one has no `groups`, for instance. For a
    // depthwise one, `groups` is the number of result channels for each channel of the image. The
    // padding scheme is 1 for "same" and 2 for "valid" (no padding).
    {QUIREN_CONV_2D, {kImage, kFilter, kBias, I(1), I(2), I(2), I(1)}, {{1, 112, 112, 8}},
     "Conv2DLayer x0 c c stride:(W:2, H:2) padding:(T:0, R:1, B:1, L:0) dilationRate:(W:1, H:1) "
     "<1 x 112 x 112 x 8>\n"
     "ReLULayer Conv2DLayer <1 x 112 x 112 x 8>"},
    // The next three have a dilation, explicit padding at the four sides, and both.
    {QUIREN_CONV_2D,
     {kImage, kFilter, kBias, I(1), I(1), I(1), I(0), B(false), I(2), I(3)},
     {{1, 224, 224, 8}},
     "Conv2DLayer x0 c c stride:(W:1, H:1) padding:(T:3, R:2, B:3, L:2) dilationRate:(W:2, H:3) "
     "<1 x 224 x 224 x 8>"},
    {QUIREN_CONV_2D,
     {kImage, kFilter, kBias, I(1), I(2), I(3), I(4), I(5), I(6), I(0)},
     {{1, 39, 45, 8}},
     "Conv2DLayer x0 c c stride:(W:5, H:6) padding:(T:3, R:2, B:4, L:1) dilationRate:(W:1, H:1) "
     "<1 x 39 x 45 x 8>"},
    {QUIREN_CONV_2D,
     {kImage, kFilter, kBias, I(1), I(2), I(3), I(4), I(5), I(6), I(0), B(false), I(7), I(8)},
     {{1, 36, 43, 8}},
     "Conv2DLayer x0 c c stride:(W:5, H:6) padding:(T:3, R:2, B:4, L:1) dilationRate:(W:7, H:8) "
     "<1 x 36 x 43 x 8>"},
    {QUIREN_DEPTHWISE_CONV_2D,
     {kImage, C({1, 3, 3, 3}), C({3}), I(2), I(2), I(1), I(1), I(0)},
     {{1, 222, 111, 3}},
     "DepthwiseConv2DLayer x0 c [0 0 0] stride:(W:2, H:1) padding:(T:0, R:0, B:0, L:0) "
     "dilationRate:(W:1, H:1) <1 x 222 x 111 x 3>"},
    {QUIREN_DEPTHWISE_CONV_2D,
     {kImage, C({1, 3, 3, 6}), C({6}), I(1), I(2), I(3), I(4), I(5), I(6), I(2), I(0), B(false),
      I(7), I(8)},
     {{1, 36, 43, 6}},
     "DepthwiseConv2DLayer x0 c c stride:(W:5, H:6) padding:(T:3, R:2, B:4, L:1) "
     "dilationRate:(W:7, H:8) <1 x 36 x 43 x 6>"},
    {QUIREN_GROUPED_CONV_2D,
     {kImage, C({6, 3, 3, 1}), C({6}), I(2), I(1), I(1), I(3), I(3), B(false)},
     {{1, 222, 222, 6}},
     "GroupConv2DLayer x0 c c stride:(W:1, H:1) padding:(T:0, R:0, B:0, L:0) "
     "dilationRate:(W:1, H:1) numGroups:3 <1 x 222 x 222 x 6>\n"
     "ReLU6Layer GroupConv2DLayer <1 x 222 x 222 x 6>"},
    {QUIREN_GROUPED_CONV_2D,
     {kImage, C({6, 3, 3, 1}), C({6}), I(1), I(2), I(3), I(4), I(5), I(6), I(3), I(0), B(false)},
     {{1, 39, 45, 6}},
     "GroupConv2DLayer x0 c c stride:(W:5, H:6) padding:(T:3, R:2, B:4, L:1) "
     "dilationRate:(W:1, H:1) numGroups:3 <1 x 39 x 45 x 6>"},
    // Transposed convolutions have the shape of the result before a padding scheme, and NCHW last.
    {QUIREN_TRANSPOSE_CONV_2D,
     {X({1, 4, 4, 3}), kFilter, kBias, Ints({1, 12, 8, 8}), I(1), I(2), I(3), I(0), B(false)},
     {{1, 12, 8, 8}},
     "TransposeConv2DLayer x0 c c stride:(W:2, H:3) padding:(T:0, R:1, B:0, L:0) "
     "dilationRate:(W:1, H:1) <1 x 12 x 8 x 8>"},
    {QUIREN_TRANSPOSE_CONV_2D,
     {X({1, 4, 4, 3}), C({8, 7, 5, 3}), kBias, I(0), I(1), I(2), I(3), I(2), I(3), I(1), B(false)},
     {{1, 11, 10, 8}},
     "TransposeConv2DLayer x0 c c stride:(W:2, H:3) padding:(T:2, R:1, B:3, L:0) "
     "dilationRate:(W:1, H:1) <1 x 11 x 10 x 8>\n"
     "ReLULayer TransposeConv2DLayer <1 x 11 x 10 x 8>"},
    {QUIREN_FULLY_CONNECTED, {kRow, C({2, 4}), C({2}), I(1)}, {{1, 2}},
     "FullyConnectedLayer x0 c [0 0] <1 x 2>\n"
     "ReLULayer FullyConnectedLayer <1 x 2>"},
    // The inputs of a pool are the image, the padding (a scheme, or left, right, top and bottom),
    // the width and height of the stride, those of the window, and the fuse code.
    {QUIREN_AVERAGE_POOL_2D, {kImage, I(1), I(2), I(3), I(4), I(5), I(0)}, {{1, 75, 112, 3}},
     "AvgPool2DLayer x0 filterShape:(W:4, H:5) stride:(W:2, H:3) padding:(T:1, R:1, B:2, L:1) "
     "<1 x 75 x 112 x 3>"},
    {QUIREN_L2_POOL_2D, {kImage, I(1), I(2), I(3), I(4), I(5), I(0)}, {{1, 75, 112, 3}},
     "L2Pool2DLayer x0 filterShape:(W:4, H:5) stride:(W:2, H:3) padding:(T:1, R:1, B:2, L:1) "
     "<1 x 75 x 112 x 3>"},
    {QUIREN_MAX_POOL_2D,
     {kImage, I(1), I(2), I(3), I(4), I(5), I(6), I(7), I(8), I(2)},
     {{1, 38, 45, 3}},
     "MaxPool2DLayer x0 filterShape:(W:7, H:8) stride:(W:5, H:6) padding:(T:3, R:2, B:4, L:1) "
     "<1 x 38 x 45 x 3>\n"
     "ReLU1Layer MaxPool2DLayer <1 x 38 x 45 x 3>"},

    {QUIREN_RESHAPE, {kRow, Ints({2, 2})}, {{2, 2}},
     "ReshapeLayer x0 <2 x 2>"},
    {QUIREN_EXPAND_DIMS, {kRow, I(1)}, {{1, 1, 4}},
     "ReshapeLayer x0 <1 x 1 x 4>"},
    {QUIREN_SQUEEZE, {X({1, 1, 4}), Ints({1})}, {{1, 4}},
     "ReshapeLayer x0 <1 x 4>"},
    {QUIREN_CONCATENATION, {kRow, kRow, kRow, I(-1)}, {{1, 12}},
     "ConcatLayer x0 x1 x2 axis:1 <1 x 12>"},
    {QUIREN_SPLIT, {kRow, I(1), I(2)}, {{1, 2}, {1, 2}},
     "SplitLayer x0 axis:1 equalSize:true <1 x 2> <1 x 2>"},
    {QUIREN_SLICE, {kRow, Ints({0, 1}), Ints({1, -1})}, {{1, 3}},
     "SliceLayer x0 [0 1] [1 -1] <1 x 3>"},
    // The inputs of a strided slice are the tensor, begin, end and stride for each dimension, and
    // three bit masks. The last mask says which dimensions are dropped: 1 for the first, 2 for the
    // second. Negative positions count from the end.
    {QUIREN_STRIDED_SLICE,
     {kRow, Ints({0, -4}), Ints({1, 4}), Ints({1, 1}), I(0), I(0), I(1)},
     {{4}},
     "StridedSliceLayer x0 [0 0] [1 1] <1 x 4>\n"
     "ReshapeLayer StridedSliceLayer <4>"},
    // Callers write the last element as the slice from -1 to 0.
    {QUIREN_STRIDED_SLICE,
     {kRow, Ints({0, -1}), Ints({1, 0}), Ints({1, 1}), I(0), I(0), I(2)},
     {{1}},
     "StridedSliceLayer x0 [0 3] [1 1] <1 x 1>\n"
     "ReshapeLayer StridedSliceLayer <1>"},
    {QUIREN_TRANSPOSE, {kRow, Ints({1, 0})}, {{4, 1}},
     "TransposeLayer x0 [1 0] <4 x 1>"},
    {QUIREN_PAD, {kRow, Ints({0, 0, 1, 2}, {2, 2})}, {{1, 7}},
     "PadLayer x0 [0 0 1 2] - <1 x 7>"},
    {QUIREN_PAD_V2, {kRow, Ints({0, 0, 1, 2}, {2, 2}), F(1)}, {{1, 7}},
     "PadLayer x0 [0 0 1 2] [1] <1 x 7>"},
    {QUIREN_DEPTH_TO_SPACE, {X({1, 2, 2, 4}), I(2)}, {{1, 4, 4, 1}},
     "DepthToSpaceLayer x0 blockSize:2 <1 x 4 x 4 x 1>"},
    {QUIREN_SPACE_TO_DEPTH, {X({1, 4, 4, 1}), I(2)}, {{1, 2, 2, 4}},
     "SpaceToDepthLayer x0 blockSize:2 <1 x 2 x 2 x 4>"},
    {QUIREN_SPACE_TO_BATCH_ND,
     {X({1, 4, 4, 1}), Ints({2, 2}), Ints({0, 0, 0, 0}, {2, 2})},
     {{4, 2, 2, 1}},
     "SpaceToBatchLayer x0 [2 2] [0 0 0 0] <4 x 2 x 2 x 1>"},
    {QUIREN_BATCH_TO_SPACE_ND, {X({4, 2, 2, 1}), Ints({2, 2})}, {{1, 4, 4, 1}},
     "BatchToSpaceLayer x0 [2 2] [0 0 0 0] <1 x 4 x 4 x 1>"},
    {QUIREN_RESIZE_BILINEAR, {X({1, 2, 2, 1}), I(4), I(6)}, {{1, 6, 4, 1}},
     "ResizeLayer x0 mode:BILINEAR alignCorners:false halfPixelCenters:false heightScaling:3 "
     "widthScaling:2 <1 x 6 x 4 x 1>"},
    {QUIREN_RESIZE_NEAREST_NEIGHBOR,
     {X({1, 2, 2, 1}), I(4), I(6), B(false), B(false), B(true)},
     {{1, 6, 4, 1}},
     "ResizeLayer x0 mode:NEAREST alignCorners:false halfPixelCenters:true heightScaling:3 "
     "widthScaling:2 <1 x 6 x 4 x 1>"},
    {QUIREN_GATHER, {kRow, I(-1), Ints({3})}, {{1, 1}},
     "GatherLayer x0 [3] axis:1 <1 x 1>"},
    {QUIREN_SELECT, {X({1, 4}, QUIREN_TENSOR_BOOL8), kRow, kRow}, {{1, 4}},
     "SelectLayer x1 x2 x0 <1 x 4>"},
    {QUIREN_FILL, {kIndexes, F(1)}, {{1, 4}},
     "FillLayer x0 [1] <1 x 4>"},
    {QUIREN_CHANNEL_SHUFFLE, {kRow, I(2), I(-1)}, {{1, 4}},
     "ChannelShuffleLayer x0 numGroups:2 axis:1 <1 x 4>"},

    {QUIREN_BOX_WITH_NMS_LIMIT,
     {X({5, 2}), X({5, 8}), X({5}), F(0.5f), I(3), I(2), F(0.25f), F(0.75f), F(0.125f)},
     {{0}, {0, 4}, {0}, {0}},
     "BoxNmsLimitLayer x0 x1 x2 scoreThreshold:0.5 maxNumBox:3 kernelKind:2 IoUThreshold:0.25 "
     "sigma:0.75 nmsScoreThreshold:0.125 <?> <? x 4> <?> <?>"},
    {QUIREN_HEATMAP_MAX_KEYPOINT, {X({1, 8, 8, 2}), X({1, 4}), B(false)}, {{1, 2}, {1, 2, 2}},
     "HeatmapMaxKeyLayer x0 x1 <1 x 2> <1 x 2 x 2>"},
    {QUIREN_ROI_ALIGN,
     {kImage, X({2, 4}), kIndexes, I(7), I(6), F(2), F(4), I(1), I(3), B(false)},
     {{2, 7, 6, 3}},
     "RoiAlignLayer x0 x1 x2 heightRatio:2 widthRatio:4 samplingHeight:1 samplingWidth:3 "
     "<2 x 7 x 6 x 3>"},
    {QUIREN_TOPK_V2, {kRow, I(2)}, {{1, 2}, {1, 2}},
     "TopKLayer x0 [2] <1 x 2> <1 x 2>"},
};
// clang-format on

// Operations without parameters, and the layers that they become.
const struct {
  int32_t operation;
  size_t inputs;  // how many it has
  const char* layer;
} kPlainCases[] = {
    {QUIREN_FLOOR, 1, "FloorLayer"},
    {QUIREN_LOGISTIC, 1, "SigmoidLayer"},
    {QUIREN_RELU, 1, "ReLULayer"},
    {QUIREN_RELU1, 1, "ReLU1Layer"},
    {QUIREN_RELU6, 1, "ReLU6Layer"},
    {QUIREN_TANH, 1, "TanhLayer"},
    {QUIREN_ABS, 1, "AbsLayer"},
    {QUIREN_CAST, 1, "CastLayer"},
    {QUIREN_EQUAL, 2, "EqualLayer"},
    {QUIREN_EXP, 1, "ExpLayer"},
    {QUIREN_GREATER, 2, "GreaterLayer"},
    {QUIREN_GREATER_EQUAL, 2, "GreaterEqualLayer"},
    {QUIREN_LESS, 2, "LessLayer"},
    {QUIREN_LESS_EQUAL, 2, "LessEqualLayer"},
    {QUIREN_LOGICAL_AND, 2, "LogicalAndLayer"},
    {QUIREN_LOGICAL_NOT, 1, "LogicalNotLayer"},
    {QUIREN_LOGICAL_OR, 2, "LogicalOrLayer"},
    {QUIREN_MINIMUM, 2, "ElementWiseMinLayer"},
    {QUIREN_NEG, 1, "NegLayer"},
    {QUIREN_NOT_EQUAL, 2, "NotEqualLayer"},
    {QUIREN_POW, 2, "PowLayer"},
    {QUIREN_RSQRT, 1, "RSqrtLayer"},
    {QUIREN_SQRT, 1, "SqrtLayer"},
    {QUIREN_TILE, 2, "TileLayer"},
    {QUIREN_AXIS_ALIGNED_BBOX_TRANSFORM, 4, "BboxTransformLayer"},
    {QUIREN_HARD_SWISH, 1, "HardSwishLayer"},
};

TEST(Operations, BecomeLayers) {
  for (const Case& c : kCases) {
    TestModel model(c.operation, c.inputs, c.outputs);
    EXPECT_EQ(model.Convert(), c.layers);
    EXPECT_TRUE(model.context.GetModule().GetMainGraph()->Verify()) << c.layers;
  }
}

// Each operation that the library can convert must have a name, and a case in one of the tables
// above.
TEST(Operations, HaveNamesAndCases) {
  // These operations have tests of their own.
  constexpr int32_t kOthers[] = {QUIREN_QUANTIZE, QUIREN_DEQUANTIZE, QUIREN_QUANTIZED_16BIT_LSTM,
                                 QUIREN_IF, QUIREN_WHILE};
  std::set<int32_t> tested(std::begin(kOthers), std::end(kOthers));
  for (const Case& c : kCases) tested.insert(c.operation);
  for (const auto& c : kPlainCases) tested.insert(c.operation);
  for (const auto family : GetMappingFamilies()) {
    for (const Mapping& mapping : family) {
      if (mapping.code == Mapping::kNoCode) continue;  // can only be added by its name
      EXPECT_LT(mapping.code, kNumOperations) << mapping.name;
      EXPECT_NE(GetOperationName(mapping.code), "") << mapping.name;
      EXPECT_TRUE(tested.contains(mapping.code))
          << GetOperationName(mapping.code) << " needs a case";
    }
  }
}

TEST(Operations, WithoutParametersBecomeTheLayerOfTheirName) {
  for (const auto& c : kPlainCases) {
    std::string expected = c.layer;
    for (size_t i = 0; i < c.inputs; ++i) expected += fmt::format(" x{}", i);
    const std::vector<TestOperand> inputs(c.inputs, kRow);
    EXPECT_EQ(TestModel(c.operation, inputs, {{1, 4}}).Convert(), expected + " <1 x 4>");
  }
}

// The model states another scale and zero point for the slice than for the tensor that it is cut
// from. Both layers, the slice and the one that drops a dimension, must have those of the slice.
TEST(Operations, SlicesHaveTheDeclaredScale) {
  const TestOperand tensor = {.type = QUIREN_TENSOR_QUANT8_ASYMM,
                              .dimensions = {2, 4},
                              .isInput = true,
                              .scale = 0.5f,
                              .zeroPoint = 3};
  const TestOperand slice = {
      .type = QUIREN_TENSOR_QUANT8_ASYMM, .dimensions = {2}, .scale = 0.25f, .zeroPoint = 7};
  TestModel model(QUIREN_STRIDED_SLICE,
                  {tensor, Ints({0, 1}), Ints({1, 3}), Ints({1, 1}), I(0), I(0), I(1)},
                  std::vector{slice});
  EXPECT_EQ(model.Convert(/*allowUnknown=*/false),
            "StridedSliceLayer x0 [0 1] [1 1] <1 x 2>\n"
            "ReshapeLayer StridedSliceLayer <2>");
  for (const qir::Layer& layer : *model.context.GetModule().GetMainGraph()) {
    if (layer.Is<qir::OutputLayer>()) continue;
    EXPECT_EQ(layer.GetOutput()->shape.quant, qir::QuantInfo(0.25f, 7)) << layer.GetKindName();
  }
}

// If the library doesn't support a form of an operation, an UnknownLayer takes its place. If the
// model is wrong, converting it fails. The log tells the reason in nearly all cases.
TEST(Operations, AreRefusedWithAReason) {
  const TestOperand subgraph = {QUIREN_SUBGRAPH, {}};
  const TestOperand volume = X({1, 2, 0, 4, 5});  // five dimensions, and the third is dynamic
  const std::vector<TestOperand> row = {{QUIREN_TENSOR_FLOAT32, {1, 4}}};
  const std::vector<TestOperand> image = {{QUIREN_TENSOR_FLOAT32, {1, 224, 224, 8}}};
  const struct {
    int32_t operation;
    std::vector<TestOperand> inputs;
    std::vector<TestOperand> outputs;
    bool fails;  // whether converting the model fails; if not, there is an UnknownLayer
    std::vector<std::string> log;
  } cases[] = {
      // Wrong models
      {QUIREN_ADD,
       {kRow, kRow},
       row,
       true,
       {"ERROR: ADD: Invalid number of in operands. Got 2 of 3"}},
      // A pool can't have 9 inputs. If several numbers are allowed, the log tells no reason.
      {QUIREN_AVERAGE_POOL_2D, std::vector<TestOperand>(9, kImage), image, true, {}},
      {QUIREN_SQUEEZE,
       {kRow},
       row,
       true,
       {"ERROR: Wrong input/output count or lifetime for SQUEEZE op."}},
      {QUIREN_SPLIT,
       {kRow, I(1), I(3)},
       {row[0], row[0]},
       true,
       {"ERROR: MapSplit: The parameter 'number of splits' 3 not equal to output count 2"}},
      {QUIREN_SLICE,
       {kRow, Ints({0, 4}), Ints({1, 1})},
       row,
       true,
       {"ERROR: MapSlice: The begin[1]: 4is invaild."}},
      {QUIREN_SLICE,
       {kRow, Ints({0, 1}), Ints({1, -1})},
       row,
       true,
       {"ERROR: MapSlice: The size is -1 but the output dim is wrong! input dim = 4 begin = 1 "
        "outdim: 4"}},
      {QUIREN_STRIDED_SLICE,
       {kRow, Ints({0, 1}), Ints({1, 4}), Ints({1, 1}), I(0), I(0), I(0)},
       row,
       true,
       {"ERROR: MapStridedSlice: The slice has the extents <1 x 3>, and not <1 x 4>"}},
      // This operation has 4 outputs, not 1. For it, the log tells no reason either.
      {QUIREN_BOX_WITH_NMS_LIMIT, std::vector<TestOperand>(9, kRow), row, true, {}},
      {QUIREN_CONV_2D,
       {kImage, kFilter, kBias, I(1), I(0), I(1), I(0)},
       image,
       true,
       {"ERROR: MapConv2D: input 4 is 0, expected 1 or more"}},
      {QUIREN_RELU,
       {{QUIREN_TENSOR_FLOAT32, {1, 4}}},
       row,
       true,
       {"ERROR: MapActivation: input 0 is no constant, no input of the model and no result of an "
        "earlier operation"}},
      {QUIREN_IF,
       {X({1}, QUIREN_TENSOR_BOOL8), subgraph, subgraph},
       row,
       true,
       {"ERROR: input 1 of an operation that runs models refers to none"}},

      // Operations, or forms of them, that the library doesn't support
      {QUIREN_ADD,
       {kRow, kRow, {QUIREN_INT32, {}}},
       row,
       false,
       {"INFO: MapElementWiseOp: Not supported weight as input for fusion code"}},
      {QUIREN_ELU,
       {kRow, {QUIREN_FLOAT32, {}}},
       row,
       false,
       {"INFO: MapElu: input 1 is no constant of 4 bytes"}},
      {QUIREN_ABS, {volume}, row, false, {"INFO: MapAbs not support [5D + dynamic shape] case"}},
      {QUIREN_PAD_V2,
       {X({4}, QUIREN_TENSOR_FLOAT16), Ints({1, 1}, {1, 2}), F(1)},
       {{QUIREN_TENSOR_FLOAT16, {6}}},
       false,
       {"INFO: MapPadV2: the pad value should be of the input's type"}},
      {QUIREN_CONV_2D,
       {kImage, kFilter, kBias, I(1), I(1), I(1), I(0), B(true)},
       image,
       false,
       {"INFO: MapConv2D: NCHW format not supported"}},
      {QUIREN_DEPTHWISE_CONV_2D,
       {kImage, C({2, 3, 3, 8}), kBias, I(1), I(1), I(1), I(1), I(0)},
       image,
       false,
       {"ERROR: MapDepthwiseConv2D: batches of filter should be 1"}},
      {QUIREN_TRANSPOSE_CONV_2D,
       {kImage, C({8, 2, 2, 3}), kBias, Ints({0}), I(1), I(3), I(3), I(0), B(false)},
       image,
       false,
       {"ERROR: Kernel dimension smaller than stride"}},
      {QUIREN_TRANSPOSE_CONV_2D,
       {kImage, kFilter, kBias, Ints({0}), I(1), I(1), I(1), I(0), B(true)},
       {{QUIREN_TENSOR_FLOAT32, {1, 8, 224, 224}}},
       false,
       {"INFO: MapTransposeConv2D: NCHW format not supported"}},
      {QUIREN_TRANSPOSE_CONV_2D,
       {kImage, kFilter, kBias, Ints({0}), I(1), I(1), I(1), I(0), B(false)},
       {{QUIREN_TENSOR_FLOAT32, {0, 0, 0, 0}}},
       false,
       {"INFO: MapTransposeConv2D: Not support dynamic output shape"}},
      {QUIREN_RANK, {kRow}, row, false, {"ERROR: MapUnknon: RANK"}},
  };
  for (const auto& c : cases) {
    TestModel model(c.operation, c.inputs, c.outputs);
    model.Finish();
    host::TakeLogTexts();
    const std::string layers = model.Convert();
    std::vector<std::string> log = host::TakeLogTexts();
    if (c.fails) {
      // After the reason, two more lines are logged. Check and remove them.
      EXPECT_EQ(layers, "failed");
      ASSERT_FALSE(log.empty());
      EXPECT_EQ(log.back(), "ERROR: Fail to convert model");
      log.pop_back();
      ASSERT_FALSE(log.empty());
      EXPECT_THAT(log.back(), testing::StartsWith("ERROR: operation 0 is refused: "));
      log.pop_back();
    } else {
      EXPECT_TRUE(layers.starts_with("UnknownLayer x0")) << layers;
    }
    EXPECT_EQ(log, c.log);
  }
}

// Converting a model that is nearly right may succeed or fail, but must not crash. Nor may checking
// and printing the graph. The models are those of kCases, with up to two random faults in their
// operands, and sometimes without one of the inputs.
TEST(Operations, SurviveWrongOperands) {
  std::mt19937 random(/*seed=*/1);  // the same models in each run
  const auto pick = [&random](const auto& choices) {
    return choices[random() % std::size(choices)];
  };
  const uint32_t extents[] = {0, 1, 2, 3, 5, 1u << 16, 1u << 31, UINT32_MAX};
  const int32_t numbers[] = {0, 1, 2, 3, -1, -5, 100, INT32_MAX, INT32_MIN};

  // Changes the type, the value or the dimensions of an operand.
  const auto damage = [&](TestOperand& operand) {
    Dimensions& dimensions = operand.dimensions;
    switch (random() % 6) {
      case 0:
        operand.type = static_cast<int32_t>(random() % 16);
        break;
      case 1:
        operand.value.clear();
        break;
      case 2:
        dimensions.push_back(pick(extents));
        break;
      case 3:
        if (!dimensions.empty()) dimensions.pop_back();
        break;
      case 4:
        if (!dimensions.empty()) dimensions[random() % dimensions.size()] = pick(extents);
        break;
      case 5:
        // Replace one of the value's 32-bit numbers.
        if (operand.value.size() >= 4) {
          const std::vector<uint8_t> number = ToValue<int32_t>({pick(numbers)});
          std::ranges::copy(number,
                            operand.value.begin() + random() % (operand.value.size() / 4) * 4);
        }
    }
  };

  int converted = 0;  // how many models could be converted
  for (int i = 0; i < 5000; ++i) {
    // Choose a case and damage it.
    Case c = pick(kCases);
    std::vector<TestOperand> outputs;
    for (const Dimensions& dimensions : c.outputs) {
      outputs.push_back({QUIREN_TENSOR_FLOAT32, dimensions});
    }
    for (uint32_t faults = random() % 3; faults > 0; --faults) {
      const uint32_t position = random() % (c.inputs.size() + outputs.size());
      damage(position < c.inputs.size() ? c.inputs[position] : outputs[position - c.inputs.size()]);
    }
    if (random() % 8 == 0) c.inputs.erase(c.inputs.begin() + random() % c.inputs.size());

    // Convert it. If that succeeds, check and print the graph.
    TestModel model(c.operation, c.inputs, outputs);
    if (model.Convert(/*allowUnknown=*/random() % 2) == "failed") continue;
    ++converted;
    std::ostringstream text;
    const qir::Graph& graph = *model.context.GetModule().GetMainGraph();
    graph.Verify();
    qir::PrintGraphLayers(graph, text);
  }
  EXPECT_GT(converted, 2000);  // so that many graphs have been checked
}

}  // namespace
}  // namespace quiren
