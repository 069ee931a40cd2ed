#include <gmock/gmock.h>

#include <map>
#include <set>

#include "compiler/Compiler.h"
#include "compiler/planner/ExecutionPlanner.h"
#include "tests/support/RandomGraph.h"
#include "tests/support/TestTarget.h"

namespace quiren::compiler {
namespace {

using qir::DataType;
using qir::Layer;
using test::Only;
using test::TestTarget;
using testing::ElementsAre;
using testing::Pair;

// The kinds of layers that each target runs behind the passes, on a machine with an accelerator and
// a processor.
std::map<std::string_view, std::string> Place(qir::Module& module, TestTarget::Predicate kipu,
                                              TestTarget::Predicate neon,
                                              std::vector<std::string> arguments = {}) {
  test::TestTargets targets;
  targets.Add(TargetId::QVM, Only<>());
  targets.Add(TargetId::KIPU, std::move(kipu));
  targets.Add(TargetId::NEON, std::move(neon));
  arguments.insert(arguments.begin(), "program");
  CompilerOptions options(*GlobalOptions().Parse(arguments));
  options.targets = {TargetId::NEON, TargetId::KIPU};
  EXPECT_EQ(RunQirPasses(BuildQirPipeline(options), module).status, CompileStatus::kSuccess);
  const ExecutionPlan plan = FindExecutionPlan(module, CreateTargets(options), {});
  EXPECT_FALSE(plan.steps.empty());
  std::map<std::string_view, std::string> layers;
  for (const auto& steps : plan.steps) {
    for (const ExecutionStep& step : steps) {
      for (const Layer& layer : *step.subgraph) {
        if (layer.Is<qir::OutputLayer>()) continue;
        layers[TargetId::KindName(step.target)] += std::string(layer.GetKindName()) + " ";
      }
    }
  }
  return layers;
}

bool TakeAll(const Layer&) { return true; }

// Four element-wise layers compute the same as these two.
TEST(QirPipelineTest, LayersOfTwoTargetsOnlyMoveToTheBetterOne) {
  const auto place = [](TestTarget::Predicate kipu, TestTarget::Predicate neon) {
    qir::Context context;
    qir::Graph& graph = *context.GetModule().AddGraph();
    qir::GraphBuilder builder(graph);
    const qir::Shape shape(DataType::Float32, {4});
    auto* log = builder.Create<qir::LogLayer>(shape, {graph.AddInput(shape, {0, 0, true})});
    auto* tanh = builder.Create<qir::TanhLayer>(shape, {log->GetOutput()});
    graph.AddOutput(tanh->GetOutput(), {0, 0, true});
    return Place(context.GetModule(), std::move(kipu), std::move(neon));
  };
  const std::string others =
      "ElementWiseMulLayer ElementWiseAddLayer ElementWiseDivLayer ElementWiseSubLayer ";
  const auto isNoLog = [](const Layer& layer) { return !layer.Is<qir::LogLayer>(); };
  for (const TestTarget::Predicate& neon : {TestTarget::Predicate(TakeAll), {isNoLog}}) {
    EXPECT_THAT(place(Only<qir::LogLayer>(), neon),
                ElementsAre(Pair("KIPU", "LogLayer "), Pair("NEON", "TanhLayer ")));
  }
  EXPECT_THAT(place(Only<qir::LogLayer, qir::ElementWiseBase>(), TakeAll),
              ElementsAre(Pair("KIPU", others)));
  const auto isOther = [](const Layer& layer) { return !layer.Is<qir::ElementWiseBase>(); };
  EXPECT_THAT(place(Only<qir::LogLayer, qir::ElementWiseBase>(), isOther),
              ElementsAre(Pair("KIPU", others)));
  // Nobody runs the first.
  EXPECT_THAT(place(Only<qir::TanhLayer>(), Only<qir::ElementWiseBase>()),
              ElementsAre(Pair("NEON", others)));
}

// The accelerator has no signed bytes, but those become unsigned.
TEST(QirPipelineTest, WhatATargetTakesInTheEndIsNotRephrased) {
  const auto isUnsigned = [](const Layer& layer) {
    return layer.GetInput(0)->shape.type == DataType::UInt8Asymmetric;
  };
  const auto isNoSplit = [](const Layer& layer) { return !layer.Is<qir::SplitLayer>(); };
  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  const auto makeShape = [](uint32_t extent) {
    return qir::Shape(DataType::Int8Asymmetric, {extent}, 0.5f, 0);
  };
  auto* split = qir::GraphBuilder(graph).Create<qir::SplitLayer>(
      std::vector(2, makeShape(2)), {graph.AddInput(makeShape(4), {0, 0, true})}, 0u, true);
  graph.AddOutput(split->GetOutput(0), {0, 0, true});
  EXPECT_THAT(Place(context.GetModule(), isUnsigned, isNoSplit, {"--int8-to-uint8"})["KIPU"],
              testing::HasSubstr("SplitLayer"));
}

// The accelerator takes this network, in half precision if it is relaxed, and nothing else: no
// other kind of layer, and none of its kinds with other types.
class Network : public test::RandomGraph {
 public:
  Network(uint32_t seed, bool isRelaxed) : RandomGraph(seed), isRelaxed_(isRelaxed) {
    for (int i = 0; i < 12; ++i) AddLayers();
    AddOutputs();
    for (const Layer& layer : graph) {
      Form form = GetForm(layer);
      for (DataType* type : {&form.input, &form.result}) {
        if (isRelaxed && *type == DataType::Float32) *type = DataType::Float16;
      }
      forms_.insert(form);
    }
  }
  void TestBody() override {}

  // What the processor gets behind the passes of this level.
  std::string GetRest(const char* level) {
    const auto isKnown = [this](const Layer& layer) {
      return layer.Is<qir::IdentityLayer>() || forms_.contains(GetForm(layer));
    };
    std::vector<std::string> arguments = {level};
    if (isRelaxed_) arguments.push_back("--relax-fp32");
    return Place(context.GetModule(), isKnown, TakeAll, arguments)["NEON"];
  }

 private:
  struct Form {
    qir::LayerKind kind;
    DataType input, result;
    auto operator<=>(const Form&) const = default;
  };
  static Form GetForm(const Layer& layer) {
    const DataType input = layer.GetInput(0)->shape.type;
    return {layer.GetKind(), input,
            layer.HasSingleOutput() ? layer.GetOutput()->shape.type : input};
  }

  const bool isRelaxed_;
  std::set<Form> forms_;
};

TEST(QirPipelineTest, NoPassMovesLayersToTheProcessor) {
  for (uint32_t seed = 0; seed < 500; ++seed) {
    for (const bool isRelaxed : {false, true}) {
      const std::string without = Network(seed, isRelaxed).GetRest("--opt=0");
      ASSERT_EQ(Network(seed, isRelaxed).GetRest("--opt=2"), without)
          << "seed " << seed << (isRelaxed ? ", relaxed" : "");
    }
  }
}

}  // namespace
}  // namespace quiren::compiler
