#include "host/platform/LogRecords.h"
#include "proprietary/backends/zuna/support/SupportedTypes.h"
#include "proprietary/backends/zuna/v1/support/ZunaSupportChecker.h"
#include "tests/support/ZunaLayers.h"

namespace quiren::zuna::V1_X {
namespace {

using namespace qir;
using namespace test::zuna_layers;
using compiler::TargetId;
using test::ZunaGraph;

// The numbers of a Window are its height and width, and then pairs or groups: its stride (width,
// height), its padding (top, right, bottom, left) and its dilation (width, height). By default, a
// window has 3 x 3 pixels, moves by one pixel, and has neither padding nor dilation.
using Window = ZunaGraph::Window;

// Operands of a convolution.
constexpr uint32_t kFilter = 1, kBias = 2;

constexpr auto k15 = TargetId::ZUNA_1_5, k17 = TargetId::ZUNA_1_7, k20 = TargetId::ZUNA_2_0;
constexpr auto kHalf = DataType::Float16, kUInt8 = DataType::UInt8Asymmetric;

// The reasons that the log gives when ZUNA 1.5 to 2.1 refuse a layer. Their wording is fixed, with
// all its misspellings. The number in parentheses at the end of many reasons is the value that
// isn't supported. An empty text means that the layer is supported.

// Layers of one type, which one generation is asked to run.
class Trial : public ZunaGraph {
 public:
  using ZunaGraph::ZunaGraph;

  // Returns why the layer that computes `result` is refused, one reason a line. Empty when it
  // isn't. That is no error to log, since another target may run the layer.
  std::string GetReasons(const Tensor* result) {
    ZunaSupportChecker checker(target, options, graph);
    host::TakeLogTexts();
    checker.Visit(*result->GetProducer());
    EXPECT_THAT(host::TakeLogTexts(), testing::Not(testing::Contains(testing::HasSubstr("ERROR"))));
    std::string text = checker.GetMessages().at(0);
    EXPECT_EQ(checker.GetVerdicts().at(0), text.empty());
    const std::string prefix = " ├ ZUNA: ";
    for (size_t i; (i = text.find(prefix)) != std::string::npos;) text.erase(i, prefix.size());
    return text;
  }
};

// Both functions change a layer and return its result. WithExtent gives the result another extent,
// and WithInput replaces operand `i` of the layer that computes the result.
Tensor* WithExtent(Tensor* result, size_t axis, uint32_t extent) {
  result->shape[axis] = extent;
  return result;
}
Tensor* WithInput(Tensor* result, uint32_t i, Tensor* input) {
  result->GetProducer()->SetInput(i, input);
  return result;
}

// Strides, windows and padding must be in the range that a command can express. The expected texts
// are what the log says about each layer that breaks one of these rules.
TEST(RefusalReasons, AreGivenForConvolutions) {
  Trial g(kHalf, k20);
  const auto convolve = [&](const Dimensions& image, const Window& window) {
    return Convolve<Conv2DLayer>(g, image, 16, window);
  };
  // Strides can only be 1, 2, 3, 4 and 8.
  EXPECT_EQ(g.GetReasons(convolve({1, 30, 30, 16}, {3, 3, {5, 1}})), "stride width (5)\n");
  // 16 isn't in this list, and is also larger than 8. Each of these rules gives the same reason.
  EXPECT_EQ(g.GetReasons(convolve({1, 40, 40, 16}, {16, 16, {1, 16}})),
            "stride height (16)\nstride height (16)\n");
  // A filter can have up to 16 rows.
  EXPECT_EQ(g.GetReasons(convolve({1, 30, 30, 16}, {17, 3})), "filter height (17)\n");
  // With a dilation, the stride must be 1. The dilation can only be 1, 2, 4 and 8.
  EXPECT_EQ(
      g.GetReasons(convolve({1, 30, 30, 16}, {3, 3, {2, 2}, {}, {3, 2}})),
      "stride height should be 1 (2)\nstride width should be 1 (2)\ndilation rate width (3)\n");
  EXPECT_EQ(g.GetReasons(convolve({1, 8, 8, 16}, {1, 1, {2, 2}, {0, 1, 0, 0}})),
            "strided point-wise conv2d should not have padding\n");
  // The window has 4 columns, and is enlarged to the stride of 8 columns. So it needs 4 columns of
  // padding more than the 12 that it has. That would be 16, and 15 are the most.
  EXPECT_EQ(g.GetReasons(convolve({1, 5, 32, 16}, {3, 4, {8, 3}, {0, 12, 0, 0}})),
            "invalid padding.right: 16\n");
  EXPECT_EQ(g.GetReasons(convolve({1, 4, 4, 4096}, {})),
            "input channel should be less than or equal to 4095\n");
  // There are 6 x 6 windows, but the result has 7 rows.
  EXPECT_EQ(g.GetReasons(WithExtent(convolve({1, 8, 8, 16}, {}), Dimensions::H, 7)),
            "invalid padding height: (T:0, R:0, B:0, L:0)\n");
  // There are 6 x 6 windows, but the result has 5 rows and 5 columns.
  EXPECT_EQ(g.GetReasons(WithExtent(WithExtent(convolve({1, 8, 8, 16}, {}), Dimensions::H, 5),
                                    Dimensions::W, 5)),
            "invalid padding height: (T:0, R:0, B:0, L:0)\n"
            "invalid padding width: (T:0, R:0, B:0, L:0)\n");
  // No 3-D convolution is supported. The log also has its parameters.
  EXPECT_EQ(g.GetReasons(Make<Conv3DLayer>(g, {1, 4, 4, 4, 2}, {1, 4, 4, 4, 2},
                                           {g.MakeConstant({2, 1, 1, 1, 2}), g.MakeConstant({2})},
                                           NNSize3D{1, 2, 3}, NNPadding3D{1, 2, 3, 4, 5, 6},
                                           NNSize3D{1, 1, 1})),
            "Unsupported operation\npadding = 1 2 3 4 5 6\nStride depth = 1 2 3\n"
            "Dilation depth = 1 1 1\n");

  // The network computes the weights. Besides, their 8 channels only take 16 bytes, and not a
  // multiple of 32.
  Trial old(kHalf, k17);
  EXPECT_EQ(old.GetReasons(WithInput(Convolve<Conv2DLayer>(old, {1, 8, 8, 8}, 16, {}), kFilter,
                                     old.AddInput({16, 3, 3, 8}))),
            "Dynamic wieght of Conv2D is only supported by ZUNA 2.0 and later\n"
            "dynamic filter channel should be 32-bytes aligned\n");

  // The result of an 8-bit convolution can be in half precision, but its bias can't.
  Trial bytes(kUInt8, k20);
  Tensor* result = Convolve<Conv2DLayer>(bytes, {1, 8, 8, 16}, 16, {});
  result->shape = Shape(kHalf, result->shape);
  EXPECT_EQ(bytes.GetReasons(result), "");
  EXPECT_EQ(bytes.GetReasons(WithInput(result, kBias, g.MakeConstant({16}))),
            "bias should not be floating-point when the input is not\n");
}

// Each input channel of a depthwise convolution makes the same number of outputs: the multiplier.
TEST(RefusalReasons, AreGivenForDepthwiseConvolutions) {
  Trial g(kHalf, k20), bytes(kUInt8, k20);
  // Returns why a convolution from `from` channels to `to` channels is refused.
  const auto convolve = [](Trial& graph, uint32_t from, uint32_t to, const Window& window) {
    return graph.GetReasons(Convolve<DepthwiseConv2DLayer>(graph, {1, 30, 30, from}, to, window));
  };
  // The window of 2 x 2 pixels must not move further than its own size.
  EXPECT_EQ(convolve(g, 16, 16, {2, 2, {3, 3}}), "stride height (3)\nstride width (3)\n");
  // A multiplier must be 1 or a multiple of 16. This one is 24, and the remainder is 8.
  EXPECT_EQ(convolve(g, 2, 48, {}), "multiplier must 16x (8)\n");
  // But with a single input channel, the layer runs as a plain convolution.
  EXPECT_EQ(convolve(g, 1, 24, {}), "");
  // A multiplier must also be below 256 in half precision, and below 128 with 8 bits.
  EXPECT_EQ(convolve(g, 2, 256, {}), "");
  EXPECT_EQ(convolve(g, 2, 512, {}), "invalid multiplier (256)\n");
  EXPECT_EQ(convolve(bytes, 2, 256, {}), "invalid multiplier (128)\n");
}

// The windows of the layer that TransposeConv2D makes have 3 x 3 pixels and a stride of 2. They
// compute 8 rows. The result may have one row more, but not two: those would take another window.
TEST(RefusalReasons, AreGivenForTransposedConvolutions) {
  constexpr char kInvalid[] = "invalid padding height: (T:0, R:1, B:1, L:0)\n";
  Trial g(kHalf, k20);
  const std::pair<uint32_t, std::string> cases[] = {
      {7, kInvalid}, {8, ""}, {9, ""}, {10, kInvalid}};
  for (const auto& [rows, reasons] : cases) {
    EXPECT_EQ(g.GetReasons(WithExtent(TransposeConv2D(g), Dimensions::H, rows)), reasons) << rows;
  }
  EXPECT_EQ(g.GetReasons(WithInput(TransposeConv2D(g), kFilter, g.AddInput({16, 3, 3, 8}))),
            "Doesn't support dynamic weight for TransposeConv2DLayer\n");

  // Padding as large as the window would cut off everything that the outermost pixels make.
  const std::tuple<NNPadding, const char*, const char*> sides[] = {
      {{.top = 3}, "top", "height"},
      {{.right = 3}, "right", "width"},
      {{.bottom = 3}, "bottom", "height"},
      {{.left = 3}, "left", "width"}};
  for (const auto& [padding, side, extent] : sides) {
    Tensor* result = TransposeConv2D(g);
    result->GetProducer()->As<TransposeConv2DLayer>()->padding = padding;
    EXPECT_THAT(g.GetReasons(result),
                testing::HasSubstr(fmt::format(
                    "The number of {} padding should be smaller than filter {}.", side, extent)));
  }
}

// Inputs and weights must fit the buffers. Older generations also need more than 4 channels, unless
// there are 1, 2, 4 or 8 rows.
TEST(RefusalReasons, AreGivenForFullyConnectedLayers) {
  Trial oldest(kHalf, k15), old(kHalf, k17), g(kHalf, k20);
  // Returns why a fully connected layer is refused. `weights` has the numbers of outputs and
  // inputs.
  const auto connect = [](Trial& graph, const Dimensions& input, const Dimensions& weights) {
    Tensor* x = graph.AddInput(input);
    Tensor* filter = graph.context.CreateFilledConstant(graph.Type(weights), 1);
    const uint32_t rows = input.GetNumElements() / weights[1];
    return graph.GetReasons(graph.Add<FullyConnectedLayer>(
        graph.Type({rows, weights[0]}), {x, filter, graph.MakeBias(x, filter, weights[0])}));
  };
  EXPECT_EQ(connect(g, {8, 256}, {64, 256}), "");
  // No rewrite makes this layer smaller, and no tiles of it fit.
  EXPECT_EQ(connect(g, {8, 256}, {20000, 256}), "cannot fit on internal buffers\n");
  // The accelerator would have to read 5 pixels of 6 channels as a pixel of 30 channels. It can't,
  // since there can be padding between pixels unless their channels are a multiple of 16.
  EXPECT_EQ(connect(g, {2, 5, 6}, {16, 30}),
            "FC input reshaping is not compatible with ZUNA channel enlarging\n");
  // A layer with 3 rows and 4 channels: only older generations refuse it.
  EXPECT_EQ(connect(g, {3, 4}, {16, 4}), "");
  EXPECT_EQ(connect(old, {3, 4}, {16, 4}),
            "FullyConnectedLayer requires input/filter/output channel > 4 if batch not in "
            "{1,2,4,8}. Got input channel: 4, filter channel: 4, output channel: 16\n");
  // For ZUNA 1.5, a pass adds a channel later. There must be fewer than 65,536 even then.
  EXPECT_EQ(connect(oldest, {1, 65534}, {5, 65534}), "");
  EXPECT_EQ(connect(oldest, {1, 65535}, {5, 65535}),
            "Filter channel size should be smaller than 65536.\n");
}

// The accelerator can move a window of up to 8 x 8 pixels over an image, or cover the whole image
// with a single window. Each window must read at least one pixel of the image, and the result can't
// have more pixels than there are windows.
TEST(RefusalReasons, AreGivenForPools) {
  Trial g(kHalf, k20), bytes(kUInt8, k20);
  // With a stride of 4, the window of 3 x 3 pixels would skip pixels.
  EXPECT_EQ(g.GetReasons(Pool<AvgPool2DLayer>(g, {1, 12, 12, 8}, {3, 3, {4, 4}})),
            "filter size or stride is not valid\n");
  // Several pools with smaller windows could replace this one, but only with a stride of 1.
  EXPECT_EQ(g.GetReasons(Pool<MaxPool2DLayer>(g, {1, 40, 40, 8}, {16, 16, {2, 2}})),
            "stride height should be 1 due to large filter (2)\n"
            "stride width should be 1 due to large filter (2)\n");
  EXPECT_EQ(g.GetReasons(Pool<AvgPool2DLayer>(g, {1, 8, 8, 8}, {1, 1, {1, 1}, {1, 0, 0, 0}})),
            "1x1 pooling should not have padding\n");
  // The first window would read nothing but padding.
  EXPECT_EQ(g.GetReasons(Pool<MaxPool2DLayer>(g, {1, 8, 8, 8}, {2, 2, {1, 1}, {2, 0, 0, 0}})),
            "invalid padding height: (T:2, R:0, B:0, L:0)\n");
  // One image can't become three.
  EXPECT_EQ(
      g.GetReasons(WithExtent(Pool<MaxPool2DLayer>(g, {1, 8, 8, 8}, {2, 2}), Dimensions::N, 3)),
      "the shape of the output should be <1 x 7 x 7 x 8>, but is <3 x 7 x 7 x 8>\n");
  // With a stride of 2, the volume has room for 2 windows along its depth of 4, but the result has
  // a depth of 4.
  EXPECT_EQ(g.GetReasons(Make<MaxPool3DLayer>(g, {1, 4, 8, 8, 3}, {1, 4, 4, 4, 3}, {},
                                              NNSize3D{2, 2, 2}, NNSize3D{2, 2, 2}, NNPadding3D{})),
            "invalid padding depth: (Front:0, Back:0, T:0, R:0, B:0, L:0)\n");
  // The window of an L2 pool that covers the whole image can have up to 1,024 pixels: 32 x 32.
  EXPECT_EQ(bytes.GetReasons(Pool<L2Pool2DLayer>(bytes, {1, 32, 32, 8}, {32, 32})), "");
  EXPECT_EQ(bytes.GetReasons(Pool<L2Pool2DLayer>(bytes, {1, 40, 40, 8}, {40, 40})),
            "filter size or stride is not valid\n");
  // The last window of each row would read nothing but padding.
  EXPECT_EQ(
      bytes.GetReasons(Pool<L2Pool2DLayer>(bytes, {1, 8, 8, 8}, {2, 2, {1, 1}, {0, 2, 0, 0}})),
      "invalid padding width: (T:0, R:2, B:0, L:0)\n");
}

// Reductions run as pools, and a softmax runs along the last axis only.
TEST(RefusalReasons, AreGivenForReductions) {
  Trial g(kHalf, k20), bytes(kUInt8, k20);
  // Returns why a reduction along `axes` is refused. Negative axes count from the last one.
  const auto reduce = [&]<typename T>(std::type_identity<T>, const Dimensions& from,
                                      const Dimensions& to, const std::vector<int32_t>& axes) {
    return g.GetReasons(Make<T>(g, from, to, {g.MakeInts(axes)}, false));
  };
  constexpr std::type_identity<ReduceMaxLayer> max;
  EXPECT_EQ(reduce(max, {1, 8, 8, 16}, {1, 16}, {-3, -2}), "");
  EXPECT_EQ(reduce(max, {1, 8, 8, 16}, {1, 8}, {-3, -2}),
            "the shape of the output should be <1 x 16>, but is <1 x 8>\n");
  // The axes before the reduced one become the batch of a pool, which would be 1 * 16 * 32 = 512.
  EXPECT_EQ(reduce(max, {1, 16, 32, 8}, {1, 16, 32}, {3}),
            "The size before reduced axis 3 cannot exceed 255\n");
  // This mean is along the height alone, and no average pool replaces it.
  EXPECT_EQ(reduce(std::type_identity<MeanLayer>(), {1, 8, 8, 16}, {1, 8, 16}, {1}),
            "This Mean cannot be mapped to AvgPooling.\n"
            "Support axis on height and width, [1, 2] with 4D input.\n"
            "Support axis on channel, [3] with 4D input.\n");
  // A pool can't cover 600 * 500 = 300,000 pixels.
  EXPECT_EQ(bytes.GetReasons(Make<MeanLayer>(bytes, {1, 600, 500, 1}, {1, 1, 1, 1},
                                             {bytes.MakeInts({1, 2})}, true)),
            "The H * W should be less than 262144.\n");

  // The last two arguments of a softmax are its factor `beta` and its axis.
  EXPECT_EQ(g.GetReasons(Make<SoftMaxLayer>(g, {4, 10}, {4, 10}, {}, 1.0f, 0u)),
            "softmax axis  (0)\n");
  EXPECT_EQ(g.GetReasons(Make<SoftMaxLayer>(g, {256, 256, 2}, {256, 256, 2}, {}, 1.0f, 2u)),
            "Cannot support the input of which N * H * W is greater than 65535. "
            "Got <256 x 256 x 2>.\n");
}

// Operands need shapes that go together, exponents must be whole numbers, and older generations
// divide by constants only.
TEST(RefusalReasons, AreGivenForElementWiseLayers) {
  Trial old(kHalf, k17), g(kHalf, k20);
  // Returns why a power with this exponent is refused.
  const auto raise = [](Trial& graph, float exponent) {
    Tensor* constant = graph.MakeConstant(Shape(kHalf, {1}), [&](size_t) { return exponent; });
    return graph.GetReasons(Make<PowLayer>(graph, {2, 8}, {2, 8}, {constant}));
  };
  EXPECT_EQ(raise(g, 2.5f), "ZUNA only accepts integer exponent.\n");
  EXPECT_EQ(raise(g, -1), "");
  EXPECT_EQ(raise(old, -1), "Cannot support exp < 0. Now got -1\n");
  // Both the operand and the result have a batch of 256. The constant exponent isn't a whole
  // number.
  EXPECT_EQ(g.GetReasons(Make<PowLayer>(g, {256, 4, 4, 8}, {256, 4, 4, 8}, {g.MakeConstant({1})})),
            "batch size should be smaller than 256\nbatch size should be smaller than 256\n"
            "ZUNA only accepts integer exponent.\n");
  EXPECT_EQ(old.GetReasons(Combine<ElementWiseDivLayer>(old, {2, 4, 8}, {2, 4, 8})),
            "input2 should be a constant tensor\n");
  // Neither operand can be repeated to the extents of the other one.
  EXPECT_EQ(g.GetReasons(Combine<ElementWiseMulLayer>(g, {2, 1, 4}, {1, 3, 4})),
            "Dimensions of input1 and input2 should be equal or compatible.\n");
  EXPECT_EQ(g.GetReasons(WithExtent(Combine<ElementWiseAddLayer>(g, {1, 8, 8, 16}, {16}),
                                    Dimensions::H, 100)),
            "the shape of the output should be <1 x 8 x 8 x 16>, but is <1 x 100 x 8 x 16>\n");
  EXPECT_EQ(g.GetReasons(Make<GatherLayer>(g, {4}, {4}, {g.MakeInts({0})}, 0u)),
            "unsupported operation\n");
  EXPECT_EQ(g.GetReasons(Make<ReLULayer>(g, {1, 1, 1, 1, 4}, {1, 1, 1, 1, 4})),
            "the rank of shape should be in range [0, 4]\n");
}

// Scales of 0 are impossible, and the scales of operand and result must not be too far apart.
TEST(RefusalReasons, AreGivenForScales) {
  Trial g(kUInt8, k20);
  // Returns an input with this scale. A result has the scale of the first operand if no other is
  // given.
  const auto tensor = [&](float scale) { return g.AddInput({kUInt8, {4, 8}, scale}); };
  EXPECT_EQ(g.GetReasons(g.Add<ReLULayer>({tensor(0)})), "Scale or zero point is impossible\n");
  // The scale of the operand is 1,000 times that of the result.
  EXPECT_EQ(g.GetReasons(g.Add<TanhLayer>(Shape(kUInt8, {4, 8}, 0.001f), {tensor(1)})),
            "The output scales of TanH is too small. (inScale / outScale) should < 842\n");
  EXPECT_EQ(g.GetReasons(g.Add<ElementWiseAddLayer>({tensor(1), tensor(1)})), "");
  // To add the operands, one must be shifted by 32 bits more than the other, and 31 are the most.
  EXPECT_EQ(g.GetReasons(g.Add<ElementWiseAddLayer>({tensor(0x1p20f), tensor(0x1p-12f)})),
            "Quantization scale settings violate ZUNA constraint.\n");
  EXPECT_EQ(g.GetReasons(g.Add<RequantizeLayer>({DataType::Int8Asymmetric, {4, 8}}, {tensor(1)})),
            "RequantizeLayer doesn't support UInt8 -> Int8, or Int8 -> UInt8\n");
}

// Products are multiplied by input scale * input scale / output scale. With 16 bits that must be
// below 1, also after rounding.
TEST(RefusalReasons, AreGivenForProductsWith16Bits) {
  Trial g(DataType::Int16Symmetric, k20);
  Tensor* x = g.AddInput({g.type, {4, 8}, 0.1f});
  // Returns why x * x is refused if the result has this scale.
  const auto getReasons = [&](float scale) {
    return g.GetReasons(g.Add<ElementWiseMulLayer>({g.type, {4, 8}, scale}, {x, x}));
  };
  // First, the factor is 1, and then 0.01 / 0.011.
  EXPECT_EQ(getReasons(0.1f * 0.1f), "Quantization scale settings violate ZUNA constraint.\n");
  EXPECT_EQ(getReasons(0.011f), "");
}

// The element-wise stage multiplies 16-bit numbers by less than 4,096. So the steps of a result
// must not be 4,096 times finer than those of an operand.
TEST(RefusalReasons, AreGivenForResultsInMuchFinerSteps) {
  constexpr float kStep = 0x1p-15f;
  for (const auto target : {k17, k20}) {
    Trial g(DataType::Int16Symmetric, target);
    const auto type = [&](const Dimensions& dims, float scale) {
      return Shape(g.type, dims, scale);
    };
    // `factor` is the scale of `x`, divided by that of the result. Only 4000 is below the limit.
    for (const float factor : {4000, 4100}) {
      const std::string reason =
          factor < 4096 ? "" : "Quantization scale settings violate ZUNA constraint.\n";
      Tensor* x = g.AddInput(type({1, 4, 4, 8}, factor * kStep));
      const Shape same = type(x->shape, kStep), joined = type({1, 4, 4, 16}, kStep);
      EXPECT_EQ(g.GetReasons(g.Add<ReLULayer>(same, {x})), reason);
      EXPECT_EQ(g.GetReasons(g.Add<NegLayer>(same, {x})), reason);
      if (target == k20) {  // older ones have no squares
        Tensor* root = g.AddInput(type(x->shape, std::sqrt(factor * kStep)));
        EXPECT_EQ(g.GetReasons(g.Add<SquareLayer>(same, {root})), reason);
      }
      EXPECT_EQ(g.GetReasons(g.Add<ElementWiseMaxLayer>(same, {g.AddInput(same), x})), reason);
      Tensor* row = g.AddInput(type({1, 1, 1, 8}, factor * kStep));
      EXPECT_EQ(g.GetReasons(g.Add<ElementWiseMaxLayer>(same, {g.AddInput(same), row})), reason);
      EXPECT_EQ(g.GetReasons(g.Add<ConcatLayer>(joined, {g.AddInput(same), x}, 3u)), reason);
      EXPECT_EQ(g.GetReasons(g.Add<MaxPool2DLayer>(type({1, 2, 2, 8}, kStep), {x}, NNSize{2, 2},
                                                   NNSize{2, 2}, NNPadding{})),
                reason);
      // A sigmoid is looked up in a table, and needs no factor.
      EXPECT_EQ(g.GetReasons(g.Add<SigmoidLayer>(same, {x})), "");
    }
  }
}

// The result must have the shape that follows from the operands, and only some axes can be changed.
TEST(RefusalReasons, AreGivenForLayersThatMoveData) {
  Trial old(kHalf, k17), g(kHalf, k20);
  // One row and one column of padding on each side make 10 x 10 pixels of 8 x 8.
  EXPECT_EQ(g.GetReasons(Make<PadLayer>(g, {1, 8, 8, 16}, {1, 100, 100, 16},
                                        {g.MakePairs({0, 0, 1, 1, 1, 1, 0, 0})})),
            "the shape of the output should be <1 x 10 x 10 x 16>, but is <1 x 100 x 100 x 16>\n");
  // The strides aren't constant, so the extents of the result aren't known.
  EXPECT_EQ(g.GetReasons(Make<StridedSliceLayer>(
                g, {8, 8}, {4, 8}, {g.MakeInts({0, 0}), g.AddInput({DataType::Int32, {2}})})),
            "the shape of the output does not follow from the inputs\n"
            "StridedSliceLayer: shape derivation without const stride is unsupported.\n");
  // The batch and the channels are padded, and each gives the same reason.
  EXPECT_EQ(g.GetReasons(Make<MirrorPadLayer>(g, {4, 4, 4, 8}, {5, 4, 4, 9},
                                              {g.MakePairs({1, 0, 0, 0, 0, 0, 0, 1})},
                                              MirrorPadMode::kReflect)),
            "Only support MirrorPad on height and width direction\n"
            "Only support MirrorPad on height and width direction\n");
  // Tensors with one channel lie in memory in another way than those with 2 to 4 channels. Older
  // generations can't change that.
  EXPECT_EQ(old.GetReasons(Make<ReshapeLayer>(old, {1, 8, 8, 3}, {1, 8, 24, 1})),
            "Small input channel (<=4) reshape that changes data format.\n");
  EXPECT_EQ(g.GetReasons(Make<ReshapeLayer>(g, {1, 8, 8, 3}, {1, 8, 24, 1})), "");
  // Two images of 32,768 rows have one row more than a command can count.
  EXPECT_EQ(g.GetReasons(Make<ReshapeLayer>(g, {2, 32768, 1, 2}, {1, 32768, 1, 4})),
            "reshape op batch * height size (65536)\n"
            "Cannot support the Reshape of which dimension may exceed 65535\n");
  EXPECT_EQ(g.GetReasons(Make<ResizeLayer>(g, {1, 2, 9000, 8}, {1, 4, 9000, 8}, {},
                                           ResizeMode::kBilinear, /*alignCorners=*/false,
                                           /*halfPixelCenters=*/true)),
            "HalfPixelCenters is unsupported.\n"
            "input width cannot be greater than 8192 (9000)\n");
  // The result has a dynamic batch, although the input has a single image.
  EXPECT_EQ(g.GetReasons(Make<ResizeLayer>(g, {1, 8, 8, 16}, {kDynamic, 4, 4, 16}, {},
                                           ResizeMode::kBilinear, /*alignCorners=*/false,
                                           /*halfPixelCenters=*/false)),
            "the shape of the output should be <1 x 4 x 4 x 16>, but is <? x 4 x 4 x 16>\n");
}

// Some transposes end in a reshape, which takes up to 65,535 rows in all images together. Commands
// count up to 255 images.
TEST(RefusalReasons, AreGivenForTransposesAndPacksWithTooManyRowsOrImages) {
  Trial g(kHalf, k20);
  // Returns why a transpose is refused. `order` has the axes of the input in the order of the
  // result.
  const auto transpose = [&](const Dimensions& from, const std::vector<int32_t>& order) {
    Dimensions to;
    for (int32_t axis : order) to.push_back(from[axis]);
    return g.GetReasons(Make<TransposeLayer>(g, from, to, {g.MakeInts(order)}));
  };

  // The images of these results have 255 * 258 = 65,790 or 15 * 4386 = 65,790 rows together.
  constexpr char kTooMany[] = "reshape op batch * height size (65790)\n";
  EXPECT_EQ(transpose({1, 255, 258, 2}, {1, 2, 0, 3}), kTooMany);
  EXPECT_EQ(transpose({1, 255, 258, 8}, {2, 1, 3, 0}), kTooMany);
  EXPECT_EQ(transpose({1, 1, 4386, 15}, {3, 2, 1, 0}), kTooMany);
  EXPECT_EQ(transpose({1, 255, 258, 7}, {2, 1, 0, 3}), kTooMany);
  // Unlike the case before, each pixel has at least 16 bytes. Then this order has no such limit.
  EXPECT_EQ(transpose({1, 255, 258, 8}, {2, 1, 0, 3}), "");
  // 255 * 257 = 65,535 rows are allowed.
  EXPECT_EQ(transpose({1, 255, 257, 2}, {1, 2, 0, 3}), "");
  // The limit is only for transposes of a single image.
  EXPECT_EQ(transpose({2, 255, 258, 2}, {1, 2, 0, 3}), "");

  // Returns why a layer that joins so many images to a batch is refused.
  const auto pack = [&](uint32_t images) {
    Tensor* x = g.AddInput({4, 4, 8});
    return g.GetReasons(
        g.Add<PackLayer>(g.Type({images, 4, 4, 8}), std::vector<Tensor*>(images, x), 0u));
  };
  EXPECT_EQ(pack(255), "");
  EXPECT_EQ(pack(256), "batch size should be smaller than 256\n");
}

// A result with few channels is fine for the caller, but some layers can't read it.
TEST(RefusalReasons, AreGivenForDepthToSpaceWithFewChannels) {
  Trial old(kHalf, k17), g(kHalf, k20);

  // On older generations, no other layer on the accelerator may read a result with 2 channels. It
  // can still be an output of the network.
  Tensor* x = Make<DepthToSpaceLayer>(old, {1, 4, 4, 8}, {1, 8, 8, 2}, {}, /*blockSize=*/2);
  old.AddOutput(x);
  EXPECT_EQ(old.GetReasons(x), "");
  old.Add<ReLULayer>({x});
  EXPECT_EQ(old.GetReasons(x), "Output channel size should be larger than or equal to 4.\n");

  // On ZUNA 2.0, a convolution can't read a result with a single channel.
  x = Make<DepthToSpaceLayer>(g, {1, 4, 4, 4}, {1, 8, 8, 1}, {}, /*blockSize=*/2);
  EXPECT_EQ(g.GetReasons(x), "");
  g.Convolve<Conv2DLayer>(x, 16, Window{});
  EXPECT_EQ(g.GetReasons(x),
            "DepthToSpaceLayer with OC=1, and one of the users is Convolution-family op\n");
}

// A box must lie in an image that exists, and end behind its beginning.
TEST(RefusalReasons, AreGivenForCrops) {
  Trial g(kHalf, k20);
  // Returns why a layer is refused that cuts `box` out of one of two images. A box has the numbers
  // y1, x1, y2 and x2, as fractions of the image's height and width.
  const auto crop = [&](const std::vector<float>& box, int32_t image) {
    Tensor* boxes = g.context.CreateConstant<float>({DataType::Float32, {1, 4}}, box);
    return g.GetReasons(Make<CropAndResizeLayer>(g, {2, 8, 8, 16}, {1, 8, 8, 16},
                                                 {boxes, g.MakeInts({image})}, 0.0f,
                                                 ResizeMode::kBilinear));
  };
  EXPECT_EQ(crop({0, 0, 1, 1}, 1), "");
  EXPECT_EQ(crop({0.5, 0.2, 0.4, 0.9}, 1), "Y2 must be larger than Y1 (boxId=0)\n");
  EXPECT_EQ(crop({0, 0, 1, 1}, 2), "Box index must be in the range [0, 2) (boxId=0)\n");

  // The layout of the image in memory decides in which blocks the engines can work. One of these
  // boxes only has tiles with blocks of 16 channels, and the other one with blocks of 4 channels.
  const auto shrink = [&](const std::vector<float>& boxes) {
    const uint32_t count = boxes.size() / 4;
    Tensor* edges = g.context.CreateConstant<float>({DataType::Float32, {count, 4}}, boxes);
    return g.GetReasons(Make<CropAndResizeLayer>(
        g, {1, 2000, 2000, 3}, {count, 300, 300, 3},
        {edges, g.MakeInts(std::vector<int32_t>(count))}, 0.0f, ResizeMode::kBilinear));
  };
  EXPECT_EQ(shrink({0, 0, 0.9, 0.8}), "");
  EXPECT_EQ(shrink({0, 0, 0.6, 1}), "");
  EXPECT_EQ(shrink({0, 0, 0.9, 0.8, 0, 0, 0.6, 1}), "cannot fit on internal buffers\n");

  // ZUNA 1.5 always reads up to the next pixel, and finds no tiles for some boxes because of that.
  // One of them is enough to refuse the layer.
  Trial first(kHalf, TargetId::ZUNA_1_5);
  // Both boxes begin in the upper left corner and have the full height. `end` and `otherEnd` say
  // where they end on the right.
  const auto cropTwice = [&](float end, float otherEnd) {
    Tensor* boxes = first.context.CreateConstant<float>({DataType::Float32, {2, 4}},
                                                        {0, 0, 1, end, 0, 0, 1, otherEnd});
    return first.GetReasons(Make<CropAndResizeLayer>(first, {1, 11, 11, 16}, {2, 8, 8, 16},
                                                     {boxes, first.MakeInts({0, 0})}, 0.0f,
                                                     ResizeMode::kBilinear));
  };
  EXPECT_EQ(cropTwice(0.7f, 0.7f), "");
  EXPECT_THAT(cropTwice(0.7f, 0.75f), testing::StartsWith("Can't find a valid tile.\n"));
}

// A convolution converts between integers and floats. Many channels become fewer ones with more
// columns beforehand, but not these, since their numbers are prime.
TEST(RefusalReasons, AreGivenForConversionsWithManyChannels) {
  Trial g(kHalf, k20);
  const auto convert = [&]<typename T>(DataType from, DataType to, uint32_t channels) {
    const auto type = [&](DataType element) { return Shape(element, {1, channels}, 1.0f / 64, 0); };
    return g.GetReasons(
        GraphBuilder(g.graph).Create<T>(type(to), g.AddInput(type(from)))->GetOutput());
  };
  const auto quantize = [&](uint32_t channels) {
    return convert.operator()<QuantizeLayer>(kHalf, kUInt8, channels);
  };
  const auto dequantize = [&](uint32_t channels) {
    return convert.operator()<DequantizeLayer>(kUInt8, kHalf, channels);
  };
  EXPECT_EQ(quantize(2557), "");
  EXPECT_THAT(quantize(3001), testing::HasSubstr("it converts 3001 channels, which don't fit"));
  EXPECT_EQ(dequantize(3001), "");
  EXPECT_THAT(dequantize(65521), testing::HasSubstr("it converts 65521 channels"));
}

// Only the batch can be dynamic, and not for every kind of layer.
TEST(RefusalReasons, AreGivenForDynamicExtents) {
  Trial g(kHalf, k20);
  EXPECT_EQ(g.GetReasons(g.Add<ReLULayer>({g.AddInput({1, 8, 8, 16})})), "");
  // From here on, the network has an input with a dynamic batch.
  Tensor* x = g.AddInput({kDynamic, 8, 8, 16});
  EXPECT_EQ(g.GetReasons(g.Add<ReLULayer>({x})), "");
  EXPECT_EQ(g.GetReasons(g.Add<ReLULayer>({g.AddInput({kDynamic, 10})})), "");
  // Here and in the next case, result and operand are both dynamic, and each gives its reason.
  EXPECT_EQ(g.GetReasons(g.Add<AbsLayer>({x})),
            "Dynamic shape not supported.\nDynamic shape not supported.\n");
  EXPECT_EQ(g.GetReasons(g.Add<ReLULayer>({g.AddInput({kDynamic, kDynamic})})),
            "Only support dynamic batch forReLULayer\nOnly support dynamic batch forReLULayer\n");
  // Once the batch is known, the runtime writes it into all commands. It can't tell that this one
  // has its own.
  EXPECT_EQ(g.GetReasons(g.Add<ReLULayer>({g.AddInput({1, 8, 8, 16})})),
            "fixed batch in a network with dynamic batch\n");
  // Each image must make one row of the result. With 3 x 16 elements it would make three.
  const auto connect = [&](const Dimensions& dims) {
    Tensor *input = g.AddInput(dims), *weights = g.MakeConstant({8, 16});
    return g.GetReasons(g.Add<FullyConnectedLayer>(
        g.Type({kDynamic, 8}), {input, weights, g.MakeBias(input, weights, 8)}));
  };
  EXPECT_EQ(connect({kDynamic, 1, 1, 16}), "");
  EXPECT_EQ(connect({kDynamic, 3, 1, 16}), "pictures of an open batch should have 16 elements\n");
  EXPECT_EQ(connect({3, 16}), "input and result should both have an open batch, or neither\n");
}

// Constants can have types that the accelerator doesn't compute with, but not booleans.
TEST(SupportedTypes, ConstantBooleansAreRefused) {
  Trial g(DataType::UInt8Asymmetric, k20);
  Tensor* const flags = g.context.CreateFilledConstant({DataType::Boolean, {1, 8, 8, 16}}, 1);
  EXPECT_EQ(g.GetReasons(g.Add<TanhLayer>(g.Type({1, 8, 8, 16}), {flags})),
            "cannot support Boolean input\n");
}

// `relaxFp32` allows to compute 32-bit floats in half precision.
TEST(SupportedTypes, FloatsNeedPermissionForHalfPrecision) {
  Trial g(DataType::Float32, k20);
  const Tensor* result = g.Add<ReLULayer>({g.AddInput({1, 8, 8, 16})});
  EXPECT_EQ(g.GetReasons(result), "cannot support Float32 input\ncannot support Float32 output\n");
  g.options.relaxFp32 = true;
  EXPECT_EQ(g.GetReasons(result), "");
}

// Tools read these masks of types, so their bits must stay.
TEST(SupportedTypes, EachTypeHasABit) {
  const std::pair<DataType, int> bits[] = {
      {DataType::Boolean, 1},          {DataType::Int4, 2},    {DataType::Int8Asymmetric, 6},
      {DataType::Int8Symmetric, 7},    {DataType::Int64, 17},  {DataType::Int16Symmetric, 13},
      {DataType::UInt8Asymmetric, 23}, {DataType::UInt64, 30}, {DataType::Float16, 31},
      {DataType::DLFloat16, 35}};
  for (const auto& [type, bit] : bits) EXPECT_EQ(GetTypeMask(type), uint64_t{1} << bit) << type;
  for (DataType type : {DataType::Raw, DataType::UInt8Symmetric, Asymmetric(DataType::UInt64)}) {
    EXPECT_EQ(GetTypeMask(type), 0) << type;
  }

  // The table has a mask for each kind of layer. ZUNA 1.5 runs convolutions of Int8Symmetric,
  // Int16Symmetric, UInt8Asymmetric and Float16.
  const compiler::SupportOverview& table = GetOperationSupportTable(TargetId::ZUNA_1_5);
  EXPECT_EQ(table.typeMasks.size(), 133);
  EXPECT_EQ(table.typeMasks[int(LayerKind::Conv2DLayer)],
            uint64_t{1} << 7 | uint64_t{1} << 13 | uint64_t{1} << 23 | uint64_t{1} << 31);
}

}  // namespace
}  // namespace quiren::zuna::V1_X
