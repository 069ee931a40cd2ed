// Measures how long it takes to convert graphs into modules of the `qir` dialect, and these into
// flows for ZUNA 3.0. One graph is a MobileNet, and the others are chains. The time per layer
// should hardly depend on the length of the chain.

#include <benchmark/benchmark.h>

#include "bench/MobileNetGraph.h"
#include "proprietary/backends/zuna/v3/conversion/QIRToZUNAPass.h"
#include "proprietary/backends/zuna/v3/dialect/Dialect.h"
#include "qir/mlir/Dialect.h"
#include "qir/mlir/MLIRImportVisitor.h"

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

struct Chain {
  explicit Chain(int64_t length) {
    qir::GraphBuilder builder(graph);
    const qir::Shape shape(qir::DataType::Float32, {1, 56, 56, 64});
    qir::Tensor* value = graph.AddInput(shape, {/*index=*/0, /*linkId=*/0, /*frontend=*/true});
    for (int64_t i = 0; i < length; ++i) {
      builder.origin = context.CreateOrigin(i, "layer_" + std::to_string(i));
      value = builder.Create<qir::ReLULayer>(shape, {value})->GetOutput();
    }
  }

  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
};

void ReportTimePerLayer(benchmark::State& state) {
  state.counters["time/layer"] = benchmark::Counter(
      state.range(0), benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

void BM_Chain(benchmark::State& state) {
  const Chain chain(state.range(0));
  const auto context = qir::MakeContext();
  for (auto _ : state) {
    if (!qir::ImportModule(*context, chain.graph)) state.SkipWithError("not imported");
  }
  ReportTimePerLayer(state);
}
BENCHMARK(BM_Chain)->Arg(200)->Arg(20000);

// Measures how long it takes to convert a graph into flows, the form in which the backend for
// ZUNA 3.0 works with layers. The import of the graph into MLIR before that isn't timed.
void Convert(benchmark::State& state, const qir::Graph& graph) {
  const auto context = qir::MakeContext();
  mlir::zuna::V3_0::LoadZunaDialects(*context);
  for (auto _ : state) {
    state.PauseTiming();
    auto module = qir::ImportModule(*context, graph);
    state.ResumeTiming();
    if (!module || failed(zuna::V3_0::ConvertQIRToZUNA(*module, {}))) {
      state.SkipWithError("not converted");
    }
    state.PauseTiming();
    module = nullptr;
    state.ResumeTiming();
  }
}

void BM_MobileNetToFlows(benchmark::State& state) {
  auto layers = bench::MobileNetV1();
  layers.pop_back();  // the softmax, which is rewritten as other layers before this step
  Convert(state, bench::MobileNetGraph(layers, qir::DataType::UInt8Asymmetric).graph);
}
BENCHMARK(BM_MobileNetToFlows)->Unit(benchmark::kMicrosecond);

void BM_ChainToFlows(benchmark::State& state) {
  Convert(state, Chain(state.range(0)).graph);
  ReportTimePerLayer(state);
}
BENCHMARK(BM_ChainToFlows)->Arg(200)->Arg(20000);

}  // namespace
}  // namespace quiren

BENCHMARK_MAIN();
