// How long a quantised network takes to compile for the vision DSP, from the question which layers
// it runs to the finished commands.

#include <benchmark/benchmark.h>

#include "api/Registrations.h"
#include "bench/MobileNetGraph.h"
#include "compiler/Compiler.h"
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

}  // namespace
}  // namespace quiren::bench

BENCHMARK_MAIN();
