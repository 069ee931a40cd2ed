// Measures how much longer a compilation takes if it has to compute the network's constants first.
// It should take no more than 100 ms for 200 layers that compute constants.

#include <benchmark/benchmark.h>

#include <cmath>
#include <cstdlib>

#include "common/Log.h"
#include "compiler/Compiler.h"
#include "qir/GraphBuilder.h"
#include "runtime/Runtime.h"

namespace quiren::compiler {
namespace {

using qir::Tensor;

constexpr int kBlocks = 100;

// Makes a network that adds 100 constants to its input. If `folded` is false, the network doesn't
// have these constants, but two layers for each of them that compute it from a smaller one.
void AddNetwork(qir::Graph& graph, uint32_t channels, bool folded) {
  const qir::Shape shape(qir::DataType::Float32, {1, 8, 8, channels});
  const qir::Shape sum(qir::DataType::Float32, {1, 8, 8, 2 * channels});
  qir::GraphBuilder builder(graph);
  const std::vector<float> half(shape.GetNumElements(), 0.5f), whole(sum.GetNumElements(), 0.5f);
  qir::Context& context = graph.GetContext();
  Tensor* x = graph.AddInput(sum, {/*index=*/0, /*linkId=*/0, /*frontend=*/true});
  for (int i = 0; i < kBlocks; ++i) {
    Tensor* constant = context.CreateConstant<float>(folded ? sum : shape, folded ? whole : half);
    if (!folded) {
      constant = builder.Create<qir::ReLULayer>(shape, {constant})->GetOutput();
      constant = builder.Create<qir::ConcatLayer>(sum, {constant, constant}, 3u)->GetOutput();
    }
    x = builder.Create<qir::ElementWiseAddLayer>(sum, {x, constant})->GetOutput();
  }
  graph.AddOutput(x, {/*index=*/0, /*linkId=*/0, /*frontend=*/true});
}

void BM_Compile(benchmark::State& state, bool folded) {
  CompilerOptions options;
  options.AddTarget(TargetId::NEON);
  for (auto _ : state) {
    state.PauseTiming();
    qir::Context context;
    AddNetwork(*context.GetModule().AddGraph(), state.range(0), folded);
    state.ResumeTiming();
    if (!Compile(context.GetModule(), options).runtime) std::abort();
  }
}
BENCHMARK_CAPTURE(BM_Compile, constants_in_place, true)
    ->Arg(4)
    ->Arg(64)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(BM_Compile, 200_layers_to_fold, false)
    ->Arg(4)
    ->Arg(64)
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace quiren::compiler

BENCHMARK_MAIN();
