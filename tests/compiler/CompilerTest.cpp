#include <gmock/gmock.h>

#include <map>
#include <sstream>

#include "common/Profiler.h"
#include "compiler/Compiler.h"
#include "compiler/TargetPriority.h"
#include "host/platform/LogRecords.h"
#include "host/platform/Properties.h"
#include "qir/GraphBuilder.h"
#include "tests/support/TestBackend.h"

namespace quiren::compiler {
namespace {

using qir::DataType;
using qir::Tensor;
using test::Only;
using test::TestBackend;
using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;

// Compiles chains of layers with one operand each for test backends, and runs them.
class CompilerTest : public testing::Test {
 protected:
  // Registers four targets, each with its traits. A target without traits supports no layer.
  void Register(std::map<TargetId::Kind, test::TestBackendTraits> traits) {
    for (auto kind : {TargetId::QVM, TargetId::EDMA_3_0, TargetId::NEON, TargetId::GPU}) {
      if (TargetRegistry::Get().IsRegistered(kind)) continue;
      const auto found = traits.find(kind);
      TestBackend::Register(
          targets, kind,
          found == traits.end() ? test::TestBackendTraits{.supports = Only<>()} : found->second);
    }
  }

  // Makes the graph a chain of layers between an input and an output. `layers` are functions that
  // add one layer each, such as Add<qir::NegLayer>.
  void AddLayers(std::initializer_list<Tensor* (*)(qir::GraphBuilder&, Tensor*)> layers) {
    qir::GraphBuilder builder(graph);
    const qir::IOLink first(/*position=*/0, /*linkId=*/0, /*frontend=*/true);
    Tensor* value = graph.AddInput(kShape, first);
    for (auto* add : layers) value = add(builder, value);
    graph.AddOutput(value, first);
  }
  // Adds a layer of class T that reads `input`, and returns its result.
  template <typename T>
  static Tensor* Add(qir::GraphBuilder& builder, Tensor* input) {
    return builder.Create<T>(input->shape, {input})->GetOutput();
  }

  // Compiles the graph for NEON and the GPU, and for EDMA if `bridgesOnEdma` is true. `arguments`
  // are command-line options. `printed` then holds what they let the compiler print.
  CompileStatus CompileWith(std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), "program");
    CompilerOptions options(*GlobalOptions().Parse(arguments));
    options.targets = {TargetId::NEON, TargetId::GPU};
    if (bridgesOnEdma) options.targets.push_back(TargetId::EDMA_3_0);
    std::ostringstream report;
    const CompileStatus status = Compile(context.GetModule(), options, *runtime, &report);
    printed = report.str();
    return status;
  }

  // Returns the targets of the compiled results, in the order in which these run.
  std::vector<std::string_view> GetOrder() const {
    std::vector<std::string_view> order;
    for (const auto& result : runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults) {
      order.push_back(TargetId::KindName(result->GetTargetKind()));
    }
    return order;
  }

  // Runs the compiled network on the six elements of its input, and returns its output.
  std::vector<float> Infer(std::vector<float> input) {
    std::vector<float> output(input.size());
    EXPECT_TRUE(runtime->Prepare());
    EXPECT_TRUE(runtime->SetInferenceInput(0, input.data(), input.size() * sizeof(float)));
    EXPECT_TRUE(runtime->SetInferenceOutput(0, output.data(), output.size() * sizeof(float)));
    EXPECT_TRUE(runtime->Inference());
    return output;
  }

  const qir::Shape kShape{DataType::Float32, {1, 1, 2, 3}};
  test::TestTargets targets;
  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  std::unique_ptr<Runtime> runtime = Runtime::CreateDefault();
  std::string printed;
  bool bridgesOnEdma = false;  // whether EDMA is a target, too, and converts between the others
};

// Only the GPU can run ExpLayers, and only NEON can run NegLayers, so each layer becomes a step.
TEST_F(CompilerTest, ShowsThePlanOfAChainOverTwoTargets) {
  Register({{TargetId::GPU, {.supports = Only<qir::ExpLayer>()}},
            {TargetId::NEON, {.supports = Only<qir::NegLayer>()}}});
  AddLayers({Add<qir::ExpLayer>, Add<qir::NegLayer>, Add<qir::ExpLayer>});
  EXPECT_EQ(CompileWith({"--show-exec-plan", "--disable-graph-bridging"}), CompileStatus::kSuccess);
  EXPECT_EQ(printed, R"(===Graph[0] has 3 Execution Step(s)===
Graph[0] Step[0]
ExecutionStep
 ├ StepId: 0
 ├ Target: GPU
 └ Subgraph:
   ├ ExpLayer
   └ Output: OpResult (internal)

Graph[0] Step[1]
ExecutionStep
 ├ StepId: 1
 ├ Target: NEON
 └ Subgraph:
   ├ NegLayer
   └ Output: OpResult (internal)

Graph[0] Step[2]
ExecutionStep
 ├ StepId: 2
 ├ Target: GPU
 └ Subgraph:
   ├ ExpLayer
   └ Output: OpResult (external)

===End of Graph[0]===

TargetExecutionOrder: 
 ├ GPU
 ├ NEON
 └ GPU

)");
  EXPECT_THAT(Infer({0, 0, 0, 0, 0, 0}), Each(std::exp(-1.0f)));  // exp(-exp(0))
}

// This transpose only moves an extent of 1, so a pass would make it a reshape. But then it would
// have to run on NEON, and the planner prefers the GPU.
TEST_F(CompilerTest, ALayerIsNotRewrittenIfThatMovesItToALesserTarget) {
  const auto transpose = [](qir::GraphBuilder& builder, Tensor* x) -> Tensor* {
    Tensor* order = builder.context.CreateConstant<int32_t>({DataType::Int32, {4}}, {0, 2, 1, 3});
    const qir::Shape result(x->shape.type, {1, 2, 1, 3});
    return builder.Create<qir::TransposeLayer>(result, {x, order})->GetOutput();
  };
  Register({{TargetId::GPU, {.supports = Only<qir::TransposeLayer>()}},
            {TargetId::NEON, {.supports = Only<qir::TransposeLayer, qir::ReshapeLayer>()}}});
  AddLayers({transpose});
  EXPECT_EQ(CompileWith({}), CompileStatus::kSuccess);
  EXPECT_THAT(GetOrder(), ElementsAre("GPU"));
}

TEST_F(CompilerTest, ProfilesItsPassesAndBackends) {
  Register({{TargetId::GPU, {.supports = Only<qir::ExpLayer>()}},
            {TargetId::NEON, {.supports = Only<qir::NegLayer>()}}});
  AddLayers({Add<qir::ExpLayer>, Add<qir::NegLayer>, Add<qir::ExpLayer>});

  // Compile with the profiler enabled. It writes its reports to the log.
  host::SetSystemProperty("debug.quiren.runtime.EnableProfiler", "true");
  util::Profiler::ReadSettings();
  host::TakeLogTexts();
  EXPECT_EQ(CompileWith({}), CompileStatus::kSuccess);
  util::Profiler::PrintReports(/*inferences=*/1);
  host::ResetSystemProperties();
  util::Profiler::ReadSettings();

  // The GPU's backend ran twice, once for each ExpLayer.
  const auto texts = host::TakeLogTexts();
  EXPECT_THAT(texts, Contains(testing::ContainsRegex(" 2, -----------, GPU Backend")));
  EXPECT_THAT(texts, Contains(HasSubstr("GraphCoordinatingPass")));
  EXPECT_THAT(texts, Contains(HasSubstr("BindHardwareSemaphorePass")));
  EXPECT_THAT(texts, Each(testing::Not(HasSubstr("timer"))));
}

// Here, each target supports all layers. The planner prefers the GPU to NEON, the CPU.
TEST_F(CompilerTest, LayersThatOneTargetSupportsBecomeOneStep) {
  Register({{TargetId::QVM, {}}, {TargetId::GPU, {}}, {TargetId::NEON, {}}});
  AddLayers({Add<qir::ExpLayer>, Add<qir::NegLayer>, Add<qir::ExpLayer>});
  EXPECT_EQ(CompileWith({}), CompileStatus::kSuccess);
  EXPECT_EQ(printed, "");  // no option asks for anything
  EXPECT_THAT(GetOrder(), ElementsAre("GPU"));
}

// Both backends pause while they compile, until the compiler resumes them. The network computes
// -(x * x), which shows that they have finished.
TEST_F(CompilerTest, ResumesBackendsThatSuspend) {
  Register({{TargetId::GPU, {.supports = Only<qir::SquareLayer>(), .suspends = true}},
            {TargetId::NEON, {.supports = Only<qir::NegLayer>(), .suspends = true}}});
  AddLayers({Add<qir::SquareLayer>, Add<qir::NegLayer>});
  ASSERT_EQ(CompileWith({}), CompileStatus::kSuccess);
  EXPECT_THAT(Infer({1, 2, 3, 4, 5, 6}), ElementsAre(-1, -4, -9, -16, -25, -36));
}

// The GPU pads its result from 3 to 8 channels in memory, and NEON needs it without padding. So the
// QVM has to run a conversion between them. The network computes -(x * x).
TEST_F(CompilerTest, ConvertsATensorThatTwoTargetsLayOutDifferently) {
  Register({{TargetId::QVM, {.supports = Only<qir::RelayoutLayer>()}},
            {TargetId::GPU, {.supports = Only<qir::SquareLayer>(), .paddedChannels = 8}},
            {TargetId::NEON, {.supports = Only<qir::NegLayer>()}}});
  AddLayers({Add<qir::SquareLayer>, Add<qir::NegLayer>});
  ASSERT_EQ(CompileWith({"--show-exec-plan"}), CompileStatus::kSuccess);
  EXPECT_THAT(printed, HasSubstr("TargetExecutionOrder: \n ├ GPU\n ├ QVM\n └ NEON\n\n"));
  EXPECT_THAT(Infer({1, 2, 3, 4, 5, 6}), ElementsAre(-1, -4, -9, -16, -25, -36));
}

// The parameter says whether the backends suspend until their memory is placed.
class RelaxationTest : public CompilerTest, public testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(Waiting, RelaxationTest, testing::Bool());

// The network computes -(x * x) in half precision, in which the square of 300 is infinite. The QVM
// converts the caller's 32-bit floats before, and the result after that.
TEST_P(RelaxationTest, InputsAndOutputsOfAHalfPrecisionNetworkStayFloat32) {
  Register({{TargetId::QVM, {.supports = Only<qir::CastLayer, qir::RelayoutLayer>()}},
            {TargetId::GPU, {.supports = Only<qir::SquareLayer>(), .suspends = GetParam()}},
            {TargetId::NEON,
             {.supports = Only<qir::NegLayer>(), .paddedChannels = 8, .suspends = GetParam()}}});
  AddLayers({Add<qir::SquareLayer>, Add<qir::NegLayer>});
  ASSERT_EQ(CompileWith({"--relax-fp32"}), CompileStatus::kSuccess);
  EXPECT_THAT(GetOrder(), ElementsAre("QVM", "GPU", "NEON", "QVM"));
  EXPECT_THAT(Infer({1, 2, 3, 4, 5, 300}), ElementsAre(-1, -4, -9, -16, -25, -INFINITY));
}

// The parameter says whether the memory of all steps is placed together.
class PlacementTest : public CompilerTest, public testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(Global, PlacementTest, testing::Bool());

// The GPU passes a tensor to EDMA, which removes its padding and passes the result to NEON. For
// each of these two tensors, the step that writes it and the step that reads it must get the same
// place in L1. If each backend places its objects alone, the compiler tells it no places.
TEST_P(PlacementTest, ATensorLiesAtTheSamePlaceForTheStepsThatShareIt) {
  RegisterTargetPriority(TargetId::EDMA_3_0, /*priority=*/20);  // lets EDMA run conversions
  bridgesOnEdma = true;
  Register({{TargetId::EDMA_3_0, {.supports = Only<qir::RelayoutLayer>(), .suspends = true}},
            {TargetId::GPU,
             {.supports = Only<qir::SquareLayer>(), .paddedChannels = 8, .suspends = true}},
            {TargetId::NEON, {.supports = Only<qir::NegLayer>(), .suspends = true}}});
  AddLayers({Add<qir::SquareLayer>, Add<qir::NegLayer>});

  std::vector<std::string> arguments = {"--l1-size-kb=64"};
  if (!GetParam()) arguments.push_back("--disable-gba");  // each backend places its objects alone
  ASSERT_EQ(CompileWith(arguments), CompileStatus::kSuccess);
  EXPECT_THAT(GetOrder(), ElementsAre("GPU", "EDMA_3_0", "NEON"));
  EXPECT_THAT(Infer({1, 2, 3, 4, 5, 6}), ElementsAre(-1, -4, -9, -16, -25, -36));

  // Compare the places that the compiler has told the writer and the reader of each tensor.
  const auto& results = runtime->GetCompiledNetwork()->GetFirstGraph().mCompiledResults;
  const dla::TransitMap transit = dla::BuildTransitMap(results);
  ASSERT_EQ(transit.producers.size(), 2u);
  for (const auto& [link, writer] : transit.producers) {
    const dla::IOEntry& reader = *transit.consumers.at(link).at(0);
    const MemoryHints& hints = TestBackend::GetHints(*results[writer->mCompiledResultIdx]);
    ASSERT_EQ(hints.empty(), !GetParam());
    if (hints.empty()) continue;
    const MemoryHint& hint = hints.at(writer->mId);
    EXPECT_TRUE(hint.FixesL1Placement());
    EXPECT_EQ(hint, TestBackend::GetHints(*results[reader.mCompiledResultIdx]).at(reader.mId));
  }
}

// NEON pads its result to 8 channels, so it must be converted for the caller. The QVM would do
// that.
TEST_F(CompilerTest, FailsIfAConversionCantBeCompiled) {
  targets.Add(TargetId::QVM, Only<>());  // compiles nothing
  Register({{TargetId::NEON, {.paddedChannels = 8}}});
  AddLayers({Add<qir::NegLayer>});
  host::TakeLogTexts();
  EXPECT_EQ(CompileWith({}), CompileStatus::kCreateAdapterGraphs);
  EXPECT_THAT(
      host::TakeLogTexts(),
      testing::IsSupersetOf({"ERROR: Fail to emit native code with GraphsCoordinator target (QVM)",
                             "ERROR: Fail to run GraphCoordinatingPass"}));
  EXPECT_EQ(runtime->GetCompiledNetwork(), nullptr);
}

// NEON pads its result to 8 channels, so it must be converted for the caller.
TEST_F(CompilerTest, FailsIfItNeedsAConversionButMayNotMakeAny) {
  Register({{TargetId::NEON, {.paddedChannels = 8}}});
  AddLayers({Add<qir::NegLayer>});
  EXPECT_EQ(CompileWith({"--disable-graph-bridging"}), CompileStatus::kCreateAdapterGraphs);
  EXPECT_EQ(runtime->GetCompiledNetwork(), nullptr);
}

TEST_F(CompilerTest, FailsIfABackendFails) {
  targets.Add(TargetId::NEON);  // compiles nothing
  Register({});
  AddLayers({Add<qir::NegLayer>});
  host::TakeLogTexts();
  EXPECT_EQ(CompileWith({}), CompileStatus::kTargetCodeGen);
  EXPECT_THAT(host::TakeLogTexts(), ElementsAre("ERROR: Fail to emit native code for NEON"));
}

// The devices would keep memory that the next compilation may need.
TEST_F(CompilerTest, EachCompilationBeginsWithoutTheDevicesOfTheLastOne) {
  Register({{TargetId::NEON, {}}});
  AddLayers({Add<qir::NegLayer>});
  EXPECT_EQ(CompileWith({}), CompileStatus::kSuccess);
  EXPECT_TRUE(runtime->HasDevice(TargetId::NEON));

  // This compilation fails, since the layers have moved into the plan of the first one.
  EXPECT_EQ(CompileWith({}), CompileStatus::kInvalidModule);
  EXPECT_FALSE(runtime->HasDevice(TargetId::NEON));
}

TEST_F(CompilerTest, FailsIfThereIsNoDevice) {
  Register({{TargetId::NEON, {}}});
  targets.SetDevice(TargetId::NEON, [](Runtime&) { return nullptr; });
  AddLayers({Add<qir::NegLayer>});
  host::TakeLogTexts();
  EXPECT_EQ(CompileWith({}), CompileStatus::kTargetCodeGen);
  EXPECT_THAT(host::TakeLogTexts(), Contains("ERROR: Fail to create device for NEON"));
}

// The first graph is valid, and the second isn't. So the compiler makes no plan that it could
// print.
TEST_F(CompilerTest, ChecksAllGraphsBeforeAnyPassRuns) {
  Register({{TargetId::NEON, {}}});
  AddLayers({Add<qir::NegLayer>});
  context.GetModule().AddGraph();  // has no output
  EXPECT_EQ(CompileWith({"--show-exec-plan"}), CompileStatus::kInvalidModule);
  EXPECT_EQ(printed, "");
}

TEST_F(CompilerTest, FailsIfNoTargetSupportsALayer) {
  Register({});
  AddLayers({Add<qir::NegLayer>});
  EXPECT_EQ(CompileWith({"--show-exec-plan"}), CompileStatus::kNoExecPlan);
  EXPECT_EQ(printed, "");
}

// The input, the output and the tensor between the two layers have 6 floats each, that is, 24
// bytes. Each cell of the table has the size of the buffers and, in parentheses, of the objects in
// them.
TEST_F(CompilerTest, PrintsHowMuchMemoryEachTargetUses) {
  Register({{TargetId::NEON, {}}});
  AddLayers({Add<qir::NegLayer>, Add<qir::ExpLayer>});
  ASSERT_EQ(CompileWith({"--show-memory-summary", "--l1-size-kb=1"}), CompileStatus::kSuccess);
  EXPECT_EQ(printed, R"(============== NEON ==============
 L1 Size(bytes) = 1024
 L2 Size(bytes) = 0
Buffer allocation summary:
         \               UNKNOWN                    L1                    L2                  DRAM
Input              0(         0)         0(         0)         0(         0)        24(        24)
Output             0(         0)         0(         0)         0(         0)        24(        24)
Temporary          0(         0)         0(         0)         0(         0)        24(        24)
Static             0(         0)         0(         0)         0(         0)         0(         0)
)");
}

TEST_F(CompilerTest, StoresOptionsAndUnreadInputsForTheRuntime) {
  Register({{TargetId::NEON, {}}});
  AddLayers({Add<qir::NegLayer>});
  graph.AddInput(kShape, {/*position=*/1, /*linkId=*/0, /*frontend=*/true});  // no layer reads it
  ASSERT_EQ(CompileWith({"--suppress-output", "--l1-size-kb=1024"}), CompileStatus::kSuccess);
  const dla::CompiledNetwork& network = *runtime->GetCompiledNetwork();
  // The upper half holds NetworkFlags: suppressOutputConversion is bit 1, scratchKilobytes begins
  // at bit 2.
  EXPECT_EQ(network.mHeader.mValue >> 32, 2u | 1024u << 2);

  // The network lists input 1, too, although no layer reads it.
  const auto& inputs = network.mGraphs.front()->mIOMap.mInputMap.mData;
  ASSERT_EQ(inputs.size(), 2u);
  EXPECT_TRUE(inputs[1].at(0).IsUnread());
}

}  // namespace
}  // namespace quiren::compiler
