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

// An operation, as the libraries and as the plain kernels know it.
struct Case {
  KipuOpDesc description;
  kernels::Operation operation;
  std::vector<size_t> operands = {0};  // indices of the inputs that the plain kernel reads
};

// Runs the operation with random inputs, and compares its results.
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

// Each case has an operation as the libraries know it, and the plain kernel that computes the same.
TEST(KipuOperations, AgreeWithThePlainKernels) {
  const KipuTensorDesc x = Tensor(kFloat32, {1, 4, 6, 8}), row = Tensor(kFloat32, {3, 5});
  const KipuTensorDesc left = Constant(Tensor(kFloat32, {7, 5})),
                       bias = Constant(Tensor(kFloat32, {7}));
  const auto pixels = [](int32_t n, int32_t h, int32_t w, int32_t c) {
    return Tensor(kFloat32, {n, h, w, c});
  };
  const Case cases[] = {
      {Describe(op::kConcat, {x, pixels(1, 4, 6, 3)}, {pixels(1, 4, 6, 11)},
                Make<ConcatParams>(10, [](ConcatParams& p) { p.axis = 3; })),
       {Op::kConcat, {.axis = 3}},
       {0, 1}},
      {Describe(op::kDepthToSpace, {x}, {pixels(1, 8, 12, 2)},
                Make<BlockParams>(94, [](BlockParams& p) { p.blockSize = 2; })),
       {Op::kDepthToSpace, {.block = {2, 2}}}},
      {Describe(op::kSpaceToDepth, {x}, {pixels(1, 2, 3, 32)},
                Make<BlockParams>(19, [](BlockParams& p) { p.blockSize = 2; })),
       {Op::kSpaceToDepth, {.block = {2, 2}}}},
      {Describe(op::kFullyConnected, {row, left, bias}, {Tensor(kFloat32, {3, 7})},
                Make<ActivationParams>(
                    8, [](ActivationParams& p) { p.activation = FusedActivation::kReLU1; })),
       {Op::kFullyConnected, {.low = -1, .high = 1}},
       {0, 1, 2}},
      {Describe(op::kL2Norm, {x, Integers({3})}, {x}), {Op::kL2Norm, {.axis = 3}}},
      {Describe(op::kReshape, {x}, {Tensor(kFloat32, {8, 24})}, Make<ReshapeParams>(17)),
       {Op::kReshape}},
      {Describe(op::kResize, {x}, {pixels(1, 7, 9, 8)},
                Make<ResizeParams>(15, [](ResizeParams& p) { p.alignCorners = true; })),
       {Op::kResizeBilinear, {.sampling = {.alignCorners = true}}}},
      {Describe(op::kSoftMax, {x}, {x},
                Make<SoftMaxParams>(9,
                                    [](SoftMaxParams& p) {
                                      p.beta = 2;
                                      p.axis = 1;
                                    })),
       {Op::kSoftmax, {.axis = 1, .beta = 2}}},
      {Describe(op::kLogSoftMax, {x}, {x},
                Make<SoftMaxParams>(36,
                                    [](SoftMaxParams& p) {
                                      p.beta = 0.5;
                                      p.axis = 2;
                                    })),
       {Op::kLogSoftmax, {.axis = 2, .beta = 0.5}}},
      {Describe(op::kPad, {x, Integers({0, 0, 1, 2, 3, 0, 0, 1}), Constant(Tensor(kFloat32, {1}))},
                {pixels(1, 7, 9, 9)}, Make<KipuOpParams>(22)),
       {Op::kPad, {.dimensions = {0, 1, 3, 0}}}},
      {Describe(op::kGather, {x, Integers({2, 0})}, {pixels(1, 4, 2, 8)},
                Make<GatherParams>(23, [](GatherParams& p) { p.axis = 2; })),
       {Op::kGather, {.axis = 2}},
       {0, 1}},
      {Describe(op::kBatchToSpace, {pixels(6, 4, 5, 2), Integers({2, 3}), Integers({1, 0, 0, 2})},
                {pixels(1, 7, 13, 2)}, Make<KipuOpParams>(24)),
       {Op::kBatchToSpace, {.padding = {1, 0, 0, 2}, .block = {3, 2}}}},
      {Describe(op::kSpaceToBatch, {pixels(1, 7, 13, 2), Integers({2, 3}), Integers({1, 0, 0, 2})},
                {pixels(6, 4, 5, 2)}, Make<KipuOpParams>(25)),
       {Op::kSpaceToBatch, {.padding = {1, 0, 0, 2}, .block = {3, 2}}}},
      {Describe(op::kTranspose, {x, Integers({0, 3, 1, 2})}, {pixels(1, 8, 4, 6)},
                Make<KipuOpParams>(26)),
       {Op::kTranspose, {.dimensions = {0, 3, 1, 2}}}},
      {Describe(op::kMean, {x, Integers({1, 2})}, {Tensor(kFloat32, {1, 8})},
                Make<ReduceParams>(27)),
       {Op::kMean, {.dimensions = {1, 2}}}},
      {Describe(op::kSum, {x, Integers({1})}, {pixels(1, 1, 6, 8)}, Make<ReduceParams>(27)),
       {Op::kReduceSum, {.dimensions = {1}}}},
      {Describe(op::kReduceMax, {x, Integers({3})}, {pixels(1, 4, 6, 1)}, Make<ReduceParams>(27)),
       {Op::kReduceMax, {.dimensions = {3}}}},
      {Describe(op::kReduceMin, {x, Integers({3})}, {pixels(1, 4, 6, 1)}, Make<ReduceParams>(27)),
       {Op::kReduceMin, {.dimensions = {3}}}},
      {Describe(op::kReduceAny, {Tensor(kBoolean, {3, 5}), Integers({0})}, {Tensor(kBoolean, {5})},
                Make<ReduceParams>(27)),
       {Op::kReduceMax, {.dimensions = {0}}}},
      {Describe(op::kStridedSlice,
                {x, Integers({0, 1, 5, 0}), Integers({1, 5, -1, 8}), Integers({1, 2, -2, 1})},
                {pixels(1, 2, 3, 8)}, Make<StridedSliceParams>(32)),
       {Op::kStridedSlice, {.dimensions = {0, 1, 5, 0}, .steps = {1, 2, -2, 1}}}},
      {Describe(op::kSlice, {x, Integers({0, 1, 2, 3}), Integers({1, 2, 3, 4})},
                {pixels(1, 2, 3, 4)}, Make<KipuOpParams>(48)),
       {Op::kStridedSlice, {.dimensions = {0, 1, 2, 3}, .steps = {1, 1, 1, 1}}}},
      {Describe(op::kTopK, {row, Integers({2})}, {Tensor(kFloat32, {3, 2}), Tensor(kInt32, {3, 2})},
                Make<KipuOpParams>(34)),
       {Op::kTopK}},
      {Describe(op::kSplit, {x, Constant(Tensor(DataType::kUInt32, {1}), {2, 0, 0, 0})},
                {pixels(1, 4, 4, 8), pixels(1, 4, 2, 8)}, Make<SplitParams>(35)),
       {Op::kSplit, {.axis = 2}}},
      {Describe(op::kArgMax, {x, Constant(Tensor(DataType::kUInt32, {1}), {3, 0, 0, 0})},
                {Tensor(kInt32, {1, 4, 6})}),
       {Op::kArgMax, {.axis = 3}}},
      {Describe(op::kArgMin, {x, Constant(Tensor(DataType::kUInt32, {1}), {1, 0, 0, 0})},
                {Tensor(kInt32, {1, 6, 8})}),
       {Op::kArgMin, {.axis = 1}}},
      {Describe(op::kSelect, {row, row, Tensor(kBoolean, {3, 5})}, {row}),
       {Op::kSelect},
       {2, 0, 1}},
      {Describe(op::kTransposeConv2D,
                {pixels(1, 4, 5, 3), Constant(pixels(2, 3, 3, 3)), Constant(Tensor(kFloat32, {2}))},
                {pixels(1, 8, 15, 2)},
                Make<ConvolutionParams>(49,
                                        [](ConvolutionParams& p) {
                                          p.stride = {3, 2};
                                          p.padding = {{0, 0}, {1, 0}, {0, 0}, {0, 0}};
                                        })),
       {Op::kTransposeConv2D, {.padding = {1, 0, 0, 0}, .stride = {3, 2}}},
       {0, 1, 2}},
      {Describe(op::kTile, {row, Integers({2, 3})}, {Tensor(kFloat32, {6, 15})}), {Op::kTile}},
      {Describe(op::kFill, {Integers({3, 5}), Constant(Tensor(kFloat32, {1}))}, {row},
                Make<KipuOpParams>(68)),
       {Op::kFill},
       {1}},
      {Describe(op::kChannelShuffle, {x}, {x},
                Make<ChannelShuffleParams>(20000,
                                           [](ChannelShuffleParams& p) {
                                             p.numGroups = 4;
                                             p.axis = 3;
                                           })),
       {Op::kChannelShuffle, {.groups = 4, .axis = 3}}},
      {Describe(op::kRoiAlign, {x, Constant(Tensor(kFloat32, {2, 4})), Integers({0, 0})},
                {pixels(2, 2, 3, 8)},
                Make<RoiAlignParams>(20002,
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

// Returns convolutions and pools. Their results depend on windows of the input, so tiles that are
// cut from them overlap.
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
      {Describe(op::kConv2D, {x, constant({6, 3, 2, 6}, false), constant({6}, true)},
                {result(5, 8)},
                Make<ConvolutionParams>(1,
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
                Make<ConvolutionParams>(2,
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
                              Make<PoolParams>(5,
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
      // Each list has the rows where tiles end. With a stride of 3, the last tile may have no
      // results.
      for (const std::vector<int32_t>& cuts :
           std::vector<std::vector<int32_t>>{{5}, {4, 5, 9}, {3, 10}}) {
        const std::vector<Bytes> tiles = RunOperation(example.description, inputs, cuts);
        if (type == kFloat32 || type == kFloat16) {
          ExpectNear(example.description.outputs[0], tiles[0], whole[0]);
        } else {
          EXPECT_EQ(tiles, whole);
        }
      }
    }
  }
}

// The kernel reads pixels with three channels as pixels with four.
TEST(KipuOperations, ImagesOfThreeChannelsGiveTheSameResultsInTiles) {
  const KipuTensorDesc x = Tensor(kUInt8, {1, 12, 12, 3}, 0.05, 100);
  const KipuOpDesc description = Describe(
      op::kConv2D,
      {x, Constant(Tensor(kUInt8, {8, 3, 3, 3}, 0.02, 120)), Constant(Tensor(kInt32, {8}))},
      {Tensor(kUInt8, {1, 6, 6, 8}, 0.1, 128)},
      Make<ConvolutionParams>(1, [](ConvolutionParams& p) {
        p.padding = {{0, 0}, {1, 0}, {1, 0}, {0, 0}};
        p.stride = {2, 2};
      }));
  Recording recording;
  RecordedOperation operation(description, recording);
  EXPECT_THAT(operation.Get().GetInputPitches({{1, 13, 13, 3}}), ElementsAre(Shape{1, 13, 13, 4}));
  const std::vector<Bytes> inputs = MakeInputs(description);
  const std::vector<Bytes> expected = Compute(
      description, {Op::kConv2D, {.padding = {1, 0, 1, 0}, .stride = {2, 2}}}, {0, 1, 2}, inputs);
  const std::vector<Bytes> result = RunOperation(description, inputs);
  ExpectNear(description.outputs[0], result[0], expected[0]);
  std::string kernels;
  EXPECT_EQ(RunOperation(description, inputs, {5, 10}, &kernels), result);
  EXPECT_EQ(kernels, "0:Conv2D_L7_T0:0:1;0:Conv2D_L7_T1:0:2;0:Conv2D_L7_T2:0:3");
}

// Runs each operation with all element types that it supports, whole and in three tiles.
TEST(KipuOperations, ElementWiseOperationsGiveTheSameResultsInTiles) {
  constexpr DataType kRealTypes[] = {kUInt8, kInt8, kFloat16, kFloat32};
  struct Row {
    int32_t type;
    Op op;
    uint32_t params;  // KipuOpParams::kind
  };
  const auto expect = [](const Case& example) {
    SCOPED_TRACE(std::to_string(example.description.type) + " of type " +
                 std::to_string(static_cast<int>(example.description.inputs[0].type)));
    ExpectPlainResults(example);
    const std::vector<Bytes> inputs = MakeInputs(example.description);
    EXPECT_EQ(RunOperation(example.description, inputs, {1, 3}),
              RunOperation(example.description, inputs));
  };
  const auto make = [](DataType type) {
    return type == kUInt8  ? Tensor(type, {1, 5, 3, 4}, 0.02, 128)
           : type == kInt8 ? Tensor(type, {1, 5, 3, 4}, 0.02, -3)
                           : Tensor(type, {1, 5, 3, 4});
  };
  const Row binary[] = {{op::kAdd, Op::kAdd, 11},     {op::kMul, Op::kMul, 21},
                        {op::kSub, Op::kSub, 28},     {op::kDiv, Op::kDiv, 29},
                        {op::kMax, Op::kMaximum, 39}, {op::kMin, Op::kMinimum, 39},
                        {op::kPReLU, Op::kPRelu, 0}};
  for (const auto& [type, kernel, params] : binary) {
    for (const DataType element : kRealTypes) {
      const KipuTensorDesc x = make(element);
      KipuTensorDesc row = x;
      row.dimensions = {4};
      const auto parameters = Make<ActivationParams>(params);
      expect({Describe(type, {x, x}, {x}, parameters), {kernel}, {0, 1}});
      expect({Describe(type, {x, Constant(row)}, {x}, parameters), {kernel}, {0, 1}});
    }
  }
  const Row comparisons[] = {{op::kLess, Op::kLess, 41},
                             {op::kLessEqual, Op::kLessEqual, 46},
                             {op::kGreater, Op::kGreater, 44},
                             {op::kGreaterEqual, Op::kGreaterEqual, 45},
                             {op::kEqual, Op::kEqual, 53},
                             {op::kNotEqual, Op::kNotEqual, 54},
                             {op::kLogicalAnd, Op::kLogicalAnd, 62},
                             {op::kLogicalOr, Op::kLogicalOr, 60}};
  for (const auto& [type, kernel, params] : comparisons) {
    const KipuTensorDesc x = make(kernel < Op::kLogicalAnd ? kInt32 : kBoolean);
    expect(
        {Describe(type, {x, x}, {make(kBoolean)}, Make<KipuOpParams>(params)), {kernel}, {0, 1}});
  }
  const Row unary[] = {
      {op::kFloor, Op::kFloor, 0}, {op::kSigmoid, Op::kSigmoid, 0}, {op::kReLU, Op::kRelu, 0},
      {op::kReLU1, Op::kRelu1, 0}, {op::kReLU6, Op::kRelu6, 0},     {op::kTanh, Op::kTanh, 0},
      {op::kExp, Op::kExp, 33},    {op::kNeg, Op::kNeg, 42},        {op::kAbs, Op::kAbs, 78}};
  for (const auto& [type, kernel, params] : unary) {
    for (const DataType element : kRealTypes) {
      expect({Describe(type, {make(element)}, {make(element)}), {kernel}});
    }
  }
  KipuTensorDesc positive = make(kUInt8);
  positive.quantisation.zeroPoints = {0};
  expect({Describe(op::kSqrt, {positive}, {make(kUInt8)}), {Op::kSqrt}});
  expect({Describe(op::kRSqrt, {positive}, {make(kUInt8)}), {Op::kRsqrt}});
  expect({Describe(op::kLogicalNot, {make(kBoolean)}, {make(kBoolean)}), {Op::kLogicalNot}});
  expect({Describe(op::kQuantize, {make(kFloat32)}, {make(kInt8)}), {Op::kConvert}});
  expect({Describe(op::kDequantize, {make(kUInt8)}, {make(kFloat16)}), {Op::kConvert}});
  expect({Describe(op::kCast, {make(kInt32)}, {make(kFloat32)}), {Op::kCast}});
  KipuOpDesc requantise = Describe(op::kNamed, {make(kUInt8)}, {make(kInt8)});
  requantise.name = "VYK_REQUANTIZE";
  expect({requantise, {Op::kConvert}});
}

TEST(KipuOperations, TellHowTheyCanBeCutIntoTiles) {
  // Returns the tile type and the fusion class, which are 1 for element-wise operations, 2 for
  // those with windows and 0 for those that can't be cut, and the smallest tiles.
  const auto describe = [](const KipuOpDesc& description) {
    Recording recording;
    RecordedOperation run(description, recording);
    const OpTilingInfo& tiling = *run.Get().GetTileInfo();
    return std::tuple(tiling.tileType, run.Get().GetOpInfo()->fusionClass, tiling.basicTileShapes);
  };
  using Shapes = std::vector<Shape>;
  const KipuTensorDesc x = Tensor(kFloat32, {2, 5, 6, 4});
  const auto add = [&](const KipuTensorDesc& other) {
    return Describe(op::kAdd, {x, other}, {x}, Make<ActivationParams>(11));
  };
  EXPECT_EQ(describe(add(x)), std::tuple(1u, 1u, Shapes{{1, 1, 6, 4}, {1, 1, 6, 4}}));
  EXPECT_EQ(describe(add(Constant(Tensor(kFloat32, {6, 1})))),
            std::tuple(1u, 1u, Shapes{{1, 1, 6, 4}, {6, 1}}));
  EXPECT_EQ(describe(add(Constant(Tensor(kFloat32, {5, 1, 1})))), std::tuple(0u, 0u, Shapes()));
  EXPECT_EQ(describe(add(Tensor(kFloat32, {4}))), std::tuple(0u, 0u, Shapes()));
  EXPECT_EQ(describe(MakeWindows(kFloat32)[0].description),
            std::tuple(2u, 2u, Shapes{{1, 5, 3, 6}, {6, 3, 2, 6}, {6}}));
}

TEST(KipuOperations, OnlyConvolutionsNeedABorderFilledWithTheZeroPoint) {
  for (const auto& [type, value] : {std::pair(kUInt8, 7), {kInt8, 7}, {kFloat32, 0}}) {
    const std::vector<Case> windows = MakeWindows(type);
    Recording recording;
    RecordedOperation convolution(windows[0].description, recording),
        pool(windows[2].description, recording);
    const OpTilingInfo& tiling = *convolution.Get().GetTileInfo();
    EXPECT_TRUE(tiling.padEnable);
    EXPECT_EQ(tiling.padValue, value);
    EXPECT_EQ(tiling.pads, (Borders{{0, 0}, {1, 1}, {1, 0}, {0, 0}}));
    EXPECT_FALSE(pool.Get().GetTileInfo()->padEnable);
  }
}

TEST(KipuOperations, GiveAReasonForWhatTheyDontSupport) {
  const KipuTensorDesc x = Tensor(kFloat32, {1, 4, 6, 8});
  KipuTensorDesc unknown = x;
  unknown.dimensions[1] = -1;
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
      {Describe(op::kAdd, {x, x}, {x},
                Make<ActivationParams>(
                    11, [](ActivationParams& p) { p.activation = FusedActivation::kTanh; })),
       "can't be fused"},
      {Describe(op::kMaxPool2D, {x}, {x},
                Make<PoolParams>(5, [](PoolParams& p) { p.window = {~0u, 1}; })),
       "window is too large"},
      {Describe(op::kPad, {Tensor(kInt32, {1}), Integers({0, 1}), Integers({(1 << 24) + 1})},
                {Tensor(kInt32, {2})}, Make<KipuOpParams>(22)),
       "no float holds its value"},
      {Describe(op::kReLU, {}, {x}), "no inputs"},
      {Describe(op::kReLU, {x}, {}), "no results"},
  };
  for (const auto& [description, reason] : cases) {
    EXPECT_THAT(GetReason(description), HasSubstr(reason)) << description.type;
  }

  const auto add = GetLibraries().Find(op::kAdd, "");
  const auto relu = GetLibraries().Find(op::kReLU, "");
  const KipuOpDesc sum = Describe(op::kAdd, {x, x}, {x}, Make<ActivationParams>(11));
  EXPECT_TRUE(add.IsActivationSupported(sum, 3));
  EXPECT_FALSE(add.IsActivationSupported(sum, 4));
  EXPECT_FALSE(relu.IsActivationSupported(Describe(op::kReLU, {x}, {x}), 1));
  EXPECT_FALSE(relu.IsDynamicShapeSupported(Describe(op::kReLU, {x}, {x})));
}

TEST(KipuOperations, AbsdiffIgnoresTheQuantisationOfImages) {
  const KipuTensorDesc image = Tensor(kUInt8, {1, 2, 3, 1}, 0.5, 3);
  KipuOpDesc description =
      Describe(op::kNamed, {image, image, Constant(Tensor(kUInt8, {2}), {'{', '}'})}, {image});
  description.name = "qcv_Absdiff";
  EXPECT_THAT(RunOperation(description, {{1, 2, 3, 250, 5, 0}, {3, 2, 1, 0, 4, 255}}),
              ElementsAre(ElementsAre(2, 0, 2, 250, 1, 255)));
}

}  // namespace
}  // namespace quiren::host::kipu
