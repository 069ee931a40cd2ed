#include <gmock/gmock.h>

#include "qir/GraphBuilder.h"
#include "qir/LayerVisitor.h"
#include "qir/Layers.h"

namespace quiren::qir {
namespace {

using testing::ElementsAre;

// Returns the link of the network's input or output with this number.
IOLink MakeLink(uint32_t number) { return {number, /*linkId=*/0, /*frontend=*/true}; }

class LayerTest : public testing::Test {
 protected:
  Tensor* AddInput(const Dimensions& dims) {
    return graph.AddInput({DataType::Float32, dims}, MakeLink(graph.inputs.size()));
  }

  Context context;
  Graph& graph = *context.GetModule().AddGraph();
  GraphBuilder builder{graph};
};

TEST_F(LayerTest, ATensorKnowsTheLayersThatReadIt) {
  Tensor* x = AddInput({4});
  Tensor* y = AddInput({4});
  auto* add = builder.Create<ElementWiseAddLayer>(x->shape, {x, x});
  auto* relu = builder.Create<ReLULayer>(x->shape, {x});
  ASSERT_FALSE(x->HasSingleUse());

  // Let all layers but the ReLU read y in place of x.
  x->ReplaceUsesExcept(y, {relu});
  EXPECT_TRUE(x->HasSingleUse());
  EXPECT_THAT(add->GetInputTensors(), ElementsAre(y, y));
  graph.Erase(add);
  EXPECT_TRUE(y->uses.empty());
}

TEST_F(LayerTest, ALayerThatNoGraphTakesLeavesNoUse) {
  Tensor* x = AddInput({4});
  // The layer isn't added to the graph, so it is destroyed at once.
  context.CreateLayer<ReLULayer>(x->shape, x);
  EXPECT_TRUE(x->uses.empty());
}

// `axis` is stored as counted from the first axis, and `beginNormAxis` as counted from the end,
// except if it is 0. The other parameters are quotients of extents.
TEST_F(LayerTest, SomeParametersAreDerivedFromShapes) {
  Tensor* x = AddInput({1, 2, 3, 32});
  const Shape& shape = x->shape;
  EXPECT_EQ(builder.Create<SoftMaxLayer>(shape, {x}, /*beta=*/1.0f, /*axis=*/uint32_t(-1))->axis,
            3u);
  EXPECT_EQ(builder.Create<ArgMaxLayer>(shape, {x}, /*axis=*/2u)->axis, 2u);
  EXPECT_EQ(
      builder
          .Create<ConcatLayer>(Shape(DataType::Float32, {1, 2, 3}), {x, x}, /*axis=*/uint32_t(-1))
          ->axis,
      2u);
  for (auto [given, stored] : {std::pair{2, -2}, {-1, -1}, {0, 0}}) {
    EXPECT_EQ(builder.Create<LayerNormLayer>(shape, {x, x, x}, given, /*beginParamsAxis=*/0)
                  ->beginNormAxis,
              stored);
  }

  // The height goes from 2 to 4, and the width from 3 to 9.
  const auto* resize = builder.Create<ResizeLayer>(Shape(DataType::Float32, {1, 4, 9, 32}), {x},
                                                   ResizeMode::kNearest, /*alignCorners=*/false,
                                                   /*halfPixelCenters=*/false);
  EXPECT_EQ(resize->heightScaling, 2.0);
  EXPECT_EQ(resize->widthScaling, 3.0);

  // Each group reads as many channels as the filter has, here 8 of the 32 channels of x.
  Tensor* filter = context.CreateTensor({DataType::Float32, {32, 1, 1, 8}});
  EXPECT_EQ(
      builder.Create<GroupConv2DLayer>(shape, {x, filter}, NNSize{1, 1}, NNPadding{}, NNSize{1, 1})
          ->numGroups,
      4u);
}

// A pass may exchange the operands of a subtraction after the layer was created.
TEST_F(LayerTest, ACloneHasTheOperandsInTheirPresentOrder) {
  Tensor* x = AddInput({4});
  Tensor* y = AddInput({4});
  auto* sub = builder.Create<ElementWiseSubLayer>(x->shape, {x, y});
  std::swap(sub->firstOperand, sub->secondOperand);
  LayerPtr<> copy = context.Clone(*sub);
  EXPECT_THAT(copy->GetInputTensors(), ElementsAre(y, x));
  EXPECT_EQ(copy->As<ElementWiseSubLayer>()->GetFirstInput(), y);

  // An output layer can't be cloned.
  auto* output = graph.AddOutput(x, MakeLink(0));
  EXPECT_DEATH(context.Clone(*output), "unimplemented Invalid operation for OutputLayer");
}

// The first input and the first output must have the number 0.
TEST_F(LayerTest, TheMainGraphAcceptsInputsAndOutputsOnlyInOrder) {
  EXPECT_EQ(graph.AddInput({DataType::Float32, {4}}, MakeLink(1)), nullptr);
  EXPECT_EQ(graph.AddOutput(AddInput({4}), MakeLink(1)), nullptr);
  EXPECT_TRUE(graph.outputs.empty());
}

TEST_F(LayerTest, VisitGraphCallsAHookBeforeAndBehindTheLayers) {
  struct Recorder : GraphVisitor {
    using GraphVisitor::GraphVisitor;
    void OnGraphBegin() override { text += "("; }
    void VisitLayer(const Layer& layer) override { text += layer.GetKindName(); }
    void OnGraphEnd() override { text += ")"; }
    std::string text;
  } recorder(graph);
  builder.Create<ReLULayer>(Shape(DataType::Float32, {4}), {AddInput({4})});
  recorder.VisitGraph();
  EXPECT_EQ(recorder.text, "(ReLULayer)");
}

// Visits a layer of each kind that LayerKinds.def lists. 7 of these kinds belong to the family
// ConvolutionBase.
TEST(LayerVisitor, VisitingAFamilyVisitsAllItsKinds) {
  struct Counter : LayerVisitor {
    void VisitLayer(const Layer&) override {}
    void VisitConvolutionBase(const ConvolutionBase&) override { ++count; }
    int count = 0;
  } counter;
  Context context;
#define LAYER(id, name, family, inputs, results, params)                                    \
  {                                                                                         \
    std::vector<Tensor*> operands(inputs == kAnyNumber ? 1 : inputs,                        \
                                  context.CreateTensor({DataType::Float32, {1, 1, 1, 1}})); \
    std::vector<Shape> shapes(results == kAnyNumber ? 1 : results,                          \
                              operands.empty() ? Shape() : operands[0]->shape);             \
    counter.Visit(*context.CreateLayer<name>(shapes, operands));                            \
  }
#include "qir/LayerKinds.def"
  EXPECT_EQ(counter.count, 7);
}

static_assert(std::ranges::bidirectional_range<Graph>);

TEST(Context, ALargeRequestGetsItsOwnBlock) {
  Context context;
  context.Allocate(4100);  // more than ArenaState::largeRequest
  EXPECT_EQ(context.GetArenaState().dedicatedBlocks, 1u);

  // Each block for small requests is twice as large as the one before, and so is the limit for
  // these. The first size would be 8192, but the block above counts as the first one.
  context.Allocate(16);
  EXPECT_EQ(context.GetArenaState().nextBlockSize, 16384u);
  EXPECT_EQ(context.GetArenaState().largeRequest, 8192u);
}

// Constants and variables need aligned data, and a size that is known and below 4 GiB.
TEST(Context, RefusesImpossibleConstants) {
  Context context;
  alignas(4) const char data[8] = {};
  // A float needs an address that is a multiple of 4, and an 8-bit integer doesn't.
  EXPECT_EQ(context.CreateConstant({DataType::Float32, {1}}, data + 2), nullptr);
  EXPECT_NE(context.CreateConstant({DataType::Int8, {1}}, data + 2), nullptr);
  EXPECT_EQ(context.CreateFilledConstant({DataType::Float32, {kDynamic}}, /*value=*/0), nullptr);
  // The library can't convert the value to BFloat16.
  EXPECT_EQ(context.CreateFilledConstant({DataType::BFloat16, {1}}, /*value=*/0), nullptr);
  EXPECT_EQ(context.CreateVariable({DataType::Float32, {65536, 65536}}), nullptr);  // 16 GiB
  EXPECT_THROW(context.Allocate(SIZE_MAX), std::bad_alloc);
}

}  // namespace
}  // namespace quiren::qir
