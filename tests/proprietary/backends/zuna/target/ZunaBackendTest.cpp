#include "api/Registrations.h"
#include "compiler/Compiler.h"
#include "compiler/TargetRegistry.h"
#include "runtime/Runtime.h"
#include "tests/api/Surroundings.h"
#include "tests/support/ZunaLayers.h"
#include "tests/support/ZunaNetworks.h"

// Whole networks, compiled for the accelerator and run on its engine.

namespace quiren::zuna::V1_X {
namespace {

using compiler::CompileStatus;
using compiler::TargetId;
using test::GraphRunner;
using Values = GraphRunner::Values;

std::string MakeMachine(uint32_t version) {
  return fmt::format(R"({{"global": {{"kolvex_present": true, "kolvex_version": 2000000}},
                          "devices": {{"ZUNA": {{"version": {}}}}}}})",
                     version);
}

// How far the results of the engine are from those of the plain kernels: for quantised ones in
// steps, for others in parts of 512, or of themselves above 1. Nothing when the network doesn't
// run.
std::optional<float> RunAndCompare(test::ZunaGraph& network) {
  const qir::Graph& graph = network.graph;
  const auto inputs = GraphRunner::MakeInputs(graph);
  const auto expected = GraphRunner::Run(graph, -1, 1, GraphRunner::Functions::kInLines);
  std::vector<const qir::Constant*> operands;
  for (const qir::Input* input : graph.inputs) {
    const Values& values = inputs[operands.size()];
    operands.push_back(network.MakeConstant(input->shape, [&](size_t i) { return values[i]; }));
  }
  std::vector<qir::Shape> shapes;
  for (const qir::OutputLayer* output : graph.outputs) shapes.push_back(output->GetInput(0)->shape);

  CompilerOptions options;
  options.targets = {network.target};
  const auto runtime = Runtime::CreateDefault();
  std::ostringstream report;
  const auto status = compiler::Compile(compiler::BuildQirPipeline(options),
                                        network.context.GetModule(), options, *runtime, report);
  if (status != CompileStatus::kSuccess || !runtime->Prepare()) return std::nullopt;
  std::vector<std::vector<uint8_t>> outputs;
  for (size_t i = 0; i < operands.size(); ++i) {
    if (!runtime->SetInferenceInput(i, operands[i]->data, operands[i]->size)) return std::nullopt;
  }
  for (const qir::Shape& shape : shapes) {
    auto& output = outputs.emplace_back(shape.GetByteSize());
    if (!runtime->SetInferenceOutput(outputs.size() - 1, output.data(), output.size())) {
      return std::nullopt;
    }
  }
  if (!runtime->Inference()) return std::nullopt;
  float difference = 0;
  for (size_t i = 0; i < outputs.size(); ++i) {
    const Values values =
        GraphRunner::Read(*network.context.CreateConstant(shapes[i], outputs[i].data()));
    for (size_t j = 0; j < values.size(); ++j) {
      const float wanted = expected[i][j];
      const float unit = shapes[i].IsQuantized() ? shapes[i].GetScale()
                                                 : 0x1p-9f * std::max(1.0f, std::abs(wanted));
      difference = std::max(difference, std::abs(values[j] - wanted) / unit);
    }
  }
  return difference;
}

class ZunaBackendTest : public testing::TestWithParam<std::pair<TargetId::Kind, uint32_t>> {};

TEST_P(ZunaBackendTest, RunsMobileNet) {
  const auto [target, version] = GetParam();
  const test::Machine machine(MakeMachine(version));
  RegisterAll();
  test::ZunaGraph halves(qir::DataType::Float16, target);
  AddMobileNetV1(halves, 64, 16);
  EXPECT_LT(RunAndCompare(halves).value_or(INFINITY), 4);
  // With random weights, a step more or less grows from block to block.
  test::ZunaGraph bytes(qir::DataType::UInt8Asymmetric, target);
  AddMobileNetV1(bytes, 64, 16, 2);
  EXPECT_LT(RunAndCompare(bytes).value_or(INFINITY), 1.01f);
}

// What the compiler gives to the accelerator must run there.
TEST_P(ZunaBackendTest, RunsEveryLayerThatItTakes) {
  const auto [target, version] = GetParam();
  const test::Machine machine(MakeMachine(version));
  RegisterAll();
  uint32_t count = 0;
  for (const test::ZunaLayer& layer : test::kLayers) {
    for (const auto type : {qir::DataType::Float16, qir::DataType::UInt8Asymmetric,
                            qir::DataType::Int8Asymmetric, qir::DataType::Int16Symmetric}) {
      SCOPED_TRACE(fmt::format("{}, {}", layer.name, qir::GetBaseTypeName(type)));
      test::ZunaGraph graph(type, target);
      qir::Tensor* result = layer.add(graph);
      if (!result) continue;
      graph.AddOutput(result);
      const auto backend = TargetRegistry::Get().CreateTarget(graph.options, target);
      const std::vector<bool> isTaken = backend->GetSupportedOperations(graph.graph);
      if (!llvm::all_of(isTaken, [](bool taken) { return taken; })) continue;
      ++count;
      // Some functions of 16-bit numbers go through halves.
      const float unit = type == qir::DataType::Int16Symmetric ? 64 : 1.01f;
      EXPECT_LE(RunAndCompare(graph).value_or(INFINITY), layer.steps * unit);
    }
  }
  EXPECT_GT(count, 150u);
}

INSTANTIATE_TEST_SUITE_P(Generations, ZunaBackendTest,
                         testing::Values(std::pair(TargetId::ZUNA_1_5, 1005000),
                                         std::pair(TargetId::ZUNA_1_7, 1007000),
                                         std::pair(TargetId::ZUNA_2_0, 2000000),
                                         std::pair(TargetId::ZUNA_2_1, 2001000)));

}  // namespace
}  // namespace quiren::zuna::V1_X
