// Tests of small passes: each removes or replaces single layers, or collects information.

#include "qir/Rewrite.h"
#include "qir/passes/Passes.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

using testing::ElementsAre;

using CleanUpTest = test::GraphTest;

// Layers that contribute to no output and no state are removed, here the ReLU, the NegLayer and the
// second LoadLayer. A WaitLayer, which has no result, stays, and so does a LoadLayer whose
// parameter `volatility` is true.
TEST_F(CleanUpTest, RemovesDeadCode) {
  Tensor* x = AddInput({1, 2, 2, 4});
  Tensor* y = Add<AbsLayer>({x});
  Add<NegLayer>({Add<ReLULayer>({y})});
  builder.Create<WaitLayer>({}, {});
  Add<LoadLayer>({Add<SqrtLayer>({x})}, NNTesseract(), NNMultiplier(), /*volatility=*/true);
  Add<LoadLayer>({x}, NNTesseract(), NNMultiplier(), /*volatility=*/false);
  builder.Create<UpdateInputLayer>({}, {Add<TanhLayer>({x})}, IOLink());
  AddOutput(y);
  DeadCodeEliminationPass().Run(graph);
  EXPECT_EQ(Kinds(), "AbsLayer WaitLayer SqrtLayer LoadLayer TanhLayer UpdateInputLayer");
}

// A composite is a group of layers. Here it holds `first` and the addition, which reads `other`. So
// no layer of the graph itself reads `other`, but the AbsLayer that computes it must stay.
TEST_F(CleanUpTest, ALayerThatACompositeReadsIsNotDead) {
  Tensor* x = AddInput({4});
  Tensor* other = Add<AbsLayer>({x});
  Layer* first = Add<ReLULayer>({x})->GetProducer();
  Tensor* result = Add<ElementWiseAddLayer>({first->GetOutput(), other});
  auto* composite = builder.Create<CompositeLayer>({}, {});
  SpliceLayers(*composite, *first, 2);
  SetBackPointers(*composite);
  AddOutput(result);
  DeadCodeEliminationPass().Run(graph);
  EXPECT_EQ(Kinds(), "AbsLayer CompositeLayer");
}

// Outputs that are an input or a constant get a layer that copies it.
TEST_F(CleanUpTest, EveryOutputIsTheResultOfALayer) {
  Tensor* x = AddInput({4});
  AddOutput(x);
  AddOutput(Add<ReLULayer>({x}));
  AddOutput(MakeFloats({4}));
  RunAndCompare(LegalizeGraphPass<IdentityLayer>());
  EXPECT_EQ(Kinds(), "IdentityLayer ReLULayer IdentityLayer");
  EXPECT_EQ(graph.outputs[0]->GetInput(0)->GetProducer(), &graph.front());
}

// Each case is a subtraction. A scalar replaces a constant whose elements are all equal, such as
// `fill` makes, if the other operand is as large as the result.
TEST_F(CleanUpTest, AConstantWhoseElementsAreEqualBecomesAScalar) {
  Tensor* x = AddInput({2, 4});
  const Shape shape = x->shape;
  const auto fill = [&](const Dimensions& dims) {
    return context.CreateFilledConstant({DataType::Float32, dims}, 3);
  };
  const float zeros[] = {0.0f, -0.0f, 0.0f, 0.0f};
  const struct {
    Tensor *first, *second;
    std::vector<uint32_t> ranks;  // of both operands after the pass
  } cases[] = {
      {x, fill({4}), {2, 0}},
      {fill({2, 4}), x, {0, 2}},
      {fill({2, 4}), fill({2, 4}), {0, 2}},  // the other one gives the result its extents
      {x, fill({1}), {2, 1}},                // has a single element already
      {x, MakeFloats({4}), {2, 1}},          // the elements differ
      {x, context.CreateConstant({DataType::Float32, {4}}, zeros), {2, 1}},  // their signs differ
      {AddInput({1, 4}), fill({2, 4}), {2, 2}},  // only the constant has the result's extents
  };
  for (const auto& c : cases) AddOutput(Add<ElementWiseSubLayer>(shape, {c.first, c.second}));
  RunAndCompare(ConstantReductionPass());
  for (size_t i = 0; i < std::size(cases); ++i) {
    const Layer& layer = *graph.outputs[i]->GetInput(0)->GetProducer();
    EXPECT_THAT(cases[i].ranks,
                ElementsAre(layer.GetInput(0)->shape.GetRank(), layer.GetInput(1)->shape.GetRank()))
        << i;
  }
}

// A RelayoutLayer, which copies a tensor to memory with another pitch, can also convert its type.
// The cast can stand before or behind it. A cast whose result two relayouts read stays.
TEST_F(CleanUpTest, ARelayoutTakesOverTheCastNextToIt) {
  const Shape float16(DataType::Float16, {4}), float32(DataType::Float32, {4});
  const auto relayout = [&](const Shape& result, Tensor* x) {
    return Add<RelayoutLayer>(result, {x}, Pitch(), Pitch());
  };
  Tensor* x = AddInput(float32);
  AddOutput(relayout(float16, Add<CastLayer>(float16, {x})));
  AddOutput(Add<CastLayer>(float16, {relayout(float32, x)}));

  Tensor* shared = Add<CastLayer>(float16, {x});
  AddOutput(relayout(float16, shared));
  AddOutput(relayout(float16, shared));

  // The relayout takes over the scale and the zero point, too.
  const Shape bytes(DataType::Int8Asymmetric, {4}, 0.01f, 3);
  Tensor* quantised = Add<CastLayer>(bytes, {relayout(float32, x)});
  AddOutput(quantised);

  RunAndCompare(CastRelayoutFusionPass());
  EXPECT_EQ(Kinds(),
            "RelayoutLayer RelayoutLayer CastLayer RelayoutLayer RelayoutLayer RelayoutLayer");
  EXPECT_EQ(graph.outputs.back()->GetInput(0)->shape, bytes);
  graph.outputs.pop_back();
  for (const OutputLayer* output : graph.outputs) EXPECT_EQ(output->GetInput(0)->shape, float16);
}

TEST_F(CleanUpTest, ModuleInfoTellsTypesAndDynamicShapesOfTheMainGraph) {
  Module& module = context.GetModule();
  const auto getInfo = [&] {
    ModuleInfoPass pass;
    pass.Run(module);
    return std::vector<bool>{pass.hasFloat32IO, pass.hasFloat16IO, pass.hasMultipleGraphs,
                             pass.hasDynamicShape};
  };
  Tensor* x = AddInput({4});
  EXPECT_THAT(getInfo(), ElementsAre(true, false, false, false));

  // Add a Float16 output, and a second graph. Its dynamic input doesn't count.
  AddOutput(Add<CastLayer>({DataType::Float16, {4}}, {x}));
  module.AddGraph()->AddInput({DataType::Float32, {kDynamic}}, {});
  EXPECT_THAT(getInfo(), ElementsAre(true, true, true, false));

  // Add a layer with a dynamic result to the main graph.
  Add<AbsLayer>({DataType::Float32, {kDynamic}}, {x});
  EXPECT_THAT(getInfo(), ElementsAre(true, true, true, true));
}

// Annotations can tell on which target a layer should run, and to which group it belongs. A
// negative group stands for none, and a layer without a group gets no hint.
TEST_F(CleanUpTest, ExecutionHintsComeFromAnnotations) {
  Tensor* x = AddInput({4});
  const auto addLayer = [&](compiler::TargetId::Kind target, int64_t group) -> const Layer& {
    Layer& layer = *Add<AbsLayer>({x})->GetProducer();
    layer.annotations.Set(context.InternString("executionPlan"),
                          context.CreateAnnotation(AnnotationKind::Target, target));
    layer.annotations.Set(context.InternString("groupId"),
                          context.CreateAnnotation(AnnotationKind::Int64, group));
    return layer;
  };
  const Layer& hinted = addLayer(compiler::TargetId::NEON, 3);
  const Layer& withoutGroup = addLayer(compiler::TargetId::NEON, -1);
  ExtractPlanInfoPass pass;
  pass.Run(context.GetModule());
  EXPECT_EQ(pass.planInfo.GetHintTarget(hinted), compiler::TargetId::NEON);
  EXPECT_EQ(pass.planInfo.GetHintGroup(hinted), 3);
  EXPECT_EQ(pass.planInfo.GetHintTarget(withoutGroup), compiler::TargetId::UnknownTarget);
}

}  // namespace
}  // namespace quiren::qir
