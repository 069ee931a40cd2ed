#include "tests/support/ZunaConversion.h"
#include "tests/support/ZunaSupport.h"

// Which layers ZUNA 3.0 refuses and why, and which layers take the place of others.

namespace quiren::zuna::V3_0 {
namespace {

using namespace qir;
using namespace test::zuna_layers;
using test::ZunaGraph;

constexpr auto kHalf = DataType::Float16, kByte = DataType::Int8Symmetric,
               kWide = DataType::Int16Symmetric;

// A graph for ZUNA 3.0. Tests add layers to it, and ask what becomes of them.
class Trial : public ZunaGraph {
 public:
  explicit Trial(DataType elementType) : ZunaGraph(elementType, compiler::TargetId::ZUNA_3_0) {}

  // Returns why ZUNA 3.0 refuses the layer that computes `result`, one reason a line, or an empty
  // string if it takes the layer.
  std::string GetReasons(const Tensor* result) {
    const Layer* layer = result->GetProducer();
    const auto checker = test::CheckZunaSupport(*this);
    size_t position = 0;
    for (const Layer& other : graph) {
      if (&other == layer) break;
      ++position;
    }
    std::string text = checker->GetMessages().at(position);
    const std::string prefix = " ├ ZUNA: ";
    for (size_t i; (i = text.find(prefix)) != std::string::npos;) text.erase(i, prefix.size());
    return text;
  }

  // Returns the kinds of layers that take the place of the one that computes `result`: an empty
  // string if it runs as it is, "nothing" if it can't run.
  std::string Expand(const Tensor* result) {
    const auto expansion = V3_0::Legalize(context, *result->GetProducer(), options, questions);
    if (!expansion) return "nothing";
    std::string kinds;
    for (const Layer& layer : expansion->layers) kinds += std::string(layer.GetKindName()) + " ";
    return kinds;
  }
};

// Most of these convolutions break a limit, and the reasons say which one. For example, windows can
// have up to 25 rows and columns with stride 1.
TEST(SupportReasons, NameTheLimitsOfConvolutions) {
  Trial bytes(kByte), wide(kWide), half(kHalf);
  const auto convolve = [](Trial& g, const Dimensions& image, const ZunaGraph::Window& window) {
    Tensor* result = Convolve<Conv2DLayer>(g, image, /*channels=*/16, window);
    // Give integer results a finer scale. Otherwise, sums over so many inputs would have to be
    // shifted by more bits than the engine can, which is another reason to refuse a layer.
    result->shape.quant = QuantInfo(result->shape.GetScale() / 16);
    return g.GetReasons(result);
  };
  EXPECT_EQ(convolve(bytes, {1, 1, 1, 8195}, {1, 1}),
            "input channel should be less than or equal to 8194\n");
  EXPECT_EQ(convolve(wide, {1, 1, 1, 4096}, {1, 1}),
            "input channel should be less than or equal to 4095\n");
  EXPECT_EQ(convolve(half, {1, 30, 30, 8}, {27, 27}), "filter height (27)\nfilter width (27)\n");
  EXPECT_EQ(convolve(half, {1, 30, 30, 8}, {.height = 5, .width = 5, .stride = {2, 2}}), "");
  EXPECT_EQ(convolve(half, {1, 30, 30, 8}, {.stride = {2, 2}, .dilation = {2, 2}}),
            "stride height should be 1 (2)\nstride width should be 1 (2)\n");

  // The store engine can interleave the pixels of a dilated convolution for one image, but not for
  // a batch. That takes a plain convolution for each phase. With dilation 2, there are 2 x 2
  // phases: one for the pixels in even rows and columns, for example.
  const auto dilate = [&](uint32_t batch) {
    return half.Expand(
        Convolve<Conv2DLayer>(half, {batch, 8, 8, 8}, /*channels=*/8, {.dilation = {2, 2}}));
  };
  EXPECT_EQ(dilate(/*batch=*/1), "");
  EXPECT_EQ(dilate(/*batch=*/2),
            "LoadLayer Conv2DLayer LoadLayer Conv2DLayer LoadLayer Conv2DLayer LoadLayer "
            "Conv2DLayer StoreLayer ");

  // To bring sums to the scale of the result, the engine multiplies them by an integer of 31 bits,
  // and shifts them by at most 42 bits. So the scale of the result can be up to 2^12 = 4096 times
  // as large as that of the sums, which is also the scale of the bias.
  Tensor* result = Convolve<Conv2DLayer>(bytes, {1, 4, 4, 8}, /*channels=*/8, {});
  const float scaleOfSums = result->GetProducer()->GetInput(2)->shape.GetScale();
  result->shape.quant = QuantInfo(scaleOfSums * 4000);
  EXPECT_EQ(bytes.GetReasons(result), "");
  result->shape.quant = QuantInfo(scaleOfSums * 4200);
  EXPECT_EQ(bytes.GetReasons(result), "Unsupported quantization parameters.\n");

  // The extents of the result must match the windows.
  result = Convolve<Conv2DLayer>(half, {1, 8, 8, 8}, /*channels=*/8, {});
  result->shape[1] = 5;  // a row less than the windows make
  EXPECT_EQ(half.GetReasons(result), "invalid padding height: (T:0, R:0, B:0, L:0)\n");

  EXPECT_EQ(half.GetReasons(Conv3D(half, /*groups=*/1)), "");
  EXPECT_EQ(half.GetReasons(Conv3D(half, /*groups=*/2)), "not support groups of channels\n");
  // A filter of 3 rows doesn't fit into 2 rows, although the result may have one.
  Tensor *volume = half.AddInput({1, 4, 2, 8, 6}), *filter = half.MakeConstant({10, 1, 3, 1, 6});
  result = half.Add<Conv3DLayer>(half.Type({1, 4, 1, 4, 10}),
                                 {volume, filter, half.MakeBias(volume, filter, 10)},
                                 /*stride=*/NNSize3D{1, 2, 2}, NNPadding3D{}, NNSize3D{1, 1, 1});
  EXPECT_EQ(half.GetReasons(result),
            "invalid padding height: (Front:0, Back:0, T:0, R:0, B:0, L:0)\n");
}

// The engine can't compute 3 output channels from each input channel, only 1, 2, 4, 8 or 16. But a
// depthwise convolution of a single input channel can run as a plain one. The compiler can only
// make the filter for that of constant weights.
TEST(SupportReasons, DepthwiseConvolutionsOfOneChannelNeedAConstantFilter) {
  Trial g(kHalf);
  // With `isComputed`, the network computes the filter.
  const auto convolve = [&](uint32_t channels, bool isComputed) {
    const Dimensions dims{1, 3, 3, channels};
    Tensor* filter = isComputed ? g.AddInput(dims) : static_cast<Tensor*>(g.MakeConstant(dims));
    Tensor* x = g.AddInput({1, 6, 6, 1});
    return g.GetReasons(g.ZunaGraph::Convolve<DepthwiseConv2DLayer>(
        x, filter, g.MakeBias(x, filter, channels), {}));
  };
  EXPECT_EQ(convolve(/*channels=*/3, /*isComputed=*/false), "");
  EXPECT_EQ(convolve(/*channels=*/3, /*isComputed=*/true), "DW1ToN multiplier (3)\n");
}

// The engine has no stride of 5: only 1, 2, 3, 4 and 8.
TEST(SupportReasons, NameTheLimitsOfTransposedConvolutions) {
  Trial g(kHalf);
  const auto transpose = [&](uint32_t stride, uint32_t window, uint32_t rows) {
    Tensor *x = g.AddInput({1, 4, 4, 8}), *filter = g.MakeConstant({16, window, window, 8});
    return g.GetReasons(g.Add<TransposeConv2DLayer>(
        g.Type({1, rows, rows, 16}), {x, filter, g.MakeBias(x, filter, 16)}, NNSize{stride, stride},
        NNPadding{0, 1, 1, 0}, NNSize{1, 1}));
  };
  EXPECT_EQ(transpose(/*stride=*/2, /*window=*/3, /*rows=*/8), "");
  EXPECT_EQ(transpose(/*stride=*/5, /*window=*/6, /*rows=*/20),
            "stride height (5)\nstride width (5)\n");
}

// The input has half precision, and the filter 8-bit integers. The first filter has a scale for
// each of its outputs.
TEST(SupportReasons, FiltersMustSuitTheTypesOfInputAndResult) {
  const float scales[] = {0.01f, 0.1f};
  const int32_t zeroPoints[] = {0, 0};
  Trial g(kHalf);
  const auto convolve = [&](const Shape& filter, const Shape& result, bool isComputed = false) {
    Tensor* weights = isComputed ? static_cast<Tensor*>(g.AddInput(filter))
                                 : g.context.CreateFilledConstant(filter, 1);
    return g.GetReasons(g.Add<Conv2DLayer>(result,
                                           {g.AddInput({1, 4, 4, 8}), weights, g.MakeConstant({2})},
                                           NNSize{1, 1}, NNPadding{}, NNSize{1, 1}));
  };
  const Shape filter(kByte, {2, 1, 1, 8}, QuantInfo(scales, zeroPoints));
  EXPECT_EQ(convolve(filter, {kHalf, {1, 4, 4, 2}}), "");
  // Half precision is converted to integers with one exponent for all channels, but this filter has
  // a scale for each.
  EXPECT_EQ(convolve(filter, {kByte, {1, 4, 4, 2}}), "Unsupported quantization parameters.\n");
  // If the network computes the filter, it must have the type of the input.
  EXPECT_EQ(convolve({kByte, {2, 1, 1, 8}}, {kHalf, {1, 4, 4, 2}}, /*isComputed=*/true),
            "data type mismatch for input and filter\n");
}

// A fully connected layer adds up a product for each input. The engine has room for the sum of 512
// products of large 16-bit numbers. If the network computes the filter, all of its weights can be
// large. The last two layers multiply a tensor by itself.
TEST(SupportReasons, SumsOfSixteenBitProductsWithAComputedFilterAreLimited) {
  Trial g(kWide);
  const auto connect = [&](uint32_t inputs, bool isComputed) {
    Tensor *x = g.AddInput({1, inputs}), *weights = isComputed ? x : g.MakeConstant({1, inputs});
    return g.GetReasons(
        g.Add<FullyConnectedLayer>({kHalf, {1, 1}}, {x, weights, g.MakeBias(x, weights, 1)}));
  };
  EXPECT_EQ(connect(/*inputs=*/513, /*isComputed=*/false), "");
  EXPECT_EQ(connect(/*inputs=*/512, /*isComputed=*/true), "");
  EXPECT_EQ(connect(/*inputs=*/513, /*isComputed=*/true),
            "sums of so many 16-bit products can be cut off\n");
}

// The layers themselves are small enough, but those that take their place have extents that no
// command can hold.
TEST(SupportReasons, NameTheExtentsOfLayersThatTakeTheirPlace) {
  Trial g(kHalf);
  // One of the new layers has all 300 * 300 = 90000 pixels of a plane on one axis.
  EXPECT_EQ(g.GetReasons(Make<MaxPool3DLayer>(g, {1, 2, 301, 301, 1}, {1, 1, 300, 300, 1}, {},
                                              NNSize3D{2, 2, 2}, NNSize3D{1, 1, 1}, NNPadding3D{})),
            "Dimension should be <= 65535. Result : 0 got <1 x 2 x 90000 x 1>.\n");
  // Here, the axes behind the reduced one become a single axis with 1000 * 100 elements.
  EXPECT_THAT(g.GetReasons(Make<ReduceMaxLayer>(g, {4, 1000, 100}, {1000, 100}, {g.MakeInts({0})},
                                                /*keepDims=*/false)),
              testing::StartsWith("Dimension should be <= 65535."));
}

// The slice gets its position from an input of the network, and the ReverseLayer its axis. The
// reason names the type of this input, since only constants can be Int32 here.
TEST(SupportReasons, PositionsAndAxesMustBeConstants) {
  Trial g(kHalf);
  const auto ints = [&](uint32_t count) { return g.AddInput({DataType::Int32, {count}}); };
  EXPECT_EQ(g.GetReasons(Make<SliceLayer>(g, {8, 8}, {4, 4}, {ints(2), g.MakeInts({4, 4})})),
            "Cannot support Int32 input\n");
  EXPECT_EQ(g.GetReasons(Make<ReverseLayer>(g, {8, 8}, {8, 8}, {ints(1)})),
            "Cannot support Int32 input\n");
}

// Constants can have types that the accelerator doesn't compute with. But it can't convert booleans
// to numbers, and can't add constants of Int32 if the model states another type for the sum.
TEST(SupportReasons, SomeTypesOfConstantsAreRefused) {
  Trial g(kByte);
  const Shape bytes(kByte, {4}, 1);
  Tensor* const flags = g.context.CreateFilledConstant({DataType::Boolean, {4}}, 1);
  Tensor* const ints = g.MakeInts({1, 2, 3, 4});
  EXPECT_EQ(g.GetReasons(g.Add<QuantizeLayer>(bytes, {flags})), "Cannot support Boolean input\n");
  EXPECT_EQ(g.GetReasons(g.Add<QuantizeLayer>(bytes, {ints})), "");
  EXPECT_EQ(g.GetReasons(g.Add<ElementWiseAddLayer>(bytes, {ints, ints})),
            "Cannot support Int32 input\n");
}

// Each layer breaks a limit, or just keeps to it. The limits aren't quite as the messages say.
TEST(SupportReasons, NameTheLimitsOfScales) {
  // The scale of a resize is the distance, in the input, between neighbouring pixels of the result.
  // It must be less than 512. It is from / to or, with `alignCorners`, (from - 1) / (to - 1).
  Trial g(kHalf);
  const auto resize = [&](uint32_t from, uint32_t to, bool alignCorners) {
    return g.GetReasons(Make<ResizeLayer>(g, {1, from, 4, 1}, {1, to, 4, 1}, {},
                                          ResizeMode::kBilinear, bool{alignCorners},
                                          /*halfPixelCenters=*/false));
  };
  const std::string tooLarge = "ScaleFactorY should be less than or equal to 512.\n";
  EXPECT_EQ(resize(1024, 2, /*alignCorners=*/true), tooLarge);   // 1023
  EXPECT_EQ(resize(1022, 2, /*alignCorners=*/false), "");        // 511
  EXPECT_EQ(resize(1024, 2, /*alignCorners=*/false), tooLarge);  // 512

  // The scale of a TanhLayer's input can be up to 842 times that of its result, which is 1 here.
  Trial bytes(kByte);
  const auto tensor = [&](DataType type, float scale) {
    return bytes.AddInput({type, {4, 8}, scale});
  };
  EXPECT_EQ(bytes.GetReasons(bytes.Add<TanhLayer>(Shape(kByte, {4, 8}, 1), {tensor(kByte, 842)})),
            "");
  EXPECT_EQ(bytes.GetReasons(bytes.Add<TanhLayer>(Shape(kByte, {4, 8}, 1), {tensor(kByte, 843)})),
            "The output scales of TanH is too small. (inScale / outScale) should < 842\n");

  // Both operands of a sum must be signed, or both unsigned.
  EXPECT_EQ(bytes.GetReasons(bytes.Add<ElementWiseAddLayer>(
                Shape(kByte, {4, 8}, 1), {tensor(kByte, 1), tensor(DataType::UInt8Asymmetric, 1)})),
            "input1 and input2 should have the same data type size and sign\n");
}

// A reshape can only change the number of several images if there are fewer than 65535 / height.
// This quotient is rounded down, so it is 3 here. The last case keeps its 4 images.
TEST(SupportReasons, ReshapesThatChangeTheBatchHaveALimit) {
  Trial g(kHalf);
  const auto reshape = [&](const Dimensions& from, const Dimensions& to) {
    return g.GetReasons(Make<ReshapeLayer>(g, from, to));
  };
  EXPECT_EQ(reshape({4, 20000, 1, 8}, {1, 20000, 4, 8}),
            "This batch * height of ReshapeLayer cannot exceed 65535\n");
  EXPECT_EQ(reshape({2, 20000, 1, 8}, {1, 20000, 2, 8}), "");
  EXPECT_EQ(reshape({4, 20000, 1, 8}, {4, 20000, 8, 1}), "");
}

// The accelerator repeats the second operand of a sum for each image by itself. A mean becomes a
// single pool if the image has at most 2^20 pixels, such as 1024 x 1024. For a larger image, it
// takes two pools: one for each axis.
TEST(Legalize, KeepsALayerOrReplacesItBySeveral) {
  Trial half(kHalf), bytes(kByte);
  EXPECT_EQ(half.Expand(Combine<ElementWiseAddLayer>(half, {2, 4, 4, 8}, {1, 4, 4, 8})), "");
  const auto average = [&](uint32_t height) {
    return bytes.Expand(Make<MeanLayer>(bytes, {1, height, 1024, 8}, {1, 1, 1, 8},
                                        {bytes.MakeInts({1, 2})},
                                        /*keepDims=*/true));
  };
  EXPECT_EQ(average(1024), "AvgPool2DLayer ");
  EXPECT_EQ(average(2048), "ReshapeLayer AvgPool2DLayer ReshapeLayer AvgPool2DLayer ");
}

// With --use-dlf16 a soft-max is computed in DLFloat16: half precision with a larger range.
TEST(Legalize, ComputesSoftMaxInDLFloat16) {
  Trial g(kHalf);
  g.options.parsed = *GlobalOptions().Parse(std::vector<std::string>{"", "--use-dlf16"});
  const Tensor* result = Make<SoftMaxLayer>(g, {3, 10}, {3, 10}, {}, /*beta=*/1.0f, /*axis=*/1u);

  // Simpler layers take the place of the soft-max, and ZUNA 3.0 can run all of them.
  const auto expansion = V3_0::Legalize(g.context, *result->GetProducer(), g.options, g.questions);
  ASSERT_TRUE(expansion);
  for (const Layer& layer : expansion->layers) {
    if (layer.Is<ExpLayer>()) {
      EXPECT_EQ(layer.GetOutput()->shape.type, DataType::DLFloat16);
    }
    EXPECT_TRUE(test::HasZunaFlows(layer)) << layer.GetKindName();
  }

  // ZUNA 3.0 still takes a soft-max of 8-bit integers with this option.
  Trial bytes(kByte);
  bytes.options = g.options;
  EXPECT_EQ(bytes.GetReasons(Make<SoftMaxLayer>(bytes, {3, 10}, {3, 10}, {}, /*beta=*/1.0f,
                                                /*axis=*/1u)),
            "");
}

// In this test, the functions in `fitsBuffers` decide which layers fit on the chip.
TEST(Legalize, SplitsConvolutionsThatDoNotFit) {
  // Of 100 input channels, 40 fit at a time. The compiler takes a multiple of 16, so there are four
  // convolutions with 32, 32, 32 and 4 channels, whose results are added up.
  Trial g(kHalf);
  const auto fits = [](const Layer& layer) {
    EXPECT_FALSE(layer.HasDynamicWeight());  // a computed filter takes another amount of room
    return layer.GetInput(0)->shape.Back() <= 40;
  };
  g.questions.fitsBuffers = fits;
  EXPECT_EQ(g.Expand(Convolve<Conv2DLayer>(g, {1, 4, 4, 100}, 8, {})),
            "SliceLayer Conv2DLayer SliceLayer Conv2DLayer SliceLayer Conv2DLayer SliceLayer "
            "Conv2DLayer ElementWiseAddLayer ElementWiseAddLayer ElementWiseAddLayer ");

  // Of the 16 output channels of a transposed convolution, 10 fit at a time. So there are two
  // convolutions, whose results are concatenated.
  g.questions.fitsBuffers = [](const Layer& layer) {
    return layer.GetOutput()->shape.Back() <= 10;
  };
  EXPECT_EQ(g.Expand(TransposeConv2D(g)),
            "TransposeConv2DVariant TransposeConv2DVariant ConcatLayer ");
}

}  // namespace
}  // namespace quiren::zuna::V3_0
