// MobileNets on a simulated ZUNA 2.0: compiling them, with no tilings kept from before, and running
// them; then what each pass of one compilation takes. The goals are 150 ms for compiling, and for
// an inference 300 ms in UInt8 and 1 s in half precision.

#include <benchmark/benchmark.h>

#include <cstdlib>

#include "api/Registrations.h"
#include "bench/MobileNetGraph.h"
#include "common/Profiler.h"
#include "compiler/Compiler.h"
#include "runtime/Runtime.h"
#include "tests/api/Surroundings.h"

namespace quiren::bench {
namespace {

using compiler::TargetId;
using enum qir::DataType;

std::unique_ptr<Runtime> Compile(MobileNetGraph& model) {
  static uint32_t count = 0;
  CompilerOptions options;
  options.targets = {TargetId::ZUNA_2_0, TargetId::NEON};
  options.relaxFp32 = true;
  options.zunaFrequency = 1 + ++count % 0xFFFF;  // tilings for another clock are no use
  return compiler::Compile(model.context.GetModule(), options).runtime;
}

void Compiling(benchmark::State& state, const std::vector<Layer>& layers, qir::DataType type) {
  for (auto _ : state) {
    state.PauseTiming();
    auto model = std::make_unique<MobileNetGraph>(layers, type);  // a compilation uses it up
    state.ResumeTiming();
    auto runtime = Compile(*model);
    if (!runtime) return state.SkipWithError("the network doesn't compile");
    state.PauseTiming();
    runtime.reset();
    model.reset();
    state.ResumeTiming();
  }
}

void Inference(benchmark::State& state, const std::vector<Layer>& layers, qir::DataType type) {
  MobileNetGraph model(layers, type);
  const auto runtime = Compile(model);
  if (!runtime || !runtime->Prepare()) return state.SkipWithError("the network doesn't load");
  const size_t size = type == Float32 ? 4 : 1;
  std::vector<uint8_t> input(kImageSize * kImageSize * 3 * size), output(kClasses * size);
  for (auto _ : state) {
    runtime->SetInferenceInput(0, input.data(), input.size());
    runtime->SetInferenceOutput(0, output.data(), output.size());
    if (!runtime->Inference()) return state.SkipWithError("the inference failed");
  }
}

#define BENCHMARK_NETWORKS(function)                                    \
  BENCHMARK_CAPTURE(function, v1 UInt8, MobileNetV1(), UInt8Asymmetric) \
      ->Unit(benchmark::kMillisecond)                                   \
      ->UseRealTime();                                                  \
  BENCHMARK_CAPTURE(function, v2 UInt8, MobileNetV2(), UInt8Asymmetric) \
      ->Unit(benchmark::kMillisecond)                                   \
      ->UseRealTime();                                                  \
  BENCHMARK_CAPTURE(function, v1 halves, MobileNetV1(), Float32)        \
      ->Unit(benchmark::kMillisecond)                                   \
      ->UseRealTime();                                                  \
  BENCHMARK_CAPTURE(function, v2 halves, MobileNetV2(), Float32)        \
      ->Unit(benchmark::kMillisecond)                                   \
      ->UseRealTime()
BENCHMARK_NETWORKS(Compiling);
BENCHMARK_NETWORKS(Inference);

void PrintPasses() {
  setenv("VYKNN_ENABLE_PROFILER", "1", 1);
  setenv("VYKNN_PROFILER_LOG_PATH", "/dev/stdout", 1);
  util::Profiler::ReadSettings();
  MobileNetGraph model(MobileNetV2(), UInt8Asymmetric);
  Compile(model);
  util::Profiler::PrintReports(1);
}

}  // namespace
}  // namespace quiren::bench

int main(int argc, char** argv) {
  const quiren::test::Machine machine(
      R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
          "devices": {"ZUNA": {"version": 2000000}, "NEON": {}}})");
  quiren::RegisterAll();
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
  quiren::bench::PrintPasses();
}
