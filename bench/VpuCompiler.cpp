// Measures how long the backend of the vision DSP takes to decide whether the DSP can run a
// convolution with very many output channels.

#include <benchmark/benchmark.h>

#include "api/Registrations.h"
#include "compiler/TargetRegistry.h"
#include "qir/GraphBuilder.h"
#include "tests/api/Surroundings.h"

namespace quiren::bench {
namespace {

// Asks the backend whether the DSP can run a convolution. The benchmark's argument is the number of
// output channels.
void WideConvolution(benchmark::State& state) {
  const test::Machine machine(R"({"devices": {"VPU": {"version": 2000000}}})");
  RegisterAll();
  const uint32_t channels = state.range(0);
  const auto makeType = [](const qir::Dimensions& dims) {
    return qir::Shape(qir::DataType::UInt8Asymmetric, dims, 0.01f, 128);
  };
  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  qir::Tensor* x =
      graph.AddInput(makeType({1, 1, 4000, 64}), {/*index=*/0, /*linkId=*/0, /*frontend=*/true});
  qir::Tensor* filter = context.CreateFilledConstant(makeType({channels, 1, 1, 64}), 129);
  qir::Tensor* bias =
      context.CreateFilledConstant({qir::DataType::Int32Symmetric, {channels}, 0.0001f}, 0);
  qir::GraphBuilder(graph).Create<qir::Conv2DLayer>(
      makeType({1, 1, 4000, channels}), {x, filter, bias}, /*stride=*/NNSize{1, 1},
      /*padding=*/NNPadding{}, /*dilation=*/NNSize{1, 1});
  for (auto _ : state) {
    const CompilerOptions options;
    const auto target = TargetRegistry::Get().CreateTarget(options, compiler::TargetId::VPU);
    benchmark::DoNotOptimize(target->GetSupportedOperations(graph));
  }
}
BENCHMARK(WideConvolution)->Arg(600)->Arg(60'000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace quiren::bench

BENCHMARK_MAIN();
