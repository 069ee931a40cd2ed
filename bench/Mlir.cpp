// Graphs become modules of the `qir` dialect: a MobileNet, the context included, and chains whose
// time a layer should hardly depend on their length.

#include <benchmark/benchmark.h>

#include "bench/MobileNetGraph.h"
#include "mlir/qir/Dialect.h"
#include "mlir/qir/MLIRImportVisitor.h"

namespace quiren {
namespace {

void BM_MobileNet(benchmark::State& state) {
  const bench::MobileNetGraph network;
  for (auto _ : state) {
    const auto context = qir::MakeContext();
    if (!qir::ImportModule(*context, network.graph)) state.SkipWithError("not imported");
  }
}
BENCHMARK(BM_MobileNet)->Unit(benchmark::kMicrosecond);

void BM_Chain(benchmark::State& state) {
  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  qir::GraphBuilder builder(graph);
  const qir::Shape shape(qir::DataType::Float32, {1, 56, 56, 64});
  qir::Tensor* value = graph.AddInput(shape, {0, 0, true});
  for (int64_t i = 0; i < state.range(0); ++i) {
    builder.origin = context.CreateOrigin(i, "layer_" + std::to_string(i));
    value = builder.Create<qir::ReLULayer>(shape, {value})->GetOutput();
  }
  const auto mlirContext = qir::MakeContext();
  for (auto _ : state) {
    if (!qir::ImportModule(*mlirContext, graph)) state.SkipWithError("not imported");
  }
  state.counters["time/layer"] = benchmark::Counter(
      state.range(0), benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
BENCHMARK(BM_Chain)->Arg(200)->Arg(20000);

}  // namespace
}  // namespace quiren

BENCHMARK_MAIN();
