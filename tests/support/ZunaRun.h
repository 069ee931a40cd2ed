#pragma once

#include "api/Registrations.h"
#include "compiler/Compiler.h"
#include "compiler/TargetRegistry.h"
#include "runtime/Runtime.h"
#include "tests/api/Surroundings.h"
#include "tests/support/NetworkExample.h"
#include "tests/support/ZunaGraph.h"

// Compiles networks for ZUNA, runs them on the simulated accelerator, and compares the results with
// the plain kernels:
//
//   class SmallNetworksTest : public ZunaPhoneTest {};
//   INSTANTIATE_TEST_SUITE_P(Generations, SmallNetworksTest, kPhones);
//
//   TEST_P(SmallNetworksTest, ComputesAReLU) {
//     ZunaGraph network(qir::DataType::UInt8Asymmetric, target);
//     network.AddOutput(network.Add<qir::ReLULayer>({network.AddInput({1, 8, 8, 16})}));
//     EXPECT_LE(RunAndCompare(network), 1.01f);
//   }
//
// The unit of this difference is a step of the quantised result, that is, its scale. The limit is
// slightly above 1, since the difference is computed in float and thus rounded.

namespace quiren::test::zuna_run {

using compiler::CompileStatus;
using compiler::TargetId;
using Values = GraphRunner::Values;

// A base for tests on a simulated phone, which has five cores of ZUNA. The parameter is the
// generation: its target, and the version in the phone's configuration.
class ZunaPhoneTest : public testing::TestWithParam<std::pair<TargetId::Kind, uint32_t>> {
 protected:
  ZunaPhoneTest() { RegisterAll(); }

  const TargetId::Kind target = GetParam().first;

 private:
  const Machine machine_{
      fmt::format(R"({{"global": {{"kolvex_present": true, "kolvex_version": 2000000}},
                       "devices": {{"NEON": {{"version": 1000000}},
                                    "ZUNA": {{"version": {}, "amount": 5}}}}}})",
                  GetParam().second)};
};
inline const auto kPhones =
    testing::Values(std::pair(TargetId::ZUNA_1_5, 1005000), std::pair(TargetId::ZUNA_1_7, 1007000),
                    std::pair(TargetId::ZUNA_2_0, 2000000), std::pair(TargetId::ZUNA_2_1, 2001000));

// Compiles a network for its generation of ZUNA alone, or for `targets`. The runtime that it
// returns is ready to run, or nullptr if anything failed. `stored` gets the compiled network.
// `arguments` are options as on a command line, so the first one is the name of a program.
inline compiler::Compiled Compile(ZunaGraph& network, std::vector<std::string> arguments = {"test"},
                                  std::vector<uint8_t>* stored = nullptr,
                                  std::vector<TargetId::Kind> targets = {}) {
  CompilerOptions options(*GlobalOptions().Parse(arguments));
  options.targets = targets.empty() ? std::vector{network.target} : std::move(targets);
  auto [status, runtime] = compiler::Compile(network.context.GetModule(), options);
  const bool isReady =
      runtime && (!stored || runtime->WriteCompiledNetwork(*stored)) && runtime->Prepare();
  return {status, isReady ? std::move(runtime) : nullptr};
}

// Returns whether the accelerator supports all layers.
inline bool IsTaken(const ZunaGraph& network) {
  const auto backend = TargetRegistry::Get().CreateTarget(network.options, network.target);
  const std::vector<bool> isTaken = backend->GetSupportedOperations(network.graph);
  return llvm::all_of(isTaken, [](bool taken) { return taken; });
}

// The outputs of the accelerator (`computed`) and of the plain kernels (`expected`). There are none
// if the network doesn't compile or run.
struct Results {
  CompileStatus status;
  std::vector<qir::Shape> shapes;
  std::vector<Values> expected, computed;
};
// Compiles and runs a network. Its inputs lie between -range and range.
inline Results CompileAndRun(ZunaGraph& network, std::vector<std::string> arguments = {"test"},
                             float range = 1) {
  const NetworkExample example(network.graph, GraphRunner::Functions::kInLines, -range, range);
  const auto [status, runtime] = Compile(network, std::move(arguments));
  auto computed = runtime ? example.Infer(*runtime) : std::nullopt;
  if (!computed) return {status, {}, {}, {}};
  return {status, example.outputShapes, example.outputs, std::move(*computed)};
}

// Returns the largest difference between computed and expected numbers, or INFINITY if there are no
// results. `getUnit(output, expected number)` returns the unit in which a difference is counted.
template <typename F>
float Compare(const Results& results, F getUnit) {
  if (results.computed.empty()) return INFINITY;
  float largest = 0;
  for (size_t i = 0; i < results.computed.size(); ++i) {
    for (size_t j = 0; j < results.expected[i].size(); ++j) {
      const float expected = results.expected[i][j];
      const float distance = std::abs(results.computed[i][j] - expected) / getUnit(i, expected);
      if (std::isnan(distance)) return INFINITY;
      largest = std::max(largest, distance);
    }
  }
  return largest;
}

// Returns the largest difference in steps for quantised outputs. For others, the unit is 1/512, or
// 1/512 of the expected number if that is above 1.
inline float Compare(const Results& results) {
  return Compare(results, [&](size_t i, float expected) {
    const qir::Shape& shape = results.shapes[i];
    return shape.IsQuantized() ? shape.GetScale() : 0x1p-9f * std::max(1.0f, std::abs(expected));
  });
}

// Compiles and runs a network, and returns what Compare does.
inline float RunAndCompare(ZunaGraph& network, std::vector<std::string> arguments = {"test"},
                           float range = 1) {
  return Compare(CompileAndRun(network, std::move(arguments), range));
}

}  // namespace quiren::test::zuna_run
