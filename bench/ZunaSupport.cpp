// Measures how long it takes to find out which layers of a network ZUNA can run.

#include <benchmark/benchmark.h>

#include "bench/MobileNetGraph.h"
#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/v1/support/ZunaSupportChecker.h"
#include "proprietary/backends/zuna/v3/support/SupportChecker.h"

namespace quiren::bench {
namespace {

void MobileNetVerdicts(benchmark::State& state) {
  static uint32_t run = 0;
  MobileNetGraph network;
  CompilerOptions options;
  options.relaxFp32 = true;
  for (auto _ : state) {
    // The search for tiles remembers its results, but not for another frequency.
    options.zunaFrequency = 1 + ++run % 0xFFFF;
    zuna::V1_X::ZunaSupportChecker checker(compiler::TargetId::ZUNA_2_0, options, network.graph);
    checker.VisitGraph();
    if (llvm::is_contained(checker.GetVerdicts(), false)) {
      return state.SkipWithError("a layer is refused");
    }
  }
}
BENCHMARK(MobileNetVerdicts)->Unit(benchmark::kMicrosecond);

// For ZUNA 3.0, without the trials that convert each layer.
void MobileNetVerdictsOfZuna30(benchmark::State& state) {
  MobileNetGraph network(MobileNetV1(), qir::DataType::UInt8Asymmetric);
  CompilerOptions options;
  for (auto _ : state) {
    zuna::V3_0::FitCache answers;
    zuna::V3_0::SupportChecker checker(options, network.graph,
                                       {[](const qir::Layer&) { return ""; }, answers});
    checker.VisitGraph();
    if (llvm::is_contained(checker.GetVerdicts(), false)) {
      return state.SkipWithError("a layer is refused");
    }
  }
}
BENCHMARK(MobileNetVerdictsOfZuna30)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace quiren::bench

BENCHMARK_MAIN();
