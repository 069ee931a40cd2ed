// Measures how long it takes to find out which layers of a network ZUNA can run.

#include <benchmark/benchmark.h>

#include "bench/MobileNetGraph.h"
#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/v1/support/ZunaSupportChecker.h"
#include "proprietary/backends/zuna/v3/support/SupportChecker.h"

namespace quiren::bench {
namespace {

// Lets the backend for ZUNA 2.0 decide for each layer of MobileNet V1 whether ZUNA can run it.
void MobileNetVerdicts(benchmark::State& state) {
  static uint32_t run = 0;
  MobileNetGraph network;
  CompilerOptions options;
  options.relaxFp32 = true;
  for (auto _ : state) {
    // The search for tiles remembers its results, but not for another frequency of ZUNA. So each
    // run has a frequency of its own.
    options.zunaFrequency = 1 + ++run % 0xFFFF;
    zuna::V1_X::ZunaSupportChecker checker(compiler::TargetId::ZUNA_2_0, options, network.graph);
    checker.VisitGraph();
    if (llvm::is_contained(checker.GetVerdicts(), false)) {
      return state.SkipWithError("a layer is refused");
    }
  }
}
BENCHMARK(MobileNetVerdicts)->Unit(benchmark::kMicrosecond);

// Lets the backend for ZUNA 3.0 decide for each layer of MobileNet V1 whether ZUNA can run it.
// Normally the backend also tries to convert each layer. This benchmark leaves that out.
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
