#pragma once

#include <benchmark/benchmark.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <optional>

#include "api/Registrations.h"
#include "bench/MobileNetGraph.h"
#include "compiler/Compiler.h"
#include "runtime/Runtime.h"
#include "tests/api/Surroundings.h"

// Benchmarks that compile and run MobileNets on accelerators.

namespace quiren::bench {

using enum qir::DataType;

// Returns the time that a compilation takes, in seconds, or std::nullopt if it fails.
inline std::optional<double> MeasureCompilation(qir::Context& network,
                                                const CompilerOptions& options) {
  const auto start = std::chrono::steady_clock::now();
  const auto compiled = compiler::Compile(network.GetModule(), options);
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
  return compiled.runtime ? std::optional(time.count()) : std::nullopt;
}

// Calls `measure` in a new process for each iteration. `measure` returns a time in seconds, or
// std::nullopt if it fails. In a process that has compiled before, compilations are faster: it
// remembers which layers fit and their tiles, and has used the memory already.
template <class Function>
void MeasureFirstTime(benchmark::State& state, Function&& measure) {
  for (auto _ : state) {
    int pipeEnds[2];  // for reading and for writing
    if (pipe(pipeEnds) != 0) return state.SkipWithError("no pipe");
    const pid_t process = fork();
    if (process == 0) {
      const std::optional<double> seconds = measure();
      _exit(!seconds || write(pipeEnds[1], &*seconds, sizeof *seconds) != sizeof *seconds);
    }
    close(pipeEnds[1]);
    double seconds;
    const bool hasTime = read(pipeEnds[0], &seconds, sizeof seconds) == sizeof seconds;
    close(pipeEnds[0]);
    waitpid(process, nullptr, 0);
    if (!hasTime) return state.SkipWithError("the network doesn't compile");
    state.SetIterationTime(seconds);
  }
}

// Measures the first compilation of a process, on a machine with these accelerators (JSON, as for
// QUIREN_HOST_DEVICES).
inline void FirstCompilation(benchmark::State& state, const std::vector<Layer>& layers,
                             qir::DataType type, const std::string& machine,
                             const CompilerOptions& options) {
  MeasureFirstTime(state, [&] {
    const test::Machine present(machine);
    RegisterAll();
    MobileNetGraph model(layers, type);
    return MeasureCompilation(model.context, options);
  });
}

inline void Inference(benchmark::State& state, const std::vector<Layer>& layers, qir::DataType type,
                      const CompilerOptions& options) {
  MobileNetGraph model(layers, type);
  const auto runtime = compiler::Compile(model.context.GetModule(), options).runtime;
  if (!runtime || !runtime->Prepare()) return state.SkipWithError("the network doesn't load");
  const size_t elementSize = type == Float32 ? 4 : 1;
  std::vector<uint8_t> input(kImageSize * kImageSize * 3 * elementSize),
      output(kClasses * elementSize);
  for (auto _ : state) {
    runtime->SetInferenceInput(0, input.data(), input.size());
    runtime->SetInferenceOutput(0, output.data(), output.size());
    if (!runtime->Inference()) return state.SkipWithError("the inference failed");
  }
}

struct Network {
  const char* name;
  std::vector<Layer> layers;
  qir::DataType type;
};
inline std::vector<Network> GetNetworks() {
  return {{"v1 UInt8", MobileNetV1(), UInt8Asymmetric},
          {"v2 UInt8", MobileNetV2(), UInt8Asymmetric},
          {"v1 Float32", MobileNetV1(), Float32},
          {"v2 Float32", MobileNetV2(), Float32}};
}

// `function` is FirstCompilation or Inference.
template <class Function, class... Arguments>
benchmark::internal::Benchmark* Register(const std::string& name, Function function,
                                         const Network& network, const Arguments&... arguments) {
  return benchmark::RegisterBenchmark((name + "/" + network.name).c_str(), function, network.layers,
                                      network.type, arguments...)
      ->Unit(benchmark::kMillisecond);
}

}  // namespace quiren::bench
