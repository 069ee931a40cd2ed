// Measures how long it takes to build a chain of convolutions and activations, to replace the input
// of every layer, to visit all layers, and to destroy the graph. The time per layer should hardly
// depend on the length of the chain.

#include <benchmark/benchmark.h>

#include "qir/GraphBuilder.h"
#include "qir/LayerVisitor.h"

namespace quiren::qir {
namespace {

struct Counter : LayerVisitor {
  void VisitLayer(const Layer& layer) override { count += layer.GetNumInputs(); }
  size_t count = 0;
};

// Builds a graph with a chain of layers, replaces the input of every layer by another tensor,
// visits all layers, and destroys the graph. The benchmark's argument is the number of layers.
void BM_Chain(benchmark::State& state) {
  const Shape shape(DataType::Float32, {1, 56, 56, 64});
  for (auto _ : state) {
    Context context;
    Graph& graph = *context.GetModule().AddGraph();
    GraphBuilder builder(graph);
    Tensor* x = graph.AddInput(shape, {/*index=*/0, /*linkId=*/0, /*frontend=*/true});
    Tensor* filter = context.CreateTensor({DataType::Float32, {64, 3, 3, 64}});
    Tensor* other = context.CreateTensor(shape);
    Tensor* value = x;
    for (int64_t i = 0; i < state.range(0); i += 2) {
      value = builder
                  .Create<Conv2DLayer>(shape, {value, filter, builder.GetPlaceholder()},
                                       /*stride=*/NNSize{1, 1}, /*padding=*/NNPadding{1, 1, 1, 1},
                                       /*dilation=*/NNSize{1, 1})
                  ->GetOutput();
      value = builder.Create<ReLULayer>(shape, {value})->GetOutput();
    }
    for (Layer& layer : graph) layer.GetOutput()->ReplaceAllUsesWith(other);
    Counter counter;
    for (const Layer& layer : graph) counter.Visit(layer);
    benchmark::DoNotOptimize(counter.count);
  }
  state.counters["time/layer"] = benchmark::Counter(
      state.range(0), benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
BENCHMARK(BM_Chain)->Arg(1000)->Arg(100000);

}  // namespace
}  // namespace quiren::qir

BENCHMARK_MAIN();
