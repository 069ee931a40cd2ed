#include "proprietary/backends/vpu/passes/Passes.h"
#include "tests/support/GraphTest.h"
#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using namespace qir;

// Return the shape of a UInt8 tensor, and that of an Int8 tensor.
Shape Bytes(const Dimensions& dims, float scale = 1, int32_t zeroPoint = 0) {
  return {DataType::UInt8Asymmetric, dims, scale, zeroPoint};
}
Shape SignedBytes(const Dimensions& dims, float scale = 1, int32_t zeroPoint = 0) {
  return {DataType::Int8Asymmetric, dims, scale, zeroPoint};
}

class VpuPassesTest : public test::GraphTest {
 protected:
  // Returns a tensor's type, scale and zero point, such as "UInt8*0.5+128".
  static std::string Describe(const Tensor& tensor) {
    return fmt::format("{}*{:g}+{}", GetBaseTypeName(tensor.shape.type), tensor.shape.GetScale(),
                       tensor.shape.GetZeroPoint());
  }
  // Describes the results of all layers, in order.
  std::string DescribeResults() const {
    std::string text;
    for (const Layer& layer : graph) {
      for (const OpResult& result : layer.GetOutputs()) {
        text += (text.empty() ? "" : " ") + Describe(result);
      }
    }
    return text;
  }
  // Makes the graph a piece of a larger one: not the first graph of its module.
  void MakePiece() {
    auto& graphs = graph.module.graphs;
    graphs.emplace_back();
    std::swap(graphs.front(), graphs.back());
    graphs.front() = std::make_unique<Graph>(graph.module);
  }
};

// The DSP can compute means, but not sums. Here, each sum adds up 4 * 4 elements, so it is 16 times
// the mean.
TEST_F(VpuPassesTest, SumsBecomeMeansTimesCount) {
  // Adds a sum over the rows and columns of a UInt8 image, and one for an Int8 image.
  for (const bool isSigned : {false, true}) {
    const auto type = isSigned ? SignedBytes : Bytes;
    const int32_t zero = isSigned ? -128 : 0;
    Tensor* x = AddInput(type({1, 4, 4, 8}, 0.01f, zero + 100));
    AddOutput(Add<SumLayer>(type({1, 1, 1, 8}, 0.1f, zero + 120), {x, MakeInts({1, 2})},
                            /*keepDims=*/true));
  }
  RunAndCompare(GraphAdaptionPass(), /*tolerance=*/1e-5f);
  EXPECT_EQ(Kinds(), "MeanLayer ElementWiseMulLayer MeanLayer ElementWiseMulLayer");
  for (const Layer& layer : graph) {
    if (!layer.Is<ElementWiseMulLayer>()) continue;
    EXPECT_THAT(test::GraphRunner::Read(*AsConstant(layer.GetInput(1))),
                testing::Each(testing::FloatEq(16)));
  }
}

// qcv_CellBasedSum adds up the pixels of each cell of an image, here of 60 x 80 cells with 8 x 8
// pixels. The DSP computes an integral image first, which has one row and one column more than the
// image, and then takes the sums of the cells from it.
TEST_F(VpuPassesTest, CellSumsBecomeTwoOperations) {
  const auto addCells = [&](const std::string& parameters) {
    Tensor* image = AddInput(Bytes({1, 480, 640, 1}));
    AddOutput(Add<CVCommonLayer>(Shape(DataType::Int32, {1, 60, 80, 1}), {image},
                                 std::string("qcv_CellBasedSum"), std::string("vyk"),
                                 std::string("vpu"),
                                 std::vector<uint8_t>(parameters.begin(), parameters.end())));
  };
  addCells(R"({"src_depth": 0, "sum_depth": 4, "src_step": 640, "sum_step": 80, "width": 640,
               "height": 480, "cn": 1, "cell_width": 8, "cell_height": 8})");
  ASSERT_TRUE(CVAdaptionPass().Run(graph));

  // Each line has an operation's name, the extents of its result, and its parameters.
  std::string text;
  for (const Layer& layer : graph) {
    const auto* operation = layer.As<CVCommonLayer>();
    if (!operation) continue;
    text += fmt::format("{} {} {}\n", operation->opName, operation->GetOutput()->shape.dims(),
                        reinterpret_cast<const char*>(operation->customData.data()));
  }
  EXPECT_EQ(text,
            R"(qcv_Integral <1 x 481 x 641 x 1> {"cn":1,"depth":0,"height":480,"sdepth":4,)"
            R"("sqdepth":0,"sqsum_flag":false,"sqsum_step":0,"src_step":640,"sum_flag":true,)"
            R"("sum_step":641,"tilted_flag":false,"tilted_step":0,"width":640})"
            "\n"
            R"(qcv_CellBasedSumExtract <1 x 60 x 80 x 1> {"cell_height":8,"cell_width":8,"cn":1,)"
            R"("height":481,"src_depth":4,"src_step":641,"sum_depth":4,"sum_step":80,"width":641})"
            "\n");

  // The pass fails if it can't read the parameters.
  addCells(R"({"src_depth": )");
  EXPECT_FALSE(CVAdaptionPass().Run(graph));
}

// Other accelerators can write the inputs of a piece, and read its outputs. Between them, the DSP
// computes with UInt8, where each stored number and zero point is 128 higher.
TEST_F(VpuPassesTest, InputsAndOutputsOfAPieceStayInt8) {
  MakePiece();
  Tensor* x = AddInput(SignedBytes({4}, 0.5f, 3));
  Tensor* y = Add<ReLULayer>({x});
  AddOutput(Add<ReLULayer>({y}));
  const auto before = test::GraphRunner::Run(graph, /*low=*/-60, /*high=*/60);
  ASSERT_TRUE(DataTransformPass().Run(graph));
  EXPECT_EQ(Kinds(), "RequantizeLayer ReLULayer ReLULayer RequantizeLayer");
  EXPECT_EQ(Describe(*x), "Int8*0.5+3");
  EXPECT_EQ(DescribeResults(), "UInt8*0.5+131 UInt8*0.5+131 UInt8*0.5+131 Int8*0.5+3");
  EXPECT_EQ(test::GraphRunner::Run(graph, /*low=*/-60, /*high=*/60), before);
}

// The code of custom layers expects the types that the caller has declared.
TEST_F(VpuPassesTest, OperationsThatOthersDefineKeepInt8) {
  MakePiece();
  const int8_t values[] = {-128, 1, 2, 127};
  // Adds two custom layers, and returns the result of the second one. The first reads `x` and
  // constant weights. It has an Int8 and a UInt8 result, which the second reads.
  const auto addCustomLayers = [&](Tensor* x) {
    Tensor* weights = context.CreateConstant<int8_t>(SignedBytes({4}, 0.25f, 5), values);
    const std::vector<Shape> results = {x->shape, Bytes({4}, 0.5f, 3)};
    const Layer* first = builder.Create<CVCommonLayer>(results, {x, weights});
    return Add<BackendCustomLayer>({first->GetOutput(0), first->GetOutput(1)});
  };
  AddOutput(addCustomLayers(AddInput(SignedBytes({4}, 0.5f, 3))));

  // Now the custom layers are among layers that the DSP computes with UInt8.
  Tensor* y = AddInput(SignedBytes({4}, 0.5f, 3));
  AddOutput(Add<ReLULayer>({addCustomLayers(Add<ReLULayer>({y}))}));
  ASSERT_TRUE(DataTransformPass().Run(graph));
  EXPECT_EQ(Kinds(),
            "RequantizeLayer CVCommonLayer BackendCustomLayer ReLULayer RequantizeLayer "
            "CVCommonLayer BackendCustomLayer RequantizeLayer ReLULayer RequantizeLayer");

  // All operands and results of the custom layers have the types that they had before.
  for (const Layer& layer : graph) {
    const auto* cv = layer.As<CVCommonLayer>();
    if (!cv && !layer.Is<BackendCustomLayer>()) continue;
    EXPECT_EQ(Describe(*layer.GetInput(0)), "Int8*0.5+3");
    EXPECT_EQ(Describe(*layer.GetOutput(0)), "Int8*0.5+3");
    if (!cv) continue;
    EXPECT_EQ(GetConstantValues<int8_t>(cv->GetInput(1)), llvm::ArrayRef(values));
    EXPECT_EQ(Describe(*cv->GetOutput(1)), "UInt8*0.5+3");
  }
}

// The first convolution has a filter with a single scale, which becomes UInt8. The filter of the
// second one has a scale for each channel, and stays Int8.
TEST_F(VpuPassesTest, OnlyFiltersWithManyScalesStayInt8) {
  const float scales[] = {0.5f, 0.25f};
  const Shape single = SignedBytes({2, 1, 1, 1}, 0.5f);
  const Shape many(DataType::Int8Asymmetric, {2, 1, 1, 1}, QuantInfo(scales, 0));
  Tensor* x = AddInput(Bytes({1, 2, 2, 1}));
  const int8_t values[] = {-128, 1};
  for (const Shape& filter : {single, many}) {
    AddOutput(Add<Conv2DLayer>(
        Bytes({1, 2, 2, 2}), {x, context.CreateConstant<int8_t>(filter, values), MakeInts({0, 0})},
        /*stride=*/NNSize{1, 1}, NNPadding{}, /*dilationRate=*/NNSize{1, 1}));
  }
  ASSERT_TRUE(DataTransformPass().Run(graph));

  // In UInt8, the stored numbers -128 and 1 and the zero point are 128 higher.
  EXPECT_EQ(Describe(*graph.front().GetInput(1)), "UInt8*0.5+128");
  EXPECT_EQ(GetConstantValues<uint8_t>(graph.front().GetInput(1)).vec(),
            (std::vector<uint8_t>{0, 129}));

  // The second convolution is layer 2, behind the OutputLayer of the first.
  EXPECT_EQ(Describe(*std::next(graph.begin(), 2)->GetInput(1)), "Int8*0.5+0");
}

TEST_F(VpuPassesTest, RequantisationsThatChangeNothingAreRemoved) {
  Tensor* x = AddInput(Bytes({4}, 0.5f, 1));

  // A requantisation to the same scale and zero point is removed.
  Tensor* same = Add<RequantizeLayer>({x});

  // Two pairs convert `same` to another scale and back. The first pair is removed. The second one
  // stays: UInt8 with the scale 0.25 and the zero point 1 ends at 63.5, so the pair clamps numbers.
  for (const Shape& between : {Bytes({4}, 0.75f, 1), Bytes({4}, 0.25f, 1)}) {
    Tensor* other = Add<RequantizeLayer>(between, {same});
    AddOutput(Add<ReLULayer>({Add<RequantizeLayer>(Bytes({4}, 0.5f, 1), {other})}));
  }

  // A single conversion to another scale stays, too.
  AddOutput(Add<ReLULayer>({Add<RequantizeLayer>(Bytes({4}, 0.125f, 1), {same})}));

  ASSERT_TRUE(DataTransformPass().Run(graph));
  EXPECT_EQ(Kinds(),
            "ReLULayer RequantizeLayer RequantizeLayer ReLULayer RequantizeLayer ReLULayer");
  EXPECT_EQ(graph.front().GetInput(0), x);
}

// The second requantisation undoes the first, but a ReLU also reads the result of the first.
TEST_F(VpuPassesTest, PairsOfRequantisationsStayWhereOthersReadTheFirst) {
  Tensor* x = AddInput(Bytes({4}, 0.5f, 1));
  Tensor* other = Add<RequantizeLayer>(Bytes({4}, 0.25f, 1), {x});
  AddOutput(Add<ReLULayer>({Add<RequantizeLayer>(Bytes({4}, 0.5f, 1), {other})}));
  AddOutput(Add<ReLULayer>({other}));
  const auto before = test::GraphRunner::Run(graph);
  ASSERT_TRUE(DataTransformPass().Run(graph));
  EXPECT_EQ(Kinds(), "RequantizeLayer RequantizeLayer ReLULayer ReLULayer");
  EXPECT_EQ(test::GraphRunner::Run(graph), before);
}

TEST_F(VpuPassesTest, ResultsThatTheDspCantScaleAreRequantised) {
  // The products of `x` with itself have the scale 0.5 * 0.5 = 0.25. The DSP can only convert them
  // to a larger scale. So the results with the scales 0.2 and 0.1 need a RequantizeLayer.
  Tensor* x = AddInput(Bytes({4}, 0.5f));
  AddOutput(Add<ElementWiseMulLayer>(Bytes({4}, 0.2f, 7), {x, x}));
  AddOutput(Add<ElementWiseMulLayer>(Bytes({4}, 0.5f), {x, x}));
  const float exponent[] = {2};
  AddOutput(Add<PowLayer>(Bytes({4}, 0.1f),
                          {x, context.CreateConstant<float>({DataType::Float32, {1}}, exponent)}));

  // A maximum always has the scale of the operand, 0.5, so this result also needs a
  // RequantizeLayer.
  AddOutput(Add<ReduceMaxLayer>(Bytes({1}, 1), {x, MakeInts({0})}, /*keepDims=*/true));

  ASSERT_TRUE(DataTransformPass().Run(graph));
  EXPECT_EQ(DescribeResults(),
            "UInt8*0.25+7 UInt8*0.2+7 UInt8*0.5+0 UInt8*0.25+0 UInt8*0.1+0 UInt8*0.5+0 UInt8*1+0");
}

class VpuFusionTest : public VpuPassesTest {
 protected:
  // Adds a convolution with a window of 3 x 3 pixels, and returns its result, which has the extents
  // `result`.
  Tensor* Convolve(Tensor* x, const Dimensions& result, NNPadding padding = {}) {
    const auto filter = context.CreateFilledConstant(Bytes({8, 3, 3, 8}), 1);
    const auto bias = context.CreateFilledConstant({DataType::Int32, {8}}, 0);
    return Add<Conv2DLayer>(Bytes(result), {x, filter, bias}, /*stride=*/NNSize{1, 1},
                            NNPadding{padding},
                            /*dilationRate=*/NNSize{1, 1});
  }
  // Runs the pass, and returns the layers with the members of composites in brackets, such as
  // "(Conv2DLayer ReLULayer) SigmoidLayer".
  std::string Fuse() {
    EXPECT_TRUE(OperationFusionPass(test::kVpuMemory).Run(graph));
    std::string text;
    for (const Layer& layer : graph) {
      if (layer.Is<OutputLayer>()) continue;
      if (!text.empty()) text += " ";
      const auto* composite = layer.As<CompositeLayer>();
      if (!composite) {
        text += layer.GetKindName();
        continue;
      }
      for (const Layer& member : composite->layers) {
        text +=
            (&member == &composite->layers.front() ? "(" : " ") + std::string(member.GetKindName());
      }
      text += ")";
    }
    return text;
  }

  Tensor* x = AddInput(Bytes({1, 6, 6, 8}));
};

// One command can compute a convolution and the ReLU behind it.
TEST_F(VpuFusionTest, ActivationsJoinWhatTheyRead) {
  Tensor* a = Convolve(x, {1, 4, 4, 8});
  Tensor* b = Convolve(x, {1, 4, 4, 8});
  Tensor* relu = Add<ReLULayer>({a});
  AddOutput(relu);
  AddOutput(b);
  EXPECT_EQ(Fuse(), "(Conv2DLayer ReLULayer) Conv2DLayer");
  EXPECT_EQ(relu->GetProducer(), &graph.front());  // the composite
}

TEST_F(VpuFusionTest, ActivationsStayApartWhereTheyCantJoin) {
  // The result of the convolution is also an output.
  Tensor* a = Convolve(x, {1, 4, 4, 8});
  AddOutput(Add<ReLULayer>({a}));
  AddOutput(a);
  // The command of a convolution can compute a ReLU, but no sigmoid.
  AddOutput(Add<SigmoidLayer>({Convolve(x, {1, 4, 4, 8})}));
  // This ReLU also converts its operand to the scale 2.
  AddOutput(Add<ReLULayer>(Bytes({1, 4, 4, 8}, /*scale=*/2), {Convolve(x, {1, 4, 4, 8})}));
  EXPECT_EQ(Fuse(), "Conv2DLayer ReLULayer Conv2DLayer SigmoidLayer Conv2DLayer ReLULayer");
}

// Convolutions can add a border around the image by themselves, but no channels.
TEST_F(VpuFusionTest, PadsAroundImagesJoinConvolutions) {
  // `amounts` has two numbers for each axis, from the batch to the channels: how many elements the
  // layer adds before and behind those of `input`.
  const auto pad = [&](Tensor* input, const Dimensions& result, std::vector<int32_t> amounts) {
    return Add<PadLayer>(Bytes(result), {input, MakePairs(std::move(amounts))});
  };
  AddOutput(Convolve(pad(x, {1, 8, 8, 8}, {0, 0, 1, 1, 1, 1, 0, 0}), {1, 6, 6, 8}));
  AddOutput(Convolve(pad(AddInput(Bytes({1, 6, 6, 7})), {1, 6, 6, 8}, {0, 0, 0, 0, 0, 0, 0, 1}),
                     {1, 4, 4, 8}));
  EXPECT_EQ(Fuse(), "Conv2DLayer PadLayer Conv2DLayer");
}

TEST_F(VpuFusionTest, SoftMaxJoinsReshapesAroundIt) {
  const auto soften = [&](Tensor* input) {
    return Add<SoftMaxLayer>(Bytes({36, 8}, 1.0f / 256), {input}, /*beta=*/1.0f, /*axis=*/1u);
  };
  Tensor* y = Add<ReshapeLayer>(Bytes({36, 8}), {x});
  AddOutput(Add<ReshapeLayer>(Bytes({288}, 1.0f / 256), {soften(y)}));
  AddOutput(soften(Add<ReshapeLayer>(Bytes({36, 8}), {x})));
  EXPECT_EQ(Fuse(), "(ReshapeLayer SoftMaxLayer ReshapeLayer) (ReshapeLayer SoftMaxLayer)");
}

}  // namespace
}  // namespace quiren::vpu
