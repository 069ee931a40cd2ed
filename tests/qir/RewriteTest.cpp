#include <gmock/gmock.h>

#include "qir/Dump.h"
#include "qir/LayerQueries.h"
#include "qir/Rewrite.h"

namespace quiren::qir {
namespace {

using testing::ElementsAre;

// Returns the link of the network's input or output with this number.
IOLink MakeLink(uint32_t number) { return {number, /*linkId=*/0, /*frontend=*/true}; }

class RewriteTest : public testing::Test {
 protected:
  // Returns the labels of the graph's layers, such as "ReLULayer<3>" for a ReLU that was made for
  // the operation 3 of the model.
  std::vector<std::string> GetLabels() {
    std::vector<std::string> labels;
    for (const Layer& layer : graph) labels.push_back(GetLayerLabel(layer));
    return labels;
  }

  Context context;
  Graph& graph = *context.GetModule().AddGraph();
  const Shape shape{DataType::Float32, {1, 2, 2, 4}};
  Tensor* x = graph.AddInput(shape, MakeLink(0));
  GraphBuilder builder{graph};
};

// Expands a ReLU6 into a ReLU and a minimum, and a ReLU into a maximum.
struct Simplifier : LayerRewriter {
  using LayerRewriter::LayerRewriter;
  void VisitReLU6Layer(const ReLU6Layer& layer) override {
    GraphBuilder builder(context, expansion->layers);
    auto* relu = builder.Create<ReLULayer>(layer.GetOutput()->shape, {layer.GetInput(0)});
    builder.Create<ElementWiseMinLayer>(layer.GetOutput()->shape,
                                        {relu->GetOutput(), builder.GetPlaceholder()});
  }
  void VisitReLULayer(const ReLULayer& layer) override {
    GraphBuilder builder(context, expansion->layers);
    builder.Create<ElementWiseMaxLayer>(layer.GetOutput()->shape,
                                        {layer.GetInput(0), builder.GetPlaceholder()});
  }
};

// The ReLU6 becomes a ReLU and a minimum, and this ReLU then a maximum. The new layers get the
// origin and the annotations of the ReLU6.
TEST_F(RewriteTest, ExpandsLayersUntilNothingChanges) {
  builder.origin = context.CreateOrigin(3, "");
  auto* relu6 = builder.Create<ReLU6Layer>(shape, {x});
  relu6->annotations.Set(context.InternString("BranchId"), context.CreateBoolAnnotation());
  auto* output = graph.AddOutput(relu6->GetOutput(), MakeLink(0));

  Simplifier simplifier(context);
  Expansion expansion = ExpandLayerRecursively(simplifier, *relu6);
  ASSERT_TRUE(ReplaceLayerWith(*relu6, expansion.layers, expansion.results,
                               /*copyAnnotations=*/true));
  graph.Erase(relu6);
  EXPECT_THAT(GetLabels(),
              ElementsAre("ElementWiseMaxLayer<3>", "ElementWiseMinLayer<3>", "OutputLayer"));
  EXPECT_TRUE(graph.front().annotations.Find("BranchId"));
  EXPECT_EQ(output->GetInput(0)->GetProducer(), output->previous);  // reads the minimum

  // The new layers are in the graph now, so the list is empty, and can't replace another layer.
  EXPECT_FALSE(ReplaceLayerWith(*output, expansion.layers, {}, /*copyAnnotations=*/false));
}

// Expands a ReLU into two of them, which has no end.
struct Doubler : LayerRewriter {
  using LayerRewriter::LayerRewriter;
  void VisitReLULayer(const ReLULayer& layer) override {
    GraphBuilder builder(context, expansion->layers);
    for (int i = 0; i < 2; ++i) {
      builder.Create<ReLULayer>(layer.GetOutput()->shape, {layer.GetInput(0)});
    }
  }
};

TEST_F(RewriteTest, StopsAnEndlessExpansion) {
  Doubler doubler(context);
  ExpandLayerRecursively(doubler, *builder.Create<ReLULayer>(shape, {x}));
  EXPECT_TRUE(doubler.hasFailed);
}

TEST_F(RewriteTest, MovesAChainOfLayersIntoAComposite) {
  auto* composite = builder.Create<CompositeLayer>({}, {});
  auto* first = builder.Create<ReLULayer>(shape, {x});
  auto* second = builder.Create<TanhLayer>(shape, {first->GetOutput()});
  auto* output = graph.AddOutput(second->GetOutput(), MakeLink(0));

  // Move two layers. The one that followed them is the output.
  EXPECT_EQ(&*SpliceLayers(*composite, *first, /*count=*/2), output);
  SetBackPointers(*composite);
  EXPECT_THAT(GetLabels(), ElementsAre("CompositeLayer: ReLULayer TanhLayer", "OutputLayer"));

  // Now the composite counts as the reader of x, and as the layer that computes the output.
  EXPECT_EQ((*x->uses.begin()).user, composite);
  EXPECT_EQ(output->GetInput(0)->GetProducer(), composite);
  EXPECT_EQ(output->GetInput(0)->GetOutputIndex(), 0u);
  EXPECT_THAT(CollectNonResultInputs(graph), ElementsAre(x));
}

TEST_F(RewriteTest, FindsTheOutputLayersThatReadATensorLatestFirst) {
  auto* relu = builder.Create<ReLULayer>(shape, {x});
  Layer* first = graph.AddOutput(x, MakeLink(0));
  Layer* second = graph.AddOutput(x, MakeLink(1));
  EXPECT_THAT(GetOutputLayerUsers(*x), ElementsAre(second, first));
  EXPECT_THAT(GetOutputLayerUsers(*relu->GetOutput()), ElementsAre());
}

// GetResolvedType only changes shapes that don't have four axes. The result of a layer gets four,
// and the extents of an input go through the given function.
TEST_F(RewriteTest, ResolvesTheTypesOfInputsAndResultsDifferently) {
  const auto reverse = [](const Dimensions& dims) { return Dimensions{dims[1], dims[0]}; };
  const Shape matrix(DataType::Float32, {2, 3});
  const Tensor* input = context.CreateInput(matrix, {});
  const Tensor* result = builder.Create<ReLULayer>(matrix, {x})->GetOutput();
  EXPECT_EQ(input->GetResolvedType(reverse).dims(), (Dimensions{3, 2}));
  EXPECT_EQ(result->GetResolvedType(reverse).dims(), (Dimensions{1, 1, 2, 3}));
  EXPECT_EQ(x->GetResolvedType(reverse), shape);
}

// The first tensor has 16 channels, or in the last case a number that isn't known yet.
TEST(IsChannelwise, AcceptsOneValueOrOneForEachChannel) {
  EXPECT_TRUE(IsChannelwise({1, 8, 8, 16}, {1, 1, 1, 16}));
  EXPECT_TRUE(IsChannelwise({1, 8, 8, 16}, {1}));
  EXPECT_FALSE(IsChannelwise({1, 8, 8, 16}, {8}));
  EXPECT_FALSE(IsChannelwise({1, 8, 8, kDynamic}, {1}));
}

// On each side, the complement is the size of the filter less 1, less the padding. The filter has 3
// rows and 5 columns. Paddings are in the order top, right, bottom, left.
TEST_F(RewriteTest, FindsThePaddingOfTheEquivalentTransposedConvolution) {
  Tensor* filter = context.CreateTensor({DataType::Float32, {4, 3, 5, 4}});
  const auto* conv =
      builder.Create<Conv2DLayer>(shape, {x, filter}, /*stride=*/NNSize{1, 1},
                                  NNPadding{0, 1, 2, 3}, /*dilationRate=*/NNSize{1, 1});
  EXPECT_EQ(GetComplementPadding(*conv), (NNPadding{2 - 0, 4 - 1, 2 - 2, 4 - 3}));
}

// A tensor with fewer than four axes gets new ones in front, so its axes get other numbers.
// Negative axes are counted from the end. An axis that is named twice is only listed once, such as
// the axes 1 and -2 of a tensor with three axes.
TEST_F(RewriteTest, FindsTheAxesOfATensorInItsViewWithFourAxes) {
  const struct {
    std::vector<int32_t> axes;
    uint32_t rank;
    std::vector<int32_t> axes4D;
  } cases[] = {{{1, -2, 1}, 3, {2}}, {{1, -3}, 3, {2, 1}}, {{0, 1, 2, 3}, 4, {0, 1, 2, 3}}};
  for (const auto& c : cases) {
    auto* axes =
        context.CreateConstant<int32_t>({DataType::Int32, {uint32_t(c.axes.size())}}, c.axes);
    EXPECT_THAT(MakeAxesConstant4D(context, *axes, c.rank)->GetValues<int32_t>(),
                testing::ElementsAreArray(c.axes4D));
  }
}

// The scale of a bias is that of the input times that of the weights.
TEST_F(RewriteTest, ABiasThatIsLeftOutGetsTheRightScale) {
  const std::vector<float> scales{0.25f, 0.5f};
  Tensor* input = context.CreateTensor({DataType::UInt8Asymmetric, {1, 4}, 0.5f});
  Tensor* weights = context.CreateTensor({DataType::Int8Symmetric, {2, 4}, QuantInfo(scales, {})});
  const Shape result(DataType::UInt8Asymmetric, {1, 2}, 0.1f);
  auto* layer = builder.Create<FullyConnectedLayer>(result, {input, weights});
  const Constant* bias = layer->GetConstBias();
  ASSERT_TRUE(bias);
  EXPECT_EQ(bias->shape.type, DataType::Int32Symmetric);
  EXPECT_THAT(bias->shape.quant.GetScales(), ElementsAre(0.5f * 0.25f, 0.5f * 0.5f));
  EXPECT_FALSE(HasNonZeroData(*bias));
  EXPECT_TRUE(IsBiasScaleExact(*layer));

  // Give the bias another scale.
  layer->GetInput(2)->shape.quant = QuantInfo(0.126f);
  EXPECT_FALSE(IsBiasScaleExact(*layer));

  // The bias has an element for each channel of the result. If their number isn't known, there can
  // be no bias, and so no layer.
  Tensor* dynamicInput = context.CreateTensor({DataType::UInt8Asymmetric, {1, kDynamic}});
  EXPECT_EQ(builder.Create<FullyConnectedLayer>(dynamicInput->shape, {input, weights}), nullptr);
}

}  // namespace
}  // namespace quiren::qir
