#include <gmock/gmock.h>

#include "qir/Dump.h"
#include "qir/LayerQueries.h"
#include "qir/Rewrite.h"

namespace quiren::qir {
namespace {

using testing::ElementsAre;

class RewriteTest : public testing::Test {
 protected:
  std::vector<std::string> GetLabels() {
    std::vector<std::string> labels;
    for (const Layer& layer : graph) labels.push_back(GetLayerLabel(layer));
    return labels;
  }

  Context context;
  Graph& graph = *context.GetModule().AddGraph();
  const Shape shape{DataType::Float32, {1, 2, 2, 4}};
  Tensor* x = graph.AddInput(shape, {0, 0, true});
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

// The ReLU that comes out of the ReLU6 is expanded, too.
TEST_F(RewriteTest, ExpandsLayersUntilNothingChanges) {
  builder.origin = context.CreateOrigin(3, "");
  auto* relu6 = builder.Create<ReLU6Layer>(shape, {x});
  relu6->annotations.Set(context.InternString("BranchId"), context.CreateBoolAnnotation());
  auto* output = graph.AddOutput(relu6->GetOutput(), {0, 0, true});

  Simplifier simplifier(context);
  Expansion expansion = ExpandLayerRecursively(simplifier, *relu6);
  ASSERT_TRUE(ReplaceLayerWith(*relu6, expansion.layers, expansion.results, true));
  graph.Erase(relu6);
  EXPECT_THAT(GetLabels(),
              ElementsAre("ElementWiseMaxLayer<3>", "ElementWiseMinLayer<3>", "OutputLayer"));
  EXPECT_TRUE(graph.front().annotations.Find("BranchId"));
  EXPECT_EQ(output->GetInput(0)->GetProducer(), output->previous);

  EXPECT_FALSE(ReplaceLayerWith(*output, expansion.layers, {}, false));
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
  auto* output = graph.AddOutput(second->GetOutput(), {0, 0, true});
  EXPECT_EQ(&*SpliceLayers(*composite, *first, 2), output);
  SetBackPointers(*composite);
  EXPECT_THAT(GetLabels(), ElementsAre("CompositeLayer: ReLULayer TanhLayer", "OutputLayer"));
  EXPECT_EQ((*x->uses.begin()).user, composite);
  EXPECT_EQ(output->GetInput(0)->GetProducer(), composite);
  EXPECT_EQ(output->GetInput(0)->GetOutputIndex(), 0u);
  EXPECT_THAT(CollectNonResultInputs(graph), ElementsAre(x));
}

TEST_F(RewriteTest, FindsTheOutputLayersThatReadATensorLatestFirst) {
  auto* relu = builder.Create<ReLULayer>(shape, {x});
  Layer* first = graph.AddOutput(x, {0, 0, true});
  Layer* second = graph.AddOutput(x, {1, 0, true});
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

TEST(IsChannelwise, AcceptsOneValueOrOneForEachChannel) {
  EXPECT_TRUE(IsChannelwise({1, 8, 8, 16}, {1, 1, 1, 16}));
  EXPECT_TRUE(IsChannelwise({1, 8, 8, 16}, {1}));
  EXPECT_FALSE(IsChannelwise({1, 8, 8, 16}, {8}));
  EXPECT_FALSE(IsChannelwise({1, 8, 8, kDynamic}, {1}));
}

// Each side of the complement is the size of the filter less 1, less the padding.
TEST_F(RewriteTest, FindsThePaddingOfTheEquivalentTransposedConvolution) {
  Tensor* filter = context.CreateTensor({DataType::Float32, {4, 3, 5, 4}});
  const auto* conv = builder.Create<Conv2DLayer>(shape, {x, filter}, NNSize{1, 1},
                                                 NNPadding{0, 1, 2, 3}, NNSize{1, 1});
  EXPECT_EQ(GetComplementPadding(*conv), (NNPadding{2, 3, 0, 1}));
}

// A tensor with fewer than four axes gets new ones in front.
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
  EXPECT_THAT(bias->shape.quant.GetScales(), ElementsAre(0.125f, 0.25f));
  EXPECT_FALSE(HasNonZeroData(*bias));
  EXPECT_TRUE(IsBiasScaleExact(*layer));

  layer->GetInput(2)->shape.quant = QuantInfo(0.126f);
  EXPECT_FALSE(IsBiasScaleExact(*layer));
  Tensor* dynamicInput = context.CreateTensor({DataType::UInt8Asymmetric, {1, kDynamic}});
  EXPECT_EQ(builder.Create<FullyConnectedLayer>(dynamicInput->shape, {input, weights}), nullptr);
}

}  // namespace
}  // namespace quiren::qir
