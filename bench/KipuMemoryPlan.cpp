// Measures how long the KIPU's compiler takes to plan the memory. It does that for every size of
// tiles that it tries.

#include <benchmark/benchmark.h>

#include <random>

#include "proprietary/backends/kipu/MemoryPlan.h"

namespace quiren::kipu {
namespace {

// Plans the memory for as many buffers as the benchmark's argument says. Each has a random size,
// and is in use while one to eight layers run.
void BM_PlanMemory(benchmark::State& state) {
  constexpr int32_t kLayers = 1000;
  constexpr uint32_t kL1Size = 384 << 10, kL2Size = 1 << 20;
  const NetworkInfo network;
  KIPURuntimeConfig config;
  config.l1Alignment = config.l2Alignment = 64;
  MemCtrl memory(network, config);
  std::mt19937 random(1);
  for (int64_t i = 0; i < state.range(0); ++i) {
    const auto firstLayer = static_cast<int32_t>(random() % kLayers);
    const uint32_t type = kL1First + random() % 3;  // kL1First, kL2First or kDramOnly
    const auto lastLayer = static_cast<int32_t>(firstLayer + random() % 8);
    const uint32_t size = 1 + random() % 60000;  // bytes
    memory.CreateMemoryRequest(size, firstLayer, lastLayer, type, kReadWrite, /*name=*/"",
                               /*leadingShift=*/0);
  }
  for (auto _ : state) benchmark::DoNotOptimize(RunMemoryPlan(memory, kL1Size, kL2Size));
}
BENCHMARK(BM_PlanMemory)->ArgName("requests")->Arg(50)->Arg(5000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace quiren::kipu

BENCHMARK_MAIN();
