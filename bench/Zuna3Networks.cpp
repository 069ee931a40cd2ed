// MobileNets on a simulated ZUNA 3.0. The goals are 10 ms for compiling, at every level, for one core
// and for two, and for an inference 300 ms in UInt8 and 1 s in half precision.

#include <sys/wait.h>
#include <unistd.h>

#include <chrono>

#include "bench/AcceleratorNetworks.h"

namespace quiren::bench {
namespace {

CompilerOptions options;

// The process remembers which layers fit. So each compilation has one of its own.
void FirstCompiling(benchmark::State& state, const std::vector<Layer>& layers, qir::DataType type) {
  options.optimizationLevel = state.range(0);
  options.zunaCores = state.range(1);
  for (auto _ : state) {
    int ends[2];
    if (pipe(ends) != 0) return state.SkipWithError("no pipe");
    const pid_t process = fork();
    if (process == 0) {
      MobileNetGraph model(layers, type);
      const auto start = std::chrono::steady_clock::now();
      const auto runtime = Compile(model);
      const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
      const double seconds = time.count();
      _exit(!runtime || write(ends[1], &seconds, sizeof seconds) != sizeof seconds);
    }
    close(ends[1]);
    double seconds;
    const bool hasTime = read(ends[0], &seconds, sizeof seconds) == sizeof seconds;
    close(ends[0]);
    waitpid(process, nullptr, 0);
    if (!hasTime) return state.SkipWithError("the network doesn't compile");
    state.SetIterationTime(seconds);
  }
}

void InferenceAtLevel(benchmark::State& state, const std::vector<Layer>& layers,
                      qir::DataType type) {
  options.optimizationLevel = state.range(0);
  options.zunaCores = 1;
  Inference(state, layers, type);
}

}  // namespace

CompilerOptions MakeOptions() { return options; }

}  // namespace quiren::bench

int main(int argc, char** argv) {
  using namespace quiren::bench;  // NOLINT: this is what runs here
  const quiren::test::Machine machine(
      R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
          "devices": {"ZUNA": {"version": 3000000, "amount": 2}, "NEON": {}}})");
  quiren::RegisterAll();
  using enum quiren::compiler::TargetId::Kind;
  options.targets = {ZUNA_3_0, NEON};
  options.relaxFp32 = true;
  const struct {
    const char* name;
    std::vector<Layer> layers;
    quiren::qir::DataType type;
  } networks[] = {{"v1 UInt8", MobileNetV1(), UInt8Asymmetric},
                  {"v2 UInt8", MobileNetV2(), UInt8Asymmetric},
                  {"v1 Float32", MobileNetV1(), Float32},
                  {"v2 Float32", MobileNetV2(), Float32}};
  for (const auto& [name, layers, type] : networks) {
    benchmark::RegisterBenchmark((std::string("FirstCompiling/") + name).c_str(), FirstCompiling,
                                 layers, type)
        ->Unit(benchmark::kMillisecond)
        ->ArgNames({"level", "cores"})
        ->ArgsProduct({{0, 1, 2, 3}, {1, 2}})
        ->UseManualTime();
  }
  for (const auto& [name, layers, type] : networks) {
    benchmark::RegisterBenchmark((std::string("Inference/") + name).c_str(), InferenceAtLevel,
                                 layers, type)
        ->Unit(benchmark::kMillisecond)
        ->ArgName("level")
        ->Arg(0)
        ->Arg(3)
        ->UseRealTime();
  }
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
