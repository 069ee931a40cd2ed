#include <gmock/gmock.h>

#include "compiler/planner/ExecutionPlanner.h"
#include "qir/GraphBuilder.h"
#include "tests/support/TestTarget.h"

namespace quiren::compiler {
namespace {

using qir::DataType;
using qir::Graph;
using qir::Layer;
using qir::Tensor;
using test::Only;
using testing::ElementsAre;
using testing::IsEmpty;

// Tests of the planner, which chooses a target for each layer of a network, and cuts the network
// into steps: layers that one target runs in one go.
class ExecutionPlannerTest : public testing::Test {
 protected:
  // Adds a target behind the ones that are there. By default it supports every layer.
  void AddTarget(
      TargetId::Kind kind,
      test::TestTarget::Predicate supports = [](const Layer&) { return true; }) {
    targets.push_back(std::make_unique<test::TestTarget>(kind, options, std::move(supports)));
  }

  Tensor* AddInput(Graph& to, const qir::Shape& shape) {
    return to.AddInput(shape, {static_cast<uint32_t>(to.inputs.size()), 0, true});
  }
  void AddOutput(Graph& to, Tensor* tensor) {
    to.AddOutput(tensor, {static_cast<uint32_t>(to.outputs.size()), 0, true});
  }
  // Adds a layer of class T to `graph`. Its result has the shape of its first operand.
  template <typename T>
  Tensor* Add(std::vector<Tensor*> inputs) {
    return qir::GraphBuilder(graph).Create<T>(inputs[0]->shape, inputs)->GetOutput();
  }

  ExecutionPlan Plan() { return FindExecutionPlan(context.GetModule(), targets, hints); }

  // Returns a text for each step, with its id, target and layers: "0 GPU: ReLULayer TanhLayer".
  // Steps with the same id don't depend on each other.
  static std::vector<std::string> Describe(const std::vector<ExecutionStep>& steps) {
    std::vector<std::string> texts;
    for (const ExecutionStep& step : steps) {
      std::string text = fmt::format("{} {}:", step.stepId, TargetId::KindName(step.target));
      for (const Layer& layer : *step.subgraph) text += fmt::format(" {}", layer.GetKindName());
      texts.push_back(text);
    }
    return texts;
  }

  const CompilerOptions options;
  TargetList targets;
  qir::ExecutionHintMap hints;
  qir::Context context;
  Graph& graph = *context.GetModule().AddGraph();
  const qir::Shape kFloats{DataType::Float32, {1, 4, 4, 8}};
  const qir::Shape kBytes{DataType::UInt8Asymmetric, {1, 4, 4, 8}};
};

// Returns a predicate for a target that supports all layers except those of these classes.
template <typename... T>
test::TestTarget::Predicate AllBut() {
  return [](const Layer& layer) { return !layer.Is<T...>(); };
}

// Creates a layer whose operands are all `x`.
template <typename T, size_t kOperands = 1>
Layer* Create(qir::GraphBuilder& builder, Tensor* x) {
  return builder.Create<T>(x->shape, std::vector(kOperands, x));
}

// Each case has a network with a single layer, which all candidates can run.
TEST_F(ExecutionPlannerTest, ChoosesTheTargetByTheKindsOfAcceleratorAndLayer) {
  // clang-format off
  const struct {
    Layer* (*create)(qir::GraphBuilder&, Tensor*);
    DataType type;
    std::vector<TargetId::Kind> candidates;
    TargetId::Kind expected;
  } cases[] = {
      // Normally, ZUNA is preferred to the GPU, and the QVM comes last.
      {Create<qir::Conv2DLayer, 3>, DataType::Float32,
       {TargetId::QVM, TargetId::GPU, TargetId::ZUNA_2_0}, TargetId::ZUNA_2_0},
      // The CPU (NEON) is preferred to the GPU if the result has no floats.
      {Create<qir::ElementWiseAddLayer, 2>, DataType::UInt8Asymmetric,
       {TargetId::GPU, TargetId::NEON}, TargetId::NEON},
      {Create<qir::ElementWiseAddLayer, 2>, DataType::Float32,
       {TargetId::NEON, TargetId::GPU}, TargetId::GPU},
      // The CPU is also preferred for a softmax that computes an output of the network.
      {Create<qir::SoftMaxLayer>, DataType::Float32,
       {TargetId::GPU, TargetId::NEON}, TargetId::NEON},
      // EDMA 3.0 is preferred for a SpaceToDepthLayer that reads an input of the network.
      {Create<qir::SpaceToDepthLayer>, DataType::Float32,
       {TargetId::QVM, TargetId::EDMA_2_0, TargetId::EDMA_3_0}, TargetId::EDMA_3_0},
      {Create<qir::ReLULayer>, DataType::Float32,
       {TargetId::QVM, TargetId::IMG}, TargetId::IMG},
  };
  // clang-format on
  for (const auto& [create, type, candidates, expected] : cases) {
    targets.clear();
    for (TargetId::Kind kind : candidates) AddTarget(kind);

    qir::Context ownContext;
    Graph& ownGraph = *ownContext.GetModule().AddGraph();
    qir::GraphBuilder builder(ownGraph);
    Layer* layer = create(builder, AddInput(ownGraph, {type, {1, 4, 4, 8}}));
    AddOutput(ownGraph, layer->GetOutput());

    const ExecutionPlan plan = FindExecutionPlan(ownContext.GetModule(), targets, hints);
    ASSERT_EQ(plan.steps.size(), 1u);
    ASSERT_EQ(plan.steps[0].size(), 1u);
    EXPECT_EQ(TargetId::KindName(plan.steps[0][0].target), TargetId::KindName(expected))
        << layer->GetKindName();
  }
}

// ZUNA is preferred to NEON. Yet the addition runs on NEON, like both layers whose results it
// reads. The multiplication runs on ZUNA, since its operands come from two targets.
TEST_F(ExecutionPlannerTest, ALayerStaysOnTheTargetThatAllItsOperandsComeFrom) {
  AddTarget(TargetId::ZUNA_2_0, Only<qir::ElementWiseAddLayer, qir::ElementWiseMulLayer>());
  AddTarget(TargetId::GPU, Only<qir::TanhLayer>());
  AddTarget(TargetId::NEON, AllBut<qir::TanhLayer>());
  Tensor* x = AddInput(graph, kFloats);
  Tensor* relu = Add<qir::ReLULayer>({x});
  Tensor* neg = Add<qir::NegLayer>({x});
  Tensor* add = Add<qir::ElementWiseAddLayer>({relu, neg});
  Tensor* tanh = Add<qir::TanhLayer>({x});
  AddOutput(graph, Add<qir::ElementWiseMulLayer>({add, tanh}));
  EXPECT_THAT(
      Describe(Plan().steps.at(0)),
      ElementsAre("0 NEON: ReLULayer NegLayer ElementWiseAddLayer OutputLayer",
                  "0 GPU: TanhLayer OutputLayer", "1 ZUNA_2_0: ElementWiseMulLayer OutputLayer"));
}

// A link identifies an input or output of a graph. By the links, the runtime knows which step reads
// what another step has computed.
TEST_F(ExecutionPlannerTest, ATensorHasTheSameLinkInTheStepsThatItConnects) {
  AddTarget(TargetId::GPU, AllBut<qir::TanhLayer>());
  AddTarget(TargetId::NEON, Only<qir::TanhLayer>());
  Tensor* relu = Add<qir::ReLULayer>({AddInput(graph, kFloats)});
  Tensor* tanh = Add<qir::TanhLayer>({relu});
  AddOutput(graph, Add<qir::NegLayer>({tanh}));
  const ExecutionPlan plan = Plan();
  EXPECT_THAT(Describe(plan.steps.at(0)),
              ElementsAre("0 GPU: ReLULayer OutputLayer", "1 NEON: TanhLayer OutputLayer",
                          "2 GPU: NegLayer OutputLayer"));

  // Each step but the last has an output that the next step reads.
  const auto& steps = plan.steps[0];
  for (size_t i = 0; i < 2; ++i) {
    const qir::IOLink link = steps[i].subgraph->outputs[0]->link;
    EXPECT_FALSE(link.IsFrontend());
    EXPECT_EQ(link, steps[i + 1].subgraph->inputs[0]->link);
  }

  // The input and the output of the network keep the links that they had in `graph`.
  const qir::IOLink firstOfNetwork(/*position=*/0, /*linkId=*/0, /*frontend=*/true);
  EXPECT_EQ(steps[0].subgraph->inputs[0]->link, firstOfNetwork);
  EXPECT_EQ(steps[2].subgraph->outputs[0]->link, firstOfNetwork);
  EXPECT_TRUE(graph.empty()) << "all layers have moved to the graphs of the steps";
  EXPECT_EQ(graph.inputs.size(), 1u) << "the graph still has the inputs of the network";
}

// Two steps can read the same input and the same constant. They share the data, not the tensors.
TEST_F(ExecutionPlannerTest, EveryStepHasItsOwnInputsAndConstants) {
  AddTarget(TargetId::GPU, AllBut<qir::ElementWiseMulLayer>());
  AddTarget(TargetId::NEON, Only<qir::ElementWiseMulLayer>());
  Tensor* x = AddInput(graph, kFloats);
  Tensor* two = context.CreateFilledConstant(kFloats, 2);
  AddOutput(graph, Add<qir::ElementWiseAddLayer>({x, two}));
  AddOutput(graph, Add<qir::ElementWiseMulLayer>({x, two}));

  const ExecutionPlan plan = Plan();
  ASSERT_EQ(plan.steps.at(0).size(), 2u);
  const Layer& add = plan.steps[0][0].subgraph->front();
  const Layer& mul = plan.steps[0][1].subgraph->front();
  EXPECT_EQ(plan.steps[0][1].stepId, 0) << "neither waits for the other";

  // Operand 0 is the input `x`, and operand 1 the constant `two`.
  EXPECT_NE(add.GetInput(0), mul.GetInput(0));
  EXPECT_EQ(static_cast<qir::Input*>(add.GetInput(0))->link,
            static_cast<qir::Input*>(mul.GetInput(0))->link);
  EXPECT_NE(add.GetInput(1), mul.GetInput(1));
  EXPECT_EQ(AsConstant(add.GetInput(1))->data, AsConstant(mul.GetInput(1))->data);
}

// An IfLayer has two graphs of its own, its branches. Here one branch has a ReLU, which only the
// GPU supports, and the other one a Tanh, which only NEON supports. Only the QVM can run an IfLayer
// whose branches run on other targets.
TEST_F(ExecutionPlannerTest, TheGraphsOfAnIfLayerRunOnItsTargetUnlessThatIsTheQvm) {
  const struct {
    TargetId::Kind runsIf;
    std::vector<std::vector<std::string>> expected;
  } cases[] = {
      {TargetId::GPU, {}},  // no plan, since the GPU would have to run the Tanh, too
      {TargetId::QVM,
       {{"0 QVM: IfLayer OutputLayer"},
        {"0 GPU: ReLULayer OutputLayer"},
        {"0 NEON: TanhLayer OutputLayer"}}},
  };
  for (const auto& [runsIf, expected] : cases) {
    targets.clear();
    AddTarget(TargetId::QVM, [=](const Layer& layer) {
      return layer.Is<qir::IfLayer>() && runsIf == TargetId::QVM;
    });
    AddTarget(TargetId::GPU, [=](const Layer& layer) {
      return !layer.Is<qir::TanhLayer>() && !(layer.Is<qir::IfLayer>() && runsIf == TargetId::QVM);
    });
    AddTarget(TargetId::NEON, Only<qir::TanhLayer>());

    // Make the graph of the network, and one for each branch.
    qir::Context ownContext;
    qir::Module& module = ownContext.GetModule();
    Graph* graphs[] = {module.AddGraph(), module.AddGraph(), module.AddGraph()};
    Tensor* inputs[3];
    for (int i = 0; i < 3; ++i) inputs[i] = AddInput(*graphs[i], kFloats);
    auto* branch = qir::GraphBuilder(*graphs[0])
                       .Create<qir::IfLayer>(kFloats, {/*condition=*/inputs[0], inputs[0]});
    for (auto [link, target] : {std::pair(&branch->subgraphs.first, graphs[1]),
                                std::pair(&branch->subgraphs.second, graphs[2])}) {
      link->user = branch;
      link->Set(target);
    }

    AddOutput(*graphs[0], branch->GetOutput());
    AddOutput(
        *graphs[1],
        qir::GraphBuilder(*graphs[1]).Create<qir::ReLULayer>(kFloats, {inputs[1]})->GetOutput());
    AddOutput(
        *graphs[2],
        qir::GraphBuilder(*graphs[2]).Create<qir::TanhLayer>(kFloats, {inputs[2]})->GetOutput());

    const ExecutionPlan plan = FindExecutionPlan(module, targets, hints);
    std::vector<std::vector<std::string>> texts;
    for (const auto& steps : plan.steps) texts.push_back(Describe(steps));
    EXPECT_EQ(texts, expected);
  }
}

// Four ReLUs have hints, each with a target and a group. Layers of different groups can't be in the
// same step, so the first two ReLUs are separated, though both run on the GPU.
//
// There is no IMG, which the last hint names, so its ReLU goes to the first target that supports
// it. That is NEON, since the QVM always counts as the last one. The Tanh, which has no hint, also
// goes there, but belongs to no group, so it has a step of its own.
TEST_F(ExecutionPlannerTest, HintsChooseTheTargetAndKeepTheirGroupsApart) {
  for (auto kind : {TargetId::QVM, TargetId::NEON, TargetId::GPU}) AddTarget(kind);
  Tensor* value = AddInput(graph, kFloats);
  for (auto [target, group] :
       {std::pair(TargetId::GPU, 1), {TargetId::GPU, 2}, {TargetId::GPU, 2}, {TargetId::IMG, 2}}) {
    value = Add<qir::ReLULayer>({value});
    hints.AddHint(*value->GetProducer(), {target, static_cast<uint8_t>(group)});
  }
  AddOutput(graph, Add<qir::TanhLayer>({value}));
  EXPECT_THAT(Describe(Plan().steps.at(0)),
              ElementsAre("0 GPU: ReLULayer OutputLayer", "1 GPU: ReLULayer ReLULayer OutputLayer",
                          "2 NEON: ReLULayer OutputLayer", "3 NEON: TanhLayer OutputLayer"));
}

TEST_F(ExecutionPlannerTest, AGraphWithAnUnsupportedLayerStaysAsItIs) {
  AddTarget(TargetId::GPU, AllBut<qir::TanhLayer>());
  AddOutput(graph, Add<qir::TanhLayer>({AddInput(graph, kFloats)}));
  EXPECT_THAT(Plan().steps, IsEmpty());
  EXPECT_EQ(graph.size(), 2u) << "the Tanh and the output";

  // There is no plan for a graph without layers, either.
  qir::Context empty;
  empty.GetModule().AddGraph();
  EXPECT_THAT(FindExecutionPlan(empty.GetModule(), targets, hints).steps, IsEmpty());
}

// A layer can have the annotation "deviceGroupId". The step has three layers, and each case lists
// the values for the first ones. The others have no annotation. The step's group is 0 if the layers
// don't agree on a number from 1 to 255.
TEST_F(ExecutionPlannerTest, AStepHasTheDeviceGroupThatItsAnnotatedLayersAgreeOn) {
  const struct {
    std::vector<int64_t> groups;
    int expected;
  } cases[] = {{{3, 3}, 3}, {{3, 4}, 0}, {{300}, 0}, {{-1}, 0}, {{}, 0}};
  AddTarget(TargetId::GPU);
  for (const auto& [groups, expected] : cases) {
    qir::Context ownContext;
    Graph& ownGraph = *ownContext.GetModule().AddGraph();
    Tensor* value = AddInput(ownGraph, kFloats);
    for (int i = 0; i < 3; ++i) {
      value = qir::GraphBuilder(ownGraph).Create<qir::ReLULayer>(kFloats, {value})->GetOutput();
    }
    auto layer = ownGraph.begin();
    for (int64_t group : groups) {
      layer++->annotations.Set(ownContext.InternString("deviceGroupId"),
                               ownContext.CreateAnnotation(qir::AnnotationKind::Int64, group));
    }
    const ExecutionPlan plan = FindExecutionPlan(ownContext.GetModule(), targets, hints);
    EXPECT_EQ(plan.steps.at(0).at(0).deviceGroup, expected);
  }
}

}  // namespace
}  // namespace quiren::compiler
