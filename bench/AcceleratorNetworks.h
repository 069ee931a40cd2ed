#pragma once

#include <benchmark/benchmark.h>

#include "api/Registrations.h"
#include "bench/MobileNetGraph.h"
#include "compiler/Compiler.h"
#include "runtime/Runtime.h"
#include "tests/api/Surroundings.h"

// MobileNets on an accelerator. The including file says what they are compiled with.

namespace quiren::bench {

using enum qir::DataType;

CompilerOptions MakeOptions();

inline std::unique_ptr<Runtime> Compile(MobileNetGraph& model) {
  return compiler::Compile(model.context.GetModule(), MakeOptions()).runtime;
}

inline void Compiling(benchmark::State& state, const std::vector<Layer>& layers,
                      qir::DataType type) {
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

inline void Inference(benchmark::State& state, const std::vector<Layer>& layers,
                      qir::DataType type) {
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
  BENCHMARK_CAPTURE(function, v1 Float32, MobileNetV1(), Float32)       \
      ->Unit(benchmark::kMillisecond)                                   \
      ->UseRealTime();                                                  \
  BENCHMARK_CAPTURE(function, v2 Float32, MobileNetV2(), Float32)       \
      ->Unit(benchmark::kMillisecond)                                   \
      ->UseRealTime()

}  // namespace quiren::bench
