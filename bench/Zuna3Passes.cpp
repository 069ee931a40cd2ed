// Measures each pass over flows of ZUNA 3.0 for a whole network, in milliseconds. If a pass runs
// several times, its times are added. The three passes that search tiles and pack filters should
// take 50 ms together, and all others 20 ms.

#include <benchmark/benchmark.h>
#include <mlir/Pass/Pass.h>
#include <mlir/Pass/PassInstrumentation.h>
#include <mlir/Pass/PassManager.h>

#include <chrono>
#include <map>

#include "bench/MobileNetGraph.h"
#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/v3/dialect/Dialect.h"
#include "proprietary/backends/zuna/v3/passes/Pipeline.h"
#include "proprietary/backends/zuna/v3/target/ZunaBackend.h"
#include "qir/mlir/Dialect.h"
#include "qir/mlir/MLIRImportVisitor.h"

namespace quiren::zuna::V3_0 {
namespace {

using Clock = std::chrono::steady_clock;

// Adds up the time of each pass, by its name.
struct PassTimes : mlir::PassInstrumentation {
  explicit PassTimes(std::map<std::string, double>& passTimes) : times(passTimes) {}
  void runBeforePass(mlir::Pass*, mlir::Operation*) override { starts.push_back(Clock::now()); }
  void runAfterPass(mlir::Pass* pass, mlir::Operation*) override {
    const std::chrono::duration<double, std::milli> time = Clock::now() - starts.back();
    starts.pop_back();
    llvm::StringRef name = pass->getName();
    // MLIR's own pass, which only runs the passes of a function, isn't counted.
    if (!name.consume_front("(anonymous namespace)::") && name != "Canonicalizer") return;
    name.consume_back("Pass");
    times[name.str()] += time.count();
  }
  std::vector<Clock::time_point> starts;
  std::map<std::string, double>& times;
};

// Compiles a network up to the commands for ZUNA 3.0, and reports the time of each pass as a
// counter of its own. Only the passes over flows are timed: a flow is what ZUNA does for a layer,
// from loading its input to storing its result. The benchmark's argument is the level of
// optimisation, where 4 stands for the option "opt-bw".
void MakeFlows(benchmark::State& state, std::vector<bench::Layer> (*layers)(), qir::DataType type) {
  CompilerOptions options;
  options.optimizationLevel = std::min<int>(state.range(0), 3);
  options.optimizeForBandwidth = state.range(0) == 4;
  options.zunaCores = 2;
  std::map<std::string, double> times;
  for (auto _ : state) {
    // Prepare the layers and convert them to MLIR, which isn't timed.
    state.PauseTiming();
    bench::MobileNetGraph network(layers(), type);
    qir::PassPipeline pipeline =
        ZunaBackend(compiler::TargetId::ZUNA_3_0, options).BuildQirPipeline();
    if (!qir::PassManager::Run(pipeline, network.graph).ok) state.SkipWithError("not legal");
    auto context = qir::MakeContext();
    mlir::zuna::V3_0::LoadZunaDialects(*context);
    auto module = qir::ImportModule(*context, network.graph);
    mlir::PassManager manager(context.get());
    manager.addInstrumentation(std::make_unique<PassTimes>(times));
    AddPasses(manager, options, options.zunaCores);
    state.ResumeTiming();
    if (failed(manager.run(*module))) state.SkipWithError("doesn't compile");
    state.PauseTiming();
    module = nullptr;
    context.reset();
    state.ResumeTiming();
  }
  for (const auto& [pass, time] : times) {
    state.counters[pass] = benchmark::Counter(time, benchmark::Counter::kAvgIterations);
  }
}

// Level 4 stands for the option "opt-bw".
void AddLevels(benchmark::internal::Benchmark* benchmark) {
  benchmark->Unit(benchmark::kMillisecond)->ArgName("level")->DenseRange(0, 4);
}
BENCHMARK_CAPTURE(MakeFlows, v1_UInt8, bench::MobileNetV1, qir::DataType::UInt8Asymmetric)
    ->Apply(AddLevels);
BENCHMARK_CAPTURE(MakeFlows, v2_UInt8, bench::MobileNetV2, qir::DataType::UInt8Asymmetric)
    ->Apply(AddLevels);

}  // namespace
}  // namespace quiren::zuna::V3_0

BENCHMARK_MAIN();
