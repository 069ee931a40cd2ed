// How long it takes to bring 20 million 8-bit weights into the accelerator's order, on one core.

#include "proprietary/backends/zuna/weights/FilterPacking.h"

#include <benchmark/benchmark.h>

#include <random>

namespace quiren::bench {
namespace {

void Pack(benchmark::State& state, const qir::Dimensions& extents,
          zuna::V1_X::FilterLayout layout) {
  const qir::Shape shape(qir::DataType::Int8Symmetric, extents);
  std::vector<int8_t> weights(shape.GetNumElements());
  std::mt19937 random(1);
  std::normal_distribution<float> distribution(0, 20);
  for (int8_t& weight : weights) {
    weight = static_cast<int8_t>(std::clamp(distribution(random), -127.0f, 127.0f));
  }
  const qir::Constant filter(shape, weights.data());
  for (auto _ : state) {
    benchmark::DoNotOptimize(
        zuna::V1_X::PackFilter(filter, {.layout = layout}, /*mayCompress=*/true));
  }
  state.counters["ns/weight"] =
      benchmark::Counter(weights.size() / 1e9, benchmark::Counter::kIsIterationInvariantRate |
                                                   benchmark::Counter::kInvert);
}

BENCHMARK_CAPTURE(Pack, Convolution, {1490, 3, 3, 1490}, zuna::V1_X::FilterLayout::kStripes)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Pack, FullyConnected, {4472, 4472}, zuna::V1_X::FilterLayout::kOneRow)
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace quiren::bench

BENCHMARK_MAIN();
