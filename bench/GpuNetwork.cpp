// Measures how long it takes to compile MobileNet V1, to restore it from its stored form, and to
// run it, both on the GPU's libraries and on the CPU's.

#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>

#include "bench/MobileNetGraph.h"
#include "common/HwConfig.h"
#include "compiler/Compiler.h"
#include "proprietary/platforms/devices/gpu/Register.h"
#include "qir/serialization/CompiledResult.h"
#include "runtime/Runtime.h"

namespace quiren::bench {
namespace {

using compiler::TargetId;

std::unique_ptr<Runtime> Compile(MobileNetGraph& model, TargetId::Kind kind) {
  CompilerOptions options;
  options.targets = {kind};
  return compiler::Compile(model.context.GetModule(), options).runtime;
}

std::unique_ptr<Runtime> Compile(TargetId::Kind kind) {
  MobileNetGraph model;
  return Compile(model, kind);
}

void Compiling(benchmark::State& state, TargetId::Kind kind) {
  for (auto _ : state) {
    state.PauseTiming();
    auto model = std::make_unique<MobileNetGraph>();  // a compilation uses it up
    state.ResumeTiming();
    if (!Compile(*model, kind)) return state.SkipWithError("the network doesn't compile");
    state.PauseTiming();
    model.reset();
    state.ResumeTiming();
  }
}

void Restoring(benchmark::State& state, TargetId::Kind kind) {
  std::vector<uint8_t> stored;
  if (!Compile(kind)->WriteCompiledNetwork(stored)) return state.SkipWithError("can't store");
  for (auto _ : state) {
    if (!Runtime::CreateDefault()->RestoreCompiledNetwork(stored)) {
      return state.SkipWithError("the network doesn't load");
    }
  }
}

void Inference(benchmark::State& state, TargetId::Kind kind) {
  const auto runtime = Compile(kind);
  std::vector<float> input(kImageSize * kImageSize * 3, 0.5f), output(kClasses);
  if (!runtime->Prepare()) return state.SkipWithError("the network doesn't load");
  for (auto _ : state) {
    runtime->SetInferenceInput(0, input.data(), input.size() * sizeof(float));
    runtime->SetInferenceOutput(0, output.data(), output.size() * sizeof(float));
    if (!runtime->Inference()) return state.SkipWithError("the inference failed");
  }
}

#define BENCHMARK_ON_BOTH(function)                                                              \
  BENCHMARK_CAPTURE(function, GPU, TargetId::GPU)->Unit(benchmark::kMillisecond)->UseRealTime(); \
  BENCHMARK_CAPTURE(function, NEON, TargetId::NEON)->Unit(benchmark::kMillisecond)->UseRealTime()
BENCHMARK_ON_BOTH(Compiling);
BENCHMARK_ON_BOTH(Restoring);
BENCHMARK_ON_BOTH(Inference);

// By default a Linux machine has no GPU, so it is told here that it has one.
const bool registered = [] {
  const std::string path = "/tmp/quiren-bench-" + std::to_string(getpid());
  std::ofstream(path) << R"({"devices": {"GPU": {}}})";
  setenv("QUIREN_HOST_DEVICES", path.c_str(), 1);
  HwConfig::LoadDeviceConfiguration();
  gpu::Register();
  std::remove(path.c_str());
  return true;
}();

}  // namespace
}  // namespace quiren::bench

BENCHMARK_MAIN();
