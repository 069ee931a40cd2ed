// How long it takes to find out what layers become on an accelerator.

#include <benchmark/benchmark.h>

#include "bench/MobileNetGraph.h"
#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/legalization/Legalize.h"

namespace quiren::bench {
namespace {

void LegalizeAll(benchmark::State& state, qir::Graph& graph) {
  const CompilerOptions options;
  const zuna::BufferQuestions questions{[](const qir::Layer&) { return true; },
                                        [](const qir::DepthToSpaceLayer&) { return true; }};
  for (auto _ : state) {
    qir::Context context;
    for (qir::Layer& layer : graph) {
      if (!zuna::Legalize(context, layer, compiler::TargetId::ZUNA_2_0, options, questions)) {
        return state.SkipWithError(layer.GetKindName());
      }
    }
  }
}

void ZunaMobileNet(benchmark::State& state) {
  MobileNetGraph network;
  LegalizeAll(state, network.graph);
}
BENCHMARK(ZunaMobileNet)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace quiren::bench

BENCHMARK_MAIN();
