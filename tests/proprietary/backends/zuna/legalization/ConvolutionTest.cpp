#include <set>

#include "proprietary/backends/zuna/legalization/InputChannels.h"
#include "tests/support/DerivedExtents.h"
#include "tests/support/ZunaGraph.h"
#include "tests/support/ZunaLayers.h"

namespace quiren::zuna {
namespace {

using compiler::TargetId;
using qir::DataType;
using qir::Dimensions;
using qir::Tensor;
using test::ZunaGraph;

constexpr DataType kTypes[] = {DataType::Float16, DataType::UInt8Asymmetric,
                               DataType::Int8Asymmetric, DataType::Int16Symmetric};

// Convolutions of all kinds with random parameters, some of which the accelerator lacks. What they
// are rewritten to must give the same numbers.
TEST(ConvolutionLegalization, RandomWindowsKeepTheirNumbers) {
  test::Picker pick;
  int compared = 0;
  for (int i = 0; i < 400; ++i) {
    // Every type comes with both generations.
    ZunaGraph graph(kTypes[i % 4], i % 8 < 4 ? TargetId::ZUNA_1_5 : TargetId::ZUNA_2_0);
    graph.options.softwareDilatedConv = pick(0, 1);
    Tensor* x = graph.AddInput({pick(1, 2), pick(1, 9), pick(1, 9), 4 * pick(1, 2)});
    ZunaGraph::Window window{pick(1, 3), pick(1, 3), {pick(1, 4), pick(1, 4)}};
    window.padding = {pick(0, 2), pick(0, 2), pick(0, 2), pick(0, 2)};
    if (pick(0, 1)) window.dilation = {pick(1, 4), pick(1, 4)};

    // Leave out windows that are larger than the padded image.
    const Dimensions result = ZunaGraph::Slide(x->shape, window, /*channels=*/1);
    if (result[Dimensions::H] == 0 || result[Dimensions::W] == 0) continue;

    Tensor* y = nullptr;
    switch (pick(0, 3)) {
      case 0:
        y = graph.Convolve<qir::DepthwiseConv2DLayer>(x, x->shape[3], window);
        break;
      case 1:
        y = graph.Convolve<qir::GroupConv2DLayer>(x, /*channels=*/8, window, /*groups=*/4);
        break;
      default:
        y = graph.Convolve<qir::Conv2DLayer>(x, /*channels=*/6, window);
    }
    graph.AddOutput(y);

    ++compared;
    SCOPED_TRACE(i);
    ASSERT_NO_FATAL_FAILURE(graph.LegalizeAndCompare());
    test::ExpectDerivedExtents(graph.graph);
  }
  EXPECT_GT(compared, 200);
}

// Returns an answer for `BufferQuestions::fitsBuffers`: layers fit with up to `channels` input
// channels.
std::function<bool(const qir::Layer&)> FitsUpTo(uint32_t channels) {
  return
      [channels](const qir::Layer& layer) { return layer.GetInput(0)->shape.Back() <= channels; };
}

// Returns how many steps a result may be off when a convolution is computed in parts that are added
// up. `halfPrecisionSteps` is the answer for half precision.
float GetToleranceOfParts(DataType type, float halfPrecisionSteps) {
  if (type == DataType::Float16) return halfPrecisionSteps;
  return type == DataType::Int16Symmetric ? 32 : 1;  // parts of 16-bit sums have steps of 16
}

// With `softwareDeconv`, most transposed convolutions become plain ones.
TEST(ConvolutionLegalization, RandomTransposedWindowsKeepTheirNumbers) {
  test::Picker pick;
  int decomposed = 0;
  for (int i = 0; i < 300; ++i) {
    ZunaGraph graph(kTypes[i % 4], TargetId::ZUNA_2_0);
    graph.options.softwareDeconv = true;
    const bool isSplit = pick(0, 1);  // by its 4 input channels
    graph.questions.fitsBuffers = FitsUpTo(isSplit ? 3 : 4);
    Tensor* x = graph.AddInput({pick(1, 2), pick(1, 5), pick(1, 5), 4});
    const uint32_t kernel = pick(1, 5), stride = pick(1, 4);
    const auto pickPadding = [&] { return pick(0, kernel - 1); };
    const NNPadding padding{pickPadding(), pickPadding(), pickPadding(), pickPadding()};

    // The extents of the result before the padding is cut off.
    const uint32_t height = (x->shape[Dimensions::H] - 1) * stride + kernel,
                   width = (x->shape[Dimensions::W] - 1) * stride + kernel;
    if (height <= padding.top + padding.bottom || width <= padding.left + padding.right) continue;

    Tensor* filter = graph.MakeConstant({3, kernel, kernel, 4});
    const qir::Shape result =
        graph.Type({x->shape[Dimensions::N], height - padding.top - padding.bottom,
                    width - padding.left - padding.right, 3},
                   /*range=*/2.0f + kernel);
    graph.AddOutput(graph.Add<qir::TransposeConv2DLayer>(
        result, {x, filter, graph.MakeBias(x, filter, 3)}, NNSize{stride, stride},
        NNPadding{padding}, /*dilation=*/NNSize{1, 1}));

    SCOPED_TRACE(i);
    ASSERT_NO_FATAL_FAILURE(graph.LegalizeAndCompare(
        isSplit ? GetToleranceOfParts(kTypes[i % 4], /*halfPrecisionSteps=*/4) : 1));
    // A TransposeConv2DVariant is what the accelerator runs as a transposed convolution.
    decomposed += graph.Kinds().find("Variant") == std::string::npos;
  }
  EXPECT_GT(decomposed, 150);
}

// 20 of the 64 input channels would fit, but parts have 16: only multiples of 16 fill the
// accelerator's blocks.
TEST(ConvolutionLegalization, AConvolutionThatDoesntFitIsSplitByInputChannels) {
  for (DataType type : kTypes) {
    ZunaGraph graph(type, TargetId::ZUNA_2_0);
    graph.questions.fitsBuffers = FitsUpTo(20);
    graph.AddOutput(graph.Convolve<qir::Conv2DLayer>(
        graph.AddInput({1, 8, 8, 64}), /*channels=*/8,
        {3, 3, /*stride=*/{1, 1}, /*padding=*/{2, 2, 2, 2}, /*dilation=*/{2, 2}}));
    ASSERT_NO_FATAL_FAILURE(
        graph.LegalizeAndCompare(GetToleranceOfParts(type, /*halfPrecisionSteps=*/4)));

    int parts = 0;
    for (const qir::Layer& layer : graph.graph) {
      if (!layer.Is<qir::Conv2DLayer>()) continue;
      if (layer.GetInput(1)->shape[Dimensions::H] != 3) continue;  // only the parts have 3 x 3
      EXPECT_EQ(layer.GetInput(0)->shape[Dimensions::C], 16u);
      ++parts;
    }
    EXPECT_EQ(parts, 4);
  }
}

// A convolution with dilation 3 becomes 3 x 3 plain ones. Each of them is too large, and is split
// into 4 parts by its 64 input channels. The 36 parts must share 4 filters: with a copy for each
// part, a large filter would take gigabytes.
TEST(ConvolutionLegalization, PartsOfADilatedConvolutionShareTheirFilters) {
  for (const auto target : {TargetId::ZUNA_2_0, TargetId::ZUNA_3_0}) {
    ZunaGraph graph(DataType::Float16, target);
    graph.options.softwareDilatedConv = true;
    graph.questions.fitsBuffers = FitsUpTo(20);
    graph.AddOutput(graph.Convolve<qir::Conv2DLayer>(
        graph.AddInput({1, 9, 9, 64}), /*channels=*/8,
        {3, 3, /*stride=*/{1, 1}, /*padding=*/{3, 3, 3, 3}, /*dilation=*/{3, 3}}));
    ASSERT_NO_FATAL_FAILURE(
        graph.LegalizeAndCompare(GetToleranceOfParts(DataType::Float16, /*halfPrecisionSteps=*/4)));

    int parts = 0;
    std::set<const void*> filters;
    for (const qir::Layer& layer : graph.graph) {
      if (!layer.Is<qir::Conv2DLayer>()) continue;
      filters.insert(AsConstant(layer.GetInput(1))->data);
      ++parts;
    }
    EXPECT_EQ(parts, 36);
    EXPECT_EQ(filters.size(), 4u);
  }
}

// The layer is split by input channels. The sums of the parts are far larger than the result, since
// they nearly cancel each other: none may be cut off.
TEST(ConvolutionLegalization, PartsCanBeLargerThanTheirSum) {
  for (DataType type : kTypes) {
    ZunaGraph graph(type, TargetId::ZUNA_2_0);
    graph.questions.fitsBuffers = FitsUpTo(20);
    // The last 32 channels repeat the first 32, and their weights nearly cancel those of the first.
    Tensor* x = graph.AddInput({1, 4, 4, 32});
    x = graph.Add<qir::ConcatLayer>(graph.Type({1, 4, 4, 64}), {x, x}, /*axis=*/3u);
    Tensor* filter = graph.MakeConstant(graph.Type({1, 1, 1, 64}), [](size_t i) {
      return i < 32 ? 1.0f : i < 48 ? -0.9f : -1.0f;
    });
    graph.AddOutput(
        graph.Convolve<qir::Conv2DLayer>(x, filter, graph.MakeBias(x, filter, 1), {1, 1}));
    ASSERT_NO_FATAL_FAILURE(
        graph.LegalizeAndCompare(GetToleranceOfParts(type, /*halfPrecisionSteps=*/8)));
  }
}

// For a batch of 3, a convolution computes the gates of an LSTM. Here it is split by input
// channels. The results of its parts are far larger than a gate can be, and mustn't be limited to
// its range.
TEST(ConvolutionLegalization, PartsOfTheGatesOfAnLstmCanBeLargerThanTheirSum) {
  ZunaGraph graph(DataType::UInt8Asymmetric, TargetId::ZUNA_2_0);
  graph.questions.fitsBuffers = FitsUpTo(20);
  graph.AddOutput(test::zuna_layers::QLSTM(graph, /*weightScale=*/0.05f, /*batch=*/3));
  graph.LegalizeAndCompare(/*steps=*/4);
}

// The accelerator needs less room for the weights when a fully connected layer has two rows of
// input instead of one. So a single long row is doubled, as long as the buffers can hold both.
TEST(FullyConnectedLegalization, ARowIsOnlyDoubledWhereBothFit) {
  for (bool fits : {true, false}) {
    ZunaGraph graph(DataType::UInt8Asymmetric, TargetId::ZUNA_2_0);
    graph.questions.fitsBuffers = [fits](const qir::Layer&) { return fits; };
    Tensor *x = graph.AddInput({1, 20'000}), *weights = graph.MakeConstant({4, 20'000});
    graph.AddOutput(graph.Add<qir::FullyConnectedLayer>(
        graph.Type({1, 4}, 100), {x, weights, graph.MakeBias(x, weights, 4)}));
    ASSERT_NO_FATAL_FAILURE(graph.LegalizeAndCompare());
    EXPECT_EQ(graph.Kinds() == "FullyConnectedLayer", !fits) << graph.Kinds();
  }
}

// 20 of the 48 outputs fit at a time.
TEST(ConvolutionLegalization, ATransposedConvolutionThatDoesntFitIsSplitByOutputs) {
  ZunaGraph graph(DataType::Int8Symmetric, TargetId::ZUNA_3_0);
  graph.questions.fitsBuffers = [](const qir::Layer& layer) {
    return layer.GetOutput()->shape.Back() <= 20;
  };
  Tensor *x = graph.AddInput({1, 4, 4, 8}), *filter = graph.MakeConstant({48, 2, 2, 8});
  graph.AddOutput(graph.Add<qir::TransposeConv2DLayer>(graph.Type({1, 8, 8, 48}, 4),
                                                       {x, filter, graph.MakeBias(x, filter, 48)},
                                                       NNSize{2, 2}, NNPadding{}, NNSize{1, 1}));
  graph.LegalizeAndCompare();
  EXPECT_EQ(graph.Kinds(),
            "TransposeConv2DVariant TransposeConv2DVariant TransposeConv2DVariant ConcatLayer");
}

// A transposed convolution takes one command for each image. As plain convolutions it takes one for
// each phase of its stride, 2 x 2 here, whatever the batch: that is less from 5 images on.
TEST(ConvolutionLegalization, TransposedConvolutionsOfLargeBatchesBecomePlainOnes) {
  for (const DataType type : kTypes) {
    for (const auto& [batch, kinds] : {std::pair(4, "TransposeConv2DVariant"),
                                       {5,
                                        "LoadLayer Conv2DLayer LoadLayer Conv2DLayer LoadLayer "
                                        "Conv2DLayer LoadLayer Conv2DLayer "
                                        "StoreLayer"}}) {
      ZunaGraph graph(type, TargetId::ZUNA_3_0);
      const uint32_t images = batch;
      Tensor *x = graph.AddInput({images, 4, 4, 8}), *filter = graph.MakeConstant({8, 3, 3, 8});
      graph.AddOutput(graph.Add<qir::TransposeConv2DLayer>(
          graph.Type({images, 8, 8, 8}, 9), {x, filter, graph.MakeBias(x, filter, 8)}, NNSize{2, 2},
          NNPadding{0, 1, 1, 0}, NNSize{1, 1}));
      ASSERT_NO_FATAL_FAILURE(graph.LegalizeAndCompare());
      EXPECT_EQ(graph.Kinds(), kinds);
    }
  }
}

// 20 of the 40 channels fit, but parts have at most 16, which fill the accelerator's blocks.
TEST(ConvolutionLegalization, ADepthwiseConvolutionThatDoesntFitIsSplitByChannels) {
  for (DataType type : kTypes) {
    ZunaGraph graph(type, TargetId::ZUNA_2_0);
    graph.questions.fitsBuffers = FitsUpTo(20);
    graph.AddOutput(
        graph.Convolve<qir::DepthwiseConv2DLayer>(graph.AddInput({1, 8, 8, 40}), 40, {}));
    ASSERT_NO_FATAL_FAILURE(graph.LegalizeAndCompare());
    EXPECT_EQ(graph.Kinds(),
              "LoadLayer DepthwiseConv2DLayer LoadLayer DepthwiseConv2DLayer LoadLayer "
              "DepthwiseConv2DLayer ConcatLayer");
  }
}

// Each question can start a search for tiles. So FindInputChannels looks for the number of channels
// that fit by halving the range, and stops as soon as it knows this number to within 16.
TEST(ConvolutionLegalization, AsksFewTimesHowManyChannelsFit) {
  ZunaGraph graph(DataType::Float16, TargetId::ZUNA_2_0);
  std::vector<uint32_t> asked;
  graph.questions.fitsBuffers = [&](const qir::Layer& layer) {
    asked.push_back(layer.GetInput(0)->shape.Back());
    return asked.back() <= 70;
  };
  Tensor* y = graph.Convolve<qir::Conv2DLayer>(graph.AddInput({1, 8, 8, 100}), 8, {});
  Rewriter rewriter(graph.context, graph.target, graph.options, graph.questions, *y->GetProducer());

  // 62 channels fit and 75 don't, so the search stops. The result is 62, rounded down to a multiple
  // of 16, although 64 channels would fit, too.
  EXPECT_EQ(
      FindInputChannels(rewriter, *y->GetProducer()->As<qir::Conv2DLayer>(), /*alignment=*/16),
      48u);
  // The first question is about the layer itself, and the others are about copies of it. If a copy
  // with all 100 channels fitted, their number wouldn't be the reason why the layer doesn't fit.
  EXPECT_THAT(asked, testing::ElementsAre(100, 100, 1, 50, 75, 62));
}

// The filter is enlarged to the stride of 4. Its three windows cover 12 of 14 rows: the padding
// behind them must be 0 then, not -2.
TEST(ConvolutionLegalization, PaddingIsNeverNegative) {
  ZunaGraph graph(DataType::Float16, TargetId::ZUNA_2_0);
  Tensor* x = graph.AddInput({1, 14, 14, 16});
  graph.AddOutput(graph.Convolve<qir::Conv2DLayer>(x, /*channels=*/8, {3, 3, /*stride=*/{4, 4}}));
  graph.LegalizeAndCompare();
  EXPECT_EQ(graph.graph.front().As<qir::Conv2DLayer>()->padding, NNPadding());
}

// The bias can only make up for the input's zero point when the weights are known. So a convolution
// with weights that the network computes gets operands of a type without zero points.
TEST(ConvolutionLegalization, ComputedWeightsNeedOperandsWithoutZeroPoints) {
  ZunaGraph graph(DataType::UInt8Asymmetric, TargetId::ZUNA_2_0);
  Tensor* x = graph.AddInput({1, 4, 4, 32});
  Tensor* weights = graph.AddInput({DataType::Int8Symmetric, {16, 1, 1, 32}, 0.01f});
  graph.AddOutput(graph.Add<qir::Conv2DLayer>(graph.Type({1, 4, 4, 16}, 4),
                                              {x, weights, graph.MakeBias(x, weights, 16)},
                                              NNSize{1, 1}, NNPadding{}, NNSize{1, 1}));
  graph.LegalizeAndCompare();
  for (const qir::Layer& layer : graph.graph) {
    if (!layer.Is<qir::Conv2DLayer>() || !layer.HasDynamicWeight()) continue;
    EXPECT_EQ(layer.GetInput(0)->shape.type, DataType::Int16Symmetric);
    EXPECT_EQ(layer.GetInput(1)->shape.type, DataType::Int16Symmetric);
  }
}

}  // namespace
}  // namespace quiren::zuna
