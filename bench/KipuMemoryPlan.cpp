// The KIPU's compiler plans its memory for every tile size that it tries.
#include <benchmark/benchmark.h>

#include <random>

#include "proprietary/backends/kipu/MemoryPlan.h"

namespace quiren::kipu {
namespace {

void BM_PlanMemory(benchmark::State& state) {
  constexpr int32_t kLayers = 1000;
  const NetworkInfo network;
  KIPURuntimeConfig config;
  config.l1Alignment = config.l2Alignment = 64;
  MemCtrl memory(network, config);
  std::mt19937 random(1);
  for (int64_t i = 0; i < state.range(0); ++i) {
    const auto first = static_cast<int32_t>(random() % kLayers);
    memory.CreateMemoryRequest(1 + random() % 60000, first, first + random() % 8, 1 + random() % 3,
                               kReadWrite, "", 0);
  }
  for (auto _ : state) benchmark::DoNotOptimize(RunMemoryPlan(memory, 393216, 1048576));
}
BENCHMARK(BM_PlanMemory)->ArgName("requests")->Arg(50)->Arg(5000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace quiren::kipu

BENCHMARK_MAIN();
