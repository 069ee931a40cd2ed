// How long a quantised network takes to compile for the vision DSP, from the question which layers
// it runs to the finished commands.

#include <benchmark/benchmark.h>

#include "api/Registrations.h"
#include "bench/MobileNetGraph.h"
#include "compiler/Compiler.h"
#include "compiler/TargetRegistry.h"
#include "runtime/Runtime.h"
#include "tests/api/Surroundings.h"

namespace quiren::bench {
namespace {

void MobileNet(benchmark::State& state) {
  const test::Machine machine(R"({"devices": {"VPU": {"version": 2000000}}})");
  RegisterAll();
  CompilerOptions options;
  options.targets = {compiler::TargetId::VPU};
  for (auto _ : state) {
    state.PauseTiming();
    auto network = std::make_unique<MobileNetGraph>(MobileNetV1(), qir::DataType::UInt8Asymmetric);
    state.ResumeTiming();
    auto runtime = compiler::Compile(network->context.GetModule(), options).runtime;
    state.PauseTiming();
    if (!runtime) {
      state.SkipWithError("the network doesn't compile");
      break;
    }
    runtime.reset();
    network.reset();
    state.ResumeTiming();
  }
}
BENCHMARK(MobileNet)->Unit(benchmark::kMillisecond);

// Whether the DSP runs a convolution from 64 channels to so many.
void WideConvolution(benchmark::State& state) {
  const test::Machine machine(R"({"devices": {"VPU": {"version": 2000000}}})");
  RegisterAll();
  const uint32_t channels = state.range(0);
  const auto makeType = [](const qir::Dimensions& dims) {
    return qir::Shape(qir::DataType::UInt8Asymmetric, dims, 0.01f, 128);
  };
  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  qir::Tensor* x = graph.AddInput(makeType({1, 1, 4000, 64}), {0, 0, true});
  qir::Tensor* filter = context.CreateFilledConstant(makeType({channels, 1, 1, 64}), 129);
  qir::Tensor* bias =
      context.CreateFilledConstant({qir::DataType::Int32Symmetric, {channels}, 0.0001f}, 0);
  qir::GraphBuilder(graph).Create<qir::Conv2DLayer>(
      makeType({1, 1, 4000, channels}), {x, filter, bias}, NNSize{1, 1}, NNPadding{}, NNSize{1, 1});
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
