// Measures how long it takes to rewrite the layers of a network as layers that ZUNA 2.0 has
// commands for.

#include <benchmark/benchmark.h>

#include "bench/MobileNetGraph.h"
#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/v1/legalization/Legalize.h"

namespace quiren::bench {
namespace {

// Measures how long it takes to rewrite each layer of a graph as layers that ZUNA 2.0 has commands
// for.
void LegalizeAll(benchmark::State& state, qir::Graph& graph) {
  const CompilerOptions options;
  const zuna::BufferQuestions questions{[](const qir::Layer&) { return true; },
                                        [](const qir::DepthToSpaceLayer&) { return true; }};
  for (auto _ : state) {
    qir::Context context;
    for (qir::Layer& layer : graph) {
      if (!zuna::V1_X::Legalize(context, layer, compiler::TargetId::ZUNA_2_0, options, questions)) {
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

// The operands have different extents along a long axis.
void ZunaAdd(benchmark::State& state) {
  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  const qir::Shape large(qir::DataType::Float16, {1, uint32_t(state.range(0)), 4, 8});
  const qir::Shape small(qir::DataType::Float16, {1, 1, 4, 8});
  qir::GraphBuilder(graph).Create<qir::ElementWiseAddLayer>(
      large, {graph.AddInput(large, {/*index=*/0, /*linkId=*/0, /*frontend=*/true}),
              graph.AddInput(small, {/*index=*/1, /*linkId=*/0, /*frontend=*/true})});
  LegalizeAll(state, graph);
}
BENCHMARK(ZunaAdd)->Arg(10'000)->Unit(benchmark::kMicrosecond);

// The layer has very many results, and needs a new layer for each of them.
void ZunaUnpack(benchmark::State& state) {
  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  const uint32_t count = state.range(0);
  const qir::Shape whole(qir::DataType::Float16, {count, 4, 8});
  const std::vector<qir::Shape> parts(count, {qir::DataType::Float16, {4, 8}});
  qir::GraphBuilder(graph).Create<qir::UnpackLayer>(
      parts, graph.AddInput(whole, {/*index=*/0, /*linkId=*/0, /*frontend=*/true}), 0u);
  LegalizeAll(state, graph);
}
BENCHMARK(ZunaUnpack)->Arg(10'000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace quiren::bench

BENCHMARK_MAIN();
