// Measures how long it takes to distribute the commands of a large network to two cores of ZUNA,
// which happens when the network is loaded.

#include <benchmark/benchmark.h>

#include "tests/support/CommandList.h"

namespace quiren {
namespace {

using zuna::V1_X::multicore::Strategy;

void SplitCode(benchmark::State& state, Strategy strategy, uint32_t commands) {
  test::CommandList list = test::MakeRandomCommands(1, commands);
  list.PlaceTensors(/*l1Size=*/1 << 20);
  for (auto _ : state) {
    auto code = Remap(list.code.GetBytes(), list.code.bindings, list.map, nullptr, strategy);
    if (!code) state.SkipWithError("not split");
    benchmark::DoNotOptimize(code);
  }
}
BENCHMARK_CAPTURE(SplitCode, OneByOne, Strategy::kDefault, 10000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(SplitCode, Bitmap, Strategy::kBitmap, 10000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace quiren

BENCHMARK_MAIN();
