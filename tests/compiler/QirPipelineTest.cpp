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

// Runs the compiler's passes and the planner for a machine with an accelerator (KIPU) and a CPU
// (NEON). `kipu` and `neon` return whether the accelerator and the CPU support a layer. Returns the
// kinds of the layers that each target gets, by the target's name: for instance,
// {{"KIPU", "LogLayer "}, {"NEON", "TanhLayer "}}. `arguments` are options such as "--opt=0".
std::map<std::string_view, std::string> PlaceLayers(qir::Module& module, TestTarget::Predicate kipu,
                                                    TestTarget::Predicate neon,
                                                    std::vector<std::string> arguments = {}) {
  test::TestTargets targets;
  targets.Add(TargetId::QVM, Only<>());  // supports no layer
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

bool SupportsAll(const Layer&) { return true; }

// A pass can replace the LogLayer and the TanhLayer by four element-wise layers. It mustn't do that
// if work moves from the accelerator (KIPU) to the CPU (NEON), which is the worse target.
TEST(QirPipelineTest, ReplacesLayersOfTwoTargetsOnlyIfTheBetterTargetGetsAll) {
  // Returns what PlaceLayers returns for tanh(log(x)).
  const auto place = [](TestTarget::Predicate kipu, TestTarget::Predicate neon) {
    qir::Context context;
    qir::Graph& graph = *context.GetModule().AddGraph();
    qir::GraphBuilder builder(graph);
    const qir::Shape shape(DataType::Float32, {4});
    auto* log = builder.Create<qir::LogLayer>(shape, {graph.AddInput(shape, {0, 0, true})});
    auto* tanh = builder.Create<qir::TanhLayer>(shape, {log->GetOutput()});
    graph.AddOutput(tanh->GetOutput(), {0, 0, true});
    return PlaceLayers(context.GetModule(), std::move(kipu), std::move(neon));
  };
  const std::string replacement =
      "ElementWiseMulLayer ElementWiseAddLayer ElementWiseDivLayer ElementWiseSubLayer ";

  // The accelerator supports the LogLayer, but not the element-wise layers. So both layers stay,
  // whether or not the CPU supports the LogLayer, too.
  const auto isNoLog = [](const Layer& layer) { return !layer.Is<qir::LogLayer>(); };
  for (const TestTarget::Predicate& neon : {TestTarget::Predicate(SupportsAll), {isNoLog}}) {
    EXPECT_THAT(place(Only<qir::LogLayer>(), neon),
                ElementsAre(Pair("KIPU", "LogLayer "), Pair("NEON", "TanhLayer ")));
  }

  // The accelerator supports all element-wise layers, so it gets them, whether or not the CPU
  // supports them, too.
  EXPECT_THAT(place(Only<qir::LogLayer, qir::ElementWiseBase>(), SupportsAll),
              ElementsAre(Pair("KIPU", replacement)));
  const auto isOther = [](const Layer& layer) { return !layer.Is<qir::ElementWiseBase>(); };
  EXPECT_THAT(place(Only<qir::LogLayer, qir::ElementWiseBase>(), isOther),
              ElementsAre(Pair("KIPU", replacement)));

  // No target supports the LogLayer, so it is replaced in any case.
  EXPECT_THAT(place(Only<qir::TanhLayer>(), Only<qir::ElementWiseBase>()),
              ElementsAre(Pair("NEON", replacement)));
}

// The accelerator (KIPU) only supports unsigned 8-bit types, and the CPU no SplitLayer. So at first
// no target supports this SplitLayer, which has a signed type. But "--int8-to-uint8" makes the type
// unsigned, before a pass replaces the layers that no target supports.
TEST(QirPipelineTest, ALayerThatItsTargetSupportsAfterLaterPassesIsNotReplaced) {
  const auto isUnsigned = [](const Layer& layer) {
    return layer.GetInput(0)->shape.type == DataType::UInt8Asymmetric;
  };
  const auto isNoSplit = [](const Layer& layer) { return !layer.Is<qir::SplitLayer>(); };
  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  const auto makeShape = [](uint32_t extent) {
    return qir::Shape(DataType::Int8Asymmetric, {extent}, /*scale=*/0.5f, /*zeroPoint=*/0);
  };
  auto* split = qir::GraphBuilder(graph).Create<qir::SplitLayer>(
      std::vector(2, makeShape(2)), {graph.AddInput(makeShape(4), {0, 0, true})}, 0u, true);
  graph.AddOutput(split->GetOutput(0), {0, 0, true});

  EXPECT_THAT(PlaceLayers(context.GetModule(), isUnsigned, isNoSplit, {"--int8-to-uint8"})["KIPU"],
              testing::HasSubstr("SplitLayer"));
}

// With "--int8-to-uint8", a conversion behind the input makes it unsigned. Then the network's own
// conversion to the same unsigned type has nothing left to do, and no target may support it.
TEST(QirPipelineTest, AnInputIsNotMadeUnsignedTwice) {
  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  const qir::Shape input(DataType::Int8Asymmetric, {4}, /*scale=*/0.5f, /*zeroPoint=*/-128);
  const qir::Shape result(DataType::UInt8Asymmetric, {4}, /*scale=*/0.5f, /*zeroPoint=*/0);
  auto* conversion = qir::GraphBuilder(graph).Create<qir::RequantizeLayer>(
      result, {graph.AddInput(input, {0, 0, true})});
  graph.AddOutput(conversion->GetOutput(), {0, 0, true});
  EXPECT_THAT(PlaceLayers(context.GetModule(), SupportsAll, SupportsAll, {"--int8-to-uint8"}),
              ElementsAre(Pair("KIPU", "RequantizeLayer ")));
}

// A random network, for an accelerator that supports just the kinds of layers in it, and each only
// with the types that it has here: in half precision if `isRelaxed`.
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

  // Returns the layers that the CPU gets after the passes of this optimization level.
  std::string GetLayersOnCpu(const char* level) {
    const auto isSupported = [this](const Layer& layer) {
      return layer.Is<qir::IdentityLayer>() || forms_.contains(GetForm(layer));
    };
    std::vector<std::string> arguments = {level};
    if (isRelaxed_) arguments.push_back("--relax-fp32");
    return PlaceLayers(context.GetModule(), isSupported, SupportsAll, arguments)["NEON"];
  }

 private:
  // What the accelerator's support for a layer depends on: its kind, and the types of its first
  // operand and of its result.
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

// Plans random networks for an accelerator that supports just their layers, and a CPU that
// supports every layer. With optimisations, the CPU must get the same layers as without them.
TEST(QirPipelineTest, NoPassMovesLayersFromTheAcceleratorToTheCpu) {
  for (uint32_t seed = 0; seed < 500; ++seed) {
    for (const bool isRelaxed : {false, true}) {
      const std::string withoutOptimization = Network(seed, isRelaxed).GetLayersOnCpu("--opt=0");
      ASSERT_EQ(Network(seed, isRelaxed).GetLayersOnCpu("--opt=2"), withoutOptimization)
          << "seed " << seed << (isRelaxed ? ", relaxed" : "");
    }
  }
}

}  // namespace
}  // namespace quiren::compiler
