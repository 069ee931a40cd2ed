// Runs the operations of the simulated operation libraries of the KIPU, the chip's vector
// processor, and compares their results with those of the plain kernels.

#include <gmock/gmock.h>

#include <cstring>
#include <numeric>

#include "tests/host/kipu/Descriptions.h"

namespace quiren::host::kipu {
namespace {

using namespace quiren::kipu;
using kernels::Attributes;
using kernels::Op;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr DataType kUInt8 = DataType::kUInt8, kInt8 = DataType::kInt8, kInt32 = DataType::kInt32,
                   kFloat32 = DataType::kFloat32, kFloat16 = DataType::kFloat16,
                   kBoolean = DataType::kBoolean;

// An operation, as the libraries and as the plain kernels know it. Both have the same attributes,
// but in different forms.
struct Case {
  KipuOpDesc description;
  kernels::Operation operation;
  // The indices of the inputs that the plain kernel reads, in its order. All others only hold
  // parameters.
  std::vector<size_t> operands = {0};
};

// Runs the operation of the libraries with random inputs, and compares its results with those of
// the plain kernel.
void ExpectPlainResults(const Case& example) {
  const KipuOpDesc& description = example.description;
  ASSERT_EQ(GetReason(description), "");
  const std::vector<Bytes> inputs = MakeInputs(description);
  const std::vector<Bytes> outputs = RunOperation(description, inputs);
  const std::vector<Bytes> expected =
      Compute(description, example.operation, example.operands, inputs);
  for (size_t i = 0; i < outputs.size(); ++i) {
    ExpectNear(description.outputs[i], outputs[i], expected[i]);
  }
}

// None of these operations can be cut into tiles.
TEST(KipuOperations, AgreeWithThePlainKernels) {
  const KipuTensorDesc x = Tensor(kFloat32, {1, 4, 6, 8}), row = Tensor(kFloat32, {3, 5});
  const KipuTensorDesc filter = Constant(Tensor(kFloat32, {7, 5})),
                       bias = Constant(Tensor(kFloat32, {7}));
  const auto pixels = [](int32_t n, int32_t h, int32_t w, int32_t c) {
    return Tensor(kFloat32, {n, h, w, c});
  };
  const Case cases[] = {
      {Describe(op::kConcat, {x, pixels(1, 4, 6, 3)}, {pixels(1, 4, 6, 11)},
                Make<ConcatParams>(params::kConcat, [](ConcatParams& p) { p.axis = 3; })),
       {Op::kConcat, {.axis = 3}},
       {0, 1}},
      {Describe(op::kDepthToSpace, {x}, {pixels(1, 8, 12, 2)},
                Make<BlockParams>(params::kDepthToSpace, [](BlockParams& p) { p.blockSize = 2; })),
       {Op::kDepthToSpace, {.block = {2, 2}}}},
      {Describe(op::kSpaceToDepth, {x}, {pixels(1, 2, 3, 32)},
                Make<BlockParams>(params::kSpaceToDepth, [](BlockParams& p) { p.blockSize = 2; })),
       {Op::kSpaceToDepth, {.block = {2, 2}}}},
      {Describe(op::kFullyConnected, {row, filter, bias}, {Tensor(kFloat32, {3, 7})},
                Make<ActivationParams>(
                    params::kFullyConnected,
                    [](ActivationParams& p) { p.activation = FusedActivation::kReLU1; })),
       {Op::kFullyConnected, {.low = -1, .high = 1}},
       {0, 1, 2}},
      // Input 1 is the axis.
      {Describe(op::kL2Norm, {x, Integers({3})}, {x}), {Op::kL2Norm, {.axis = 3}}},
      {Describe(op::kReshape, {x}, {Tensor(kFloat32, {8, 24})},
                Make<ReshapeParams>(params::kReshape)),
       {Op::kReshape}},
      {Describe(
           op::kResize, {x}, {pixels(1, 7, 9, 8)},
           Make<ResizeParams>(params::kResize, [](ResizeParams& p) { p.alignCorners = true; })),
       {Op::kResizeBilinear, {.sampling = {.alignCorners = true}}}},
      {Describe(op::kSoftMax, {x}, {x},
                Make<SoftMaxParams>(params::kSoftMax,
                                    [](SoftMaxParams& p) {
                                      p.beta = 2;
                                      p.axis = 1;
                                    })),
       {Op::kSoftmax, {.axis = 1, .beta = 2}}},
      {Describe(op::kLogSoftMax, {x}, {x},
                Make<SoftMaxParams>(params::kLogSoftMax,
                                    [](SoftMaxParams& p) {
                                      p.beta = 0.5;
                                      p.axis = 2;
                                    })),
       {Op::kLogSoftmax, {.axis = 2, .beta = 0.5}}},
      // Input 1 has the padding before and after each dimension. The plain kernel only needs the
      // padding before it. Input 2 is the value of the padding.
      {Describe(op::kPad, {x, Integers({0, 0, 1, 2, 3, 0, 0, 1}), Constant(Tensor(kFloat32, {1}))},
                {pixels(1, 7, 9, 9)}, Make<KipuOpParams>(params::kPad)),
       {Op::kPad, {.dimensions = {0, 1, 3, 0}}}},
      {Describe(op::kGather, {x, Integers({2, 0})}, {pixels(1, 4, 2, 8)},
                Make<GatherParams>(params::kGather, [](GatherParams& p) { p.axis = 2; })),
       {Op::kGather, {.axis = 2}},
       {0, 1}},
      // Input 1 has the height and the width of a block, which the plain kernel takes in the
      // opposite order. Input 2 has the top, bottom, left and right borders.
      {Describe(op::kBatchToSpace, {pixels(6, 4, 5, 2), Integers({2, 3}), Integers({1, 0, 0, 2})},
                {pixels(1, 7, 13, 2)}, Make<KipuOpParams>(params::kBatchToSpace)),
       {Op::kBatchToSpace, {.padding = {1, 0, 0, 2}, .block = {3, 2}}}},
      {Describe(op::kSpaceToBatch, {pixels(1, 7, 13, 2), Integers({2, 3}), Integers({1, 0, 0, 2})},
                {pixels(6, 4, 5, 2)}, Make<KipuOpParams>(params::kSpaceToBatch)),
       {Op::kSpaceToBatch, {.padding = {1, 0, 0, 2}, .block = {3, 2}}}},
      // Input 1 tells from which dimension of x each dimension of the result comes.
      {Describe(op::kTranspose, {x, Integers({0, 3, 1, 2})}, {pixels(1, 8, 4, 6)},
                Make<KipuOpParams>(params::kTranspose)),
       {Op::kTranspose, {.dimensions = {0, 3, 1, 2}}}},
      // Input 1 has the dimensions to reduce.
      {Describe(op::kMean, {x, Integers({1, 2})}, {Tensor(kFloat32, {1, 8})},
                Make<ReduceParams>(params::kReduce)),
       {Op::kMean, {.dimensions = {1, 2}}}},
      {Describe(op::kSum, {x, Integers({1})}, {pixels(1, 1, 6, 8)},
                Make<ReduceParams>(params::kReduce)),
       {Op::kReduceSum, {.dimensions = {1}}}},
      {Describe(op::kReduceMax, {x, Integers({3})}, {pixels(1, 4, 6, 1)},
                Make<ReduceParams>(params::kReduce)),
       {Op::kReduceMax, {.dimensions = {3}}}},
      {Describe(op::kReduceMin, {x, Integers({3})}, {pixels(1, 4, 6, 1)},
                Make<ReduceParams>(params::kReduce)),
       {Op::kReduceMin, {.dimensions = {3}}}},
      // At least one element is true if the greatest one is.
      {Describe(op::kReduceAny, {Tensor(kBoolean, {3, 5}), Integers({0})}, {Tensor(kBoolean, {5})},
                Make<ReduceParams>(params::kReduce)),
       {Op::kReduceMax, {.dimensions = {0}}}},
      // The inputs 1 to 3 are begin, end and stride. This takes rows 1 and 3, and columns 5, 3
      // and 1.
      {Describe(op::kStridedSlice,
                {x, Integers({0, 1, 5, 0}), Integers({1, 5, -1, 8}), Integers({1, 2, -2, 1})},
                {pixels(1, 2, 3, 8)}, Make<StridedSliceParams>(params::kStridedSlice)),
       {Op::kStridedSlice, {.dimensions = {0, 1, 5, 0}, .steps = {1, 2, -2, 1}}}},
      // Input 1 is the begin, and input 2 the size.
      {Describe(op::kSlice, {x, Integers({0, 1, 2, 3}), Integers({1, 2, 3, 4})},
                {pixels(1, 2, 3, 4)}, Make<KipuOpParams>(params::kSlice)),
       {Op::kStridedSlice, {.dimensions = {0, 1, 2, 3}, .steps = {1, 1, 1, 1}}}},
      {Describe(op::kTopK, {row, Integers({2})}, {Tensor(kFloat32, {3, 2}), Tensor(kInt32, {3, 2})},
                Make<KipuOpParams>(params::kTopK)),
       {Op::kTopK}},
      // For the next three, input 1 is the axis, as the four bytes of a UInt32.
      {Describe(op::kSplit, {x, Constant(Tensor(DataType::kUInt32, {1}), {2, 0, 0, 0})},
                {pixels(1, 4, 4, 8), pixels(1, 4, 2, 8)}, Make<SplitParams>(params::kSplit)),
       {Op::kSplit, {.axis = 2}}},
      {Describe(op::kArgMax, {x, Constant(Tensor(DataType::kUInt32, {1}), {3, 0, 0, 0})},
                {Tensor(kInt32, {1, 4, 6})}),
       {Op::kArgMax, {.axis = 3}}},
      {Describe(op::kArgMin, {x, Constant(Tensor(DataType::kUInt32, {1}), {1, 0, 0, 0})},
                {Tensor(kInt32, {1, 6, 8})}),
       {Op::kArgMin, {.axis = 1}}},
      // The condition is the last input of the library, but the first one of the plain kernel.
      {Describe(op::kSelect, {row, row, Tensor(kBoolean, {3, 5})}, {row}),
       {Op::kSelect},
       {2, 0, 1}},
      {Describe(op::kTransposeConv2D,
                {pixels(1, 4, 5, 3), Constant(pixels(2, 3, 3, 3)), Constant(Tensor(kFloat32, {2}))},
                {pixels(1, 8, 15, 2)},
                Make<ConvolutionParams>(params::kTransposeConv2D,
                                        [](ConvolutionParams& p) {
                                          p.stride = {3, 2};
                                          p.padding = {{0, 0}, {1, 0}, {0, 0}, {0, 0}};
                                        })),
       {Op::kTransposeConv2D, {.padding = {1, 0, 0, 0}, .stride = {3, 2}}},
       {0, 1, 2}},
      {Describe(op::kTile, {row, Integers({2, 3})}, {Tensor(kFloat32, {6, 15})}), {Op::kTile}},
      // Input 0 has the extents of the result, and input 1 the value.
      {Describe(op::kFill, {Integers({3, 5}), Constant(Tensor(kFloat32, {1}))}, {row},
                Make<KipuOpParams>(params::kFill)),
       {Op::kFill},
       {1}},
      {Describe(op::kChannelShuffle, {x}, {x},
                Make<ChannelShuffleParams>(params::kChannelShuffle,
                                           [](ChannelShuffleParams& p) {
                                             p.numGroups = 4;
                                             p.axis = 3;
                                           })),
       {Op::kChannelShuffle, {.groups = 4, .axis = 3}}},
      {Describe(op::kRoiAlign, {x, Constant(Tensor(kFloat32, {2, 4})), Integers({0, 0})},
                {pixels(2, 2, 3, 8)},
                Make<RoiAlignParams>(params::kRoiAlign,
                                     [](RoiAlignParams& p) {
                                       p.widthRatio = 0.5;
                                       p.samplingHeight = 2;
                                       p.samplingWidth = 3;
                                     })),
       {Op::kRoiAlign, {.window = {3, 2}, .sampling = {.widthRatio = 0.5, .heightRatio = 1}}},
       {0, 1, 2}},
      {Describe(op::kHeatmapMaxKey, {pixels(2, 6, 6, 3), Tensor(kFloat32, {2, 4})},
                {Tensor(kFloat32, {2, 3}), Tensor(kFloat32, {2, 3, 2})}),
       {Op::kHeatmapMax, {.epsilon = 1e-5f}},
       {0, 1}},
  };
  for (const Case& example : cases) {
    SCOPED_TRACE(example.description.type);
    Case complete = example;
    // The plain kernel has the value of the padding, which is random, as an attribute.
    if (example.description.type == op::kPad) {
      std::memcpy(&complete.operation.attributes.padValue, example.description.inputs[2].data, 4);
    }
    ExpectPlainResults(complete);
  }
}

// The inputs are in order: the input, four weights for it, four weights for the previous output,
// four biases, the cell state and the previous output.
TEST(KipuOperations, AQuantisedLstmAgreesWithThePlainKernel) {
  const auto bytes = [](const Shape& extents) { return Tensor(kUInt8, extents, 1 / 128.f, 128); };
  const KipuTensorDesc state = Tensor(DataType::kInt16, {2, 3}, 1 / 2048.f);
  std::vector<KipuTensorDesc> inputs = {bytes({2, 4})};
  for (const Shape& extents : {Shape{3, 4}, Shape{3, 3}}) {
    for (int gate = 0; gate < 4; ++gate) inputs.push_back(Constant(bytes(extents)));
  }
  for (int gate = 0; gate < 4; ++gate) inputs.push_back(Integers({gate, 100 * gate, -1000}));
  inputs.push_back(state);
  inputs.push_back(bytes({2, 3}));
  std::vector<size_t> all(inputs.size());
  std::iota(all.begin(), all.end(), 0);
  ExpectPlainResults(
      {Describe(op::kQLSTM, inputs, {state, bytes({2, 3})}), {Op::kQuantizedLstm}, all});
}

// Indices of two of the cases that MakeWindows returns.
constexpr size_t kConvolution = 0, kAveragePool = 2;

// Returns a convolution, a depthwise convolution, and an average, an L2 and a max pool. Their
// results depend on windows of the input, so tiles that are cut from them overlap.
std::vector<Case> MakeWindows(DataType type) {
  const bool is8Bit = type == kUInt8 || type == kInt8;
  const KipuTensorDesc x = Tensor(type, {1, 11, 9, 6}, 0.05, is8Bit ? 7 : 0);
  const auto result = [&](int32_t height, int32_t width) {
    return Tensor(type, {1, height, width, 6}, 0.1, is8Bit ? 5 : 0);
  };
  const auto constant = [&](const Shape& extents, bool isBias) {
    return Constant(isBias && is8Bit ? Tensor(kInt32, extents) : Tensor(type, extents, 0.02));
  };
  std::vector<Case> cases = {
      // The filter has 3 x 2 weights. With a dilation of 2, a window covers 5 x 3 pixels.
      {Describe(op::kConv2D, {x, constant({6, 3, 2, 6}, false), constant({6}, true)},
                {result(5, 8)},
                Make<ConvolutionParams>(params::kConv2D,
                                        [](ConvolutionParams& p) {
                                          p.padding = {{0, 0}, {1, 1}, {1, 0}, {0, 0}};
                                          p.stride = {1, 2};
                                          p.dilation = {2, 2};
                                          p.activation = FusedActivation::kReLU;
                                        })),
       {Op::kConv2D, {.padding = {1, 1, 1, 0}, .stride = {1, 2}, .dilation = {2, 2}, .low = 0}},
       {0, 1, 2}},
      {Describe(op::kDepthwiseConv2D, {x, constant({1, 3, 3, 6}, false), constant({6}, true)},
                {result(4, 4)},
                Make<ConvolutionParams>(params::kDepthwiseConv2D,
                                        [](ConvolutionParams& p) {
                                          p.padding = {{0, 0}, {1, 1}, {0, 0}, {0, 0}};
                                          p.stride = {2, 3};
                                        })),
       {Op::kDepthwiseConv2D, {.padding = {1, 1, 0, 0}, .stride = {2, 3}}},
       {0, 1, 2}}};
  for (const auto& [kind, kernel] :
       {std::pair(op::kAvgPool2D, Op::kAveragePool), std::pair(op::kL2Pool2D, Op::kL2Pool),
        std::pair(op::kMaxPool2D, Op::kMaxPool)}) {
    const KipuTensorDesc y =
        kind == op::kMaxPool2D ? Tensor(type, {1, 6, 3, 6}, 0.05, is8Bit ? 7 : 0) : result(6, 3);
    cases.push_back({Describe(kind, {x}, {y},
                              Make<PoolParams>(params::kPool2D,
                                               [](PoolParams& p) {
                                                 p.padding = {{0, 0}, {1, 1}, {0, 1}, {0, 0}};
                                                 p.stride = {3, 2};
                                                 p.window = {3, 3};
                                               })),
                     {kernel, {.padding = {1, 1, 0, 1}, .stride = {3, 2}, .window = {3, 3}}}});
  }
  return cases;
}

TEST(KipuOperations, ConvolutionsAndPoolsGiveTheSameResultsInTiles) {
  for (const DataType type : {kUInt8, kInt8, kFloat16, kFloat32}) {
    for (const Case& example : MakeWindows(type)) {
      SCOPED_TRACE(std::to_string(static_cast<int>(type)) + " of type " +
                   std::to_string(example.description.type));
      ExpectPlainResults(example);
      const std::vector<Bytes> inputs = MakeInputs(example.description);
      const std::vector<Bytes> whole = RunOperation(example.description, inputs);
      // Each list has the rows of the input before which tiles end. In the second list, the second
      // tile only adds row 4. If the windows move down by 2 rows, none of them ends there, so this
      // tile has no results.
      for (const std::vector<int32_t>& cuts :
           std::vector<std::vector<int32_t>>{{5}, {4, 5, 9}, {3, 10}}) {
        const std::vector<Bytes> tiles = RunOperation(example.description, inputs, cuts);
        // Only floating-point results may differ, by a rounding error.
        if (type == kFloat32 || type == kFloat16) {
          ExpectNear(example.description.outputs[0], tiles[0], whole[0]);
        } else {
          EXPECT_EQ(tiles, whole);
        }
      }
    }
  }
}

// In the buffers of tiles, 8-bit pixels with three channels get a fourth byte, which a convolution
// must ignore.
TEST(KipuOperations, ImagesOfThreeChannelsGiveTheSameResultsInTiles) {
  const KipuTensorDesc x = Tensor(kUInt8, {1, 12, 12, 3}, 0.05, 100);
  const KipuOpDesc description = Describe(
      op::kConv2D,
      {x, Constant(Tensor(kUInt8, {8, 3, 3, 3}, 0.02, 120)), Constant(Tensor(kInt32, {8}))},
      {Tensor(kUInt8, {1, 6, 6, 8}, 0.1, 128)},
      Make<ConvolutionParams>(params::kConv2D, [](ConvolutionParams& p) {
        p.padding = {{0, 0}, {1, 0}, {1, 0}, {0, 0}};
        p.stride = {2, 2};
      }));

  // The operation asks for buffers with four channels. The image has 12 x 12 pixels, and 13 x 13
  // with its border.
  Recording recording;
  RecordedOperation operation(description, recording);
  EXPECT_THAT(operation.Get().GetInputPitches({{1, 13, 13, 3}}), ElementsAre(Shape{1, 13, 13, 4}));

  // The whole image gives the results of the plain kernel.
  const std::vector<Bytes> inputs = MakeInputs(description);
  const std::vector<Bytes> expected = Compute(
      description, {Op::kConv2D, {.padding = {1, 0, 1, 0}, .stride = {2, 2}}}, {0, 1, 2}, inputs);
  const std::vector<Bytes> result = RunOperation(description, inputs);
  ExpectNear(description.outputs[0], result[0], expected[0]);

  // Three tiles, which end before rows 5, 10 and 12, give the same. Each has a kernel of its own.
  std::string kernels;
  EXPECT_EQ(RunOperation(description, inputs, {5, 10}, &kernels), result);
  EXPECT_EQ(kernels, "0:Conv2D_L7_T0:0:1;0:Conv2D_L7_T1:0:2;0:Conv2D_L7_T2:0:3");
}

// Runs each operation with one or more types of elements. The results must be those of the plain
// kernel, and stay the same if the operation is cut into three tiles.
TEST(KipuOperations, ElementWiseOperationsGiveTheSameResultsInTiles) {
  constexpr DataType kRealTypes[] = {kUInt8, kInt8, kFloat16, kFloat32};
  struct Row {
    int32_t type;
    Op op;
    uint32_t paramsKind = 0;  // a params::Kind, or 0 if the operation needs no parameters
  };
  const auto expect = [](const Case& example) {
    SCOPED_TRACE(std::to_string(example.description.type) + " of type " +
                 std::to_string(static_cast<int>(example.description.inputs[0].type)));
    ExpectPlainResults(example);
    const std::vector<Bytes> inputs = MakeInputs(example.description);
    // The tiles end before rows 1, 3 and 5.
    EXPECT_EQ(RunOperation(example.description, inputs, {1, 3}),
              RunOperation(example.description, inputs));
  };
  // Returns a tensor with five rows. Only 8-bit types are quantised.
  const auto make = [](DataType type) {
    return type == kUInt8  ? Tensor(type, {1, 5, 3, 4}, 0.02, 128)
           : type == kInt8 ? Tensor(type, {1, 5, 3, 4}, 0.02, -3)
                           : Tensor(type, {1, 5, 3, 4});
  };

  // Operations on two tensors, or on a tensor and a constant that is repeated for each pixel.
  const Row binary[] = {{op::kAdd, Op::kAdd, params::kAdd},
                        {op::kMul, Op::kMul, params::kMul},
                        {op::kSub, Op::kSub, params::kSub},
                        {op::kDiv, Op::kDiv, params::kDiv},
                        {op::kMax, Op::kMaximum, params::kMaxMin},
                        {op::kMin, Op::kMinimum, params::kMaxMin},
                        {op::kPReLU, Op::kPRelu}};
  for (const auto& [type, kernel, paramsKind] : binary) {
    for (const DataType element : kRealTypes) {
      const KipuTensorDesc x = make(element);
      KipuTensorDesc row = x;
      row.dimensions = {4};
      const auto parameters = Make<ActivationParams>(paramsKind);
      expect({Describe(type, {x, x}, {x}, parameters), {kernel}, {0, 1}});
      expect({Describe(type, {x, Constant(row)}, {x}, parameters), {kernel}, {0, 1}});
    }
  }

  // Comparisons of integers, and logical operations on Booleans.
  const Row comparisons[] = {{op::kLess, Op::kLess, params::kLess},
                             {op::kLessEqual, Op::kLessEqual, params::kLessEqual},
                             {op::kGreater, Op::kGreater, params::kGreater},
                             {op::kGreaterEqual, Op::kGreaterEqual, params::kGreaterEqual},
                             {op::kEqual, Op::kEqual, params::kEqual},
                             {op::kNotEqual, Op::kNotEqual, params::kNotEqual},
                             {op::kLogicalAnd, Op::kLogicalAnd, params::kLogicalAnd},
                             {op::kLogicalOr, Op::kLogicalOr, params::kLogicalOr}};
  for (const auto& [type, kernel, paramsKind] : comparisons) {
    // In Op, kLogicalAnd and kLogicalOr come after the comparisons.
    const KipuTensorDesc x = make(kernel < Op::kLogicalAnd ? kInt32 : kBoolean);
    expect({Describe(type, {x, x}, {make(kBoolean)}, Make<KipuOpParams>(paramsKind)),
            {kernel},
            {0, 1}});
  }

  // Operations on one tensor, which need no parameters.
  const Row unary[] = {
      {op::kFloor, Op::kFloor}, {op::kSigmoid, Op::kSigmoid}, {op::kReLU, Op::kRelu},
      {op::kReLU1, Op::kRelu1}, {op::kReLU6, Op::kRelu6},     {op::kTanh, Op::kTanh},
      {op::kExp, Op::kExp},     {op::kNeg, Op::kNeg},         {op::kAbs, Op::kAbs}};
  for (const auto& [type, kernel, paramsKind] : unary) {
    for (const DataType element : kRealTypes) {
      expect({Describe(type, {make(element)}, {make(element)}), {kernel}});
    }
  }

  // Square roots need numbers that aren't negative: with the zero point 0, there are no others.
  KipuTensorDesc positive = make(kUInt8);
  positive.quantisation.zeroPoints = {0};
  expect({Describe(op::kSqrt, {positive}, {make(kUInt8)}), {Op::kSqrt}});
  expect({Describe(op::kRSqrt, {positive}, {make(kUInt8)}), {Op::kRsqrt}});

  // A negation, and conversions between types.
  expect({Describe(op::kLogicalNot, {make(kBoolean)}, {make(kBoolean)}), {Op::kLogicalNot}});
  expect({Describe(op::kQuantize, {make(kFloat32)}, {make(kInt8)}), {Op::kConvert}});
  expect({Describe(op::kDequantize, {make(kUInt8)}, {make(kFloat16)}), {Op::kConvert}});
  expect({Describe(op::kCast, {make(kInt32)}, {make(kFloat32)}), {Op::kCast}});
  KipuOpDesc requantise = Describe(op::kNamed, {make(kUInt8)}, {make(kInt8)});
  requantise.name = "VYK_REQUANTIZE";
  expect({requantise, {Op::kConvert}});
}

TEST(KipuOperations, TellHowTheyCanBeCutIntoTiles) {
  // Returns the tile type, the fusion class, and the smallest tile of each input. Type and class
  // are 1 for element-wise operations, 2 for those with windows, and 0 for those that can't be cut.
  const auto describe = [](const KipuOpDesc& description) {
    Recording recording;
    RecordedOperation run(description, recording);
    const OpTilingInfo& tiling = *run.Get().GetTileInfo();
    return std::tuple(tiling.tileType, run.Get().GetOpInfo()->fusionClass, tiling.basicTileShapes);
  };
  using Shapes = std::vector<Shape>;
  const KipuTensorDesc x = Tensor(kFloat32, {2, 5, 6, 4});
  const auto add = [&](const KipuTensorDesc& other) {
    return Describe(op::kAdd, {x, other}, {x}, Make<ActivationParams>(params::kAdd));
  };

  // The last two dimensions are never cut, and constants not at all.
  EXPECT_EQ(describe(add(x)), std::tuple(1u, 1u, Shapes{{1, 1, 6, 4}, {1, 1, 6, 4}}));
  EXPECT_EQ(describe(add(Constant(Tensor(kFloat32, {6, 1})))),
            std::tuple(1u, 1u, Shapes{{1, 1, 6, 4}, {6, 1}}));
  // This constant has another value for each row of x. A tile would only need a part of it, so the
  // addition can't be cut.
  EXPECT_EQ(describe(add(Constant(Tensor(kFloat32, {5, 1, 1})))), std::tuple(0u, 0u, Shapes()));
  // This can't be cut either: inputs that aren't constant must have the shape of the result.
  EXPECT_EQ(describe(add(Tensor(kFloat32, {4}))), std::tuple(0u, 0u, Shapes()));
  // The smallest tile of this convolution's image is a window of 5 x 3 pixels. Filter and bias stay
  // whole.
  EXPECT_EQ(describe(MakeWindows(kFloat32)[kConvolution].description),
            std::tuple(2u, 2u, Shapes{{1, 5, 3, 6}, {6, 3, 2, 6}, {6}}));
}

// The compiler must add the border around the image of a convolution, and fill it with the zero
// point, which stands for 0. The kernel of a pool does without the border.
TEST(KipuOperations, OnlyConvolutionsNeedABorderFilledWithTheZeroPoint) {
  for (const auto& [type, value] : {std::pair(kUInt8, 7), {kInt8, 7}, {kFloat32, 0}}) {
    const std::vector<Case> windows = MakeWindows(type);
    Recording recording;
    RecordedOperation convolution(windows[kConvolution].description, recording),
        pool(windows[kAveragePool].description, recording);
    const OpTilingInfo& tiling = *convolution.Get().GetTileInfo();
    EXPECT_TRUE(tiling.padEnable);
    EXPECT_EQ(tiling.padValue, value);
    EXPECT_EQ(tiling.pads, (Borders{{0, 0}, {1, 1}, {1, 0}, {0, 0}}));
    EXPECT_FALSE(pool.Get().GetTileInfo()->padEnable);
  }
}

TEST(KipuOperations, TellWhatTheyDontSupport) {
  // Each case has an operation that must be refused, and a part of the reason.
  const KipuTensorDesc x = Tensor(kFloat32, {1, 4, 6, 8});
  KipuTensorDesc unknown = x;
  unknown.dimensions[1] = -1;  // a dynamic extent
  const std::pair<KipuOpDesc, const char*> cases[] = {
      {Describe(op::kLRN, {x}, {x}), "not offered"},
      {Describe(op::kReLU, {unknown}, {unknown}), "an empty dimension"},
      {Describe(op::kReLU, {Tensor(DataType::kUInt16, {1})}, {Tensor(DataType::kUInt16, {1})}),
       "no kernels for the type"},
      {Describe(op::kReLU, {Tensor(kFloat32, {1, 1, 1, 1, 1})},
                {Tensor(kFloat32, {1, 1, 1, 1, 1})}),
       "more than four dimensions"},
      {Describe(op::kReLU, {x}, {Tensor(kFloat32, {1, 4, 6, 7})}), "shapes that don't go together"},
      {Describe(op::kTranspose, {x, Tensor(kInt32, {4})}, {x}), "isn't constant"},
      {Describe(op::kAdd, {x, x}, {x}), "parameters are missing"},
      {Describe(
           op::kAdd, {x, x}, {x},
           Make<ActivationParams>(
               params::kAdd, [](ActivationParams& p) { p.activation = FusedActivation::kTanh; })),
       "can't be fused"},
      {Describe(op::kMaxPool2D, {x}, {x},
                Make<PoolParams>(params::kPool2D, [](PoolParams& p) { p.window = {~0u, 1}; })),
       "window is too large"},
      // The padding has the value 2^24 + 1, the least positive integer that a float can't hold.
      {Describe(op::kPad, {Tensor(kInt32, {1}), Integers({0, 1}), Integers({(1 << 24) + 1})},
                {Tensor(kInt32, {2})}, Make<KipuOpParams>(params::kPad)),
       "no float holds its value"},
      {Describe(op::kReLU, {}, {x}), "no inputs"},
      {Describe(op::kReLU, {x}, {}), "no results"},
  };
  for (const auto& [description, reason] : cases) {
    EXPECT_THAT(GetReason(description), HasSubstr(reason)) << description.type;
  }

  // An addition can be fused with a ReLU6, but not with a tanh, and a ReLU with no activation at
  // all. No operation supports dynamic shapes.
  const auto add = GetLibraries().Find(op::kAdd, "");
  const auto relu = GetLibraries().Find(op::kReLU, "");
  const KipuOpDesc sum = Describe(op::kAdd, {x, x}, {x}, Make<ActivationParams>(params::kAdd));
  EXPECT_TRUE(add.IsActivationSupported(sum, uint32_t(FusedActivation::kReLU6)));
  EXPECT_FALSE(add.IsActivationSupported(sum, uint32_t(FusedActivation::kTanh)));
  EXPECT_FALSE(
      relu.IsActivationSupported(Describe(op::kReLU, {x}, {x}), uint32_t(FusedActivation::kReLU)));
  EXPECT_FALSE(relu.IsDynamicShapeSupported(Describe(op::kReLU, {x}, {x})));
}

TEST(KipuOperations, AbsdiffIgnoresTheQuantisationOfImages) {
  // If the kernel regarded the scale 0.5 and the zero point 3, it would store other numbers than
  // the plain differences of the bytes. The last input, "{}", has the operation's parameters: none.
  const KipuTensorDesc image = Tensor(kUInt8, {1, 2, 3, 1}, 0.5, 3);
  KipuOpDesc description =
      Describe(op::kNamed, {image, image, Constant(Tensor(kUInt8, {2}), {'{', '}'})}, {image});
  description.name = "qcv_Absdiff";
  EXPECT_THAT(RunOperation(description, {{1, 2, 3, 250, 5, 0}, {3, 2, 1, 0, 4, 255}}),
              ElementsAre(ElementsAre(2, 0, 2, 250, 1, 255)));
}

}  // namespace
}  // namespace quiren::host::kipu
