#include "api/Registrations.h"
#include "compiler/Compiler.h"
#include "runtime/Runtime.h"
#include "tests/api/Surroundings.h"
#include "tests/support/ZunaNetworks.h"

// Whole networks, compiled for the accelerator and run on its engine.

namespace quiren::zuna::V1_X {
namespace {

using compiler::CompileStatus;
using compiler::TargetId;
using test::GraphRunner;
using Values = GraphRunner::Values;

// The largest difference between the results of the engine and of the plain kernels.
float RunAndCompare(test::ZunaGraph& network) {
  const auto inputs = GraphRunner::MakeInputs(network.graph);
  const Values expected = GraphRunner::Run(network.graph)[0];
  const qir::Shape inputShape = network.graph.inputs[0]->shape;
  const qir::Shape outputShape = network.graph.outputs[0]->GetInput(0)->shape;
  const qir::Constant* input =
      network.MakeConstant(inputShape, [&](size_t i) { return inputs[0][i]; });

  CompilerOptions options;
  options.targets = {network.target};
  const auto runtime = Runtime::CreateDefault();
  std::ostringstream report;
  const auto status = compiler::Compile(compiler::BuildQirPipeline(options),
                                        network.context.GetModule(), options, *runtime, report);
  EXPECT_EQ(status, CompileStatus::kSuccess) << report.str();
  if (status != CompileStatus::kSuccess || !runtime->Prepare()) return INFINITY;
  std::vector<uint8_t> output(outputShape.GetByteSize());
  EXPECT_TRUE(runtime->SetInferenceInput(0, input->data, input->size));
  EXPECT_TRUE(runtime->SetInferenceOutput(0, output.data(), output.size()));
  EXPECT_TRUE(runtime->Inference());
  const Values values =
      GraphRunner::Read(*network.context.CreateConstant(outputShape, output.data()));
  float difference = 0;
  for (size_t i = 0; i < expected.size(); ++i) {
    difference = std::max(difference, std::abs(values[i] - expected[i]));
  }
  return difference;
}

class ZunaBackendTest : public testing::TestWithParam<std::pair<TargetId::Kind, uint32_t>> {};

TEST_P(ZunaBackendTest, RunsMobileNet) {
  const auto [target, version] = GetParam();
  const test::Machine machine(fmt::format(R"({{
    "global": {{"kolvex_present": true, "kolvex_version": 2000000}},
    "devices": {{"ZUNA": {{"version": {}}}}}}})",
                                          version)
                                  .c_str());
  RegisterAll();
  test::ZunaGraph halves(qir::DataType::Float16, target);
  AddMobileNetV1(halves, 64, 16);
  EXPECT_LT(RunAndCompare(halves), 0.02f);
  // With random weights, a step more or less grows from block to block.
  test::ZunaGraph bytes(qir::DataType::UInt8Asymmetric, target);
  AddMobileNetV1(bytes, 64, 16, 2);
  const float step = bytes.graph.outputs[0]->GetInput(0)->shape.GetScale();
  EXPECT_LT(RunAndCompare(bytes), 1.01f * step);
}

INSTANTIATE_TEST_SUITE_P(Generations, ZunaBackendTest,
                         testing::Values(std::pair(TargetId::ZUNA_1_5, 1005000),
                                         std::pair(TargetId::ZUNA_1_7, 1007000),
                                         std::pair(TargetId::ZUNA_2_0, 2000000),
                                         std::pair(TargetId::ZUNA_2_1, 2001000)));

}  // namespace
}  // namespace quiren::zuna::V1_X
