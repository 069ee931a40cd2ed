// Measures how long it takes to write 20 million 8-bit weights in the order that ZUNA needs, on one
// core.

#include "proprietary/backends/zuna/v1/weights/FilterPacking.h"

#include <benchmark/benchmark.h>

#include <random>

#include "proprietary/backends/zuna/v3/weight/FilterShaper.h"

namespace quiren::bench {
namespace {

std::vector<int8_t> MakeWeights(const qir::Shape& shape) {
  std::vector<int8_t> weights(shape.GetNumElements());
  std::mt19937 random(1);
  std::normal_distribution<float> distribution(0, 20);
  for (int8_t& weight : weights) {
    weight = static_cast<int8_t>(std::clamp(distribution(random), -127.0f, 127.0f));
  }
  return weights;
}

void ReportTimePerWeight(benchmark::State& state, size_t count) {
  state.counters["ns/weight"] = benchmark::Counter(
      count / 1e9, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

// Measures how long it takes to pack a filter for ZUNA 1.5 to 2.1.
void Pack(benchmark::State& state, const qir::Dimensions& extents,
          zuna::V1_X::FilterLayout layout) {
  const qir::Shape shape(qir::DataType::Int8Symmetric, extents);
  const std::vector<int8_t> weights = MakeWeights(shape);
  const qir::Constant filter(shape, weights.data());
  const uint64_t size = zuna::V1_X::GetFilterSizes(shape, {.layout = layout}, true).totalBytes;
  for (auto _ : state) {
    std::vector<uint8_t> memory(size);
    benchmark::DoNotOptimize(
        zuna::V1_X::PackFilter(filter, {.layout = layout}, /*mayCompress=*/true, memory));
  }
  ReportTimePerWeight(state, weights.size());
}

// Measures how long it takes to pack and compress a filter for ZUNA 3.0, as a single tile.
void PackForLanes(benchmark::State& state, const qir::Dimensions& extents,
                  mlir::zuna::V3_0::ConvWeightMode mode) {
  const qir::Shape shape(qir::DataType::Int8Symmetric, extents);
  const std::vector<int8_t> weights = MakeWeights(shape);
  const auto shaper =
      zuna::V3_0::CreateFilterShaper(shape, {.weightMode = mode, .activation = shape.type});
  for (auto _ : state) {
    benchmark::DoNotOptimize(shaper->Compress(weights.data(), {.firstTileC = extents[0]}));
  }
  ReportTimePerWeight(state, weights.size());
}

BENCHMARK_CAPTURE(Pack, Convolution, {1490, 3, 3, 1490}, zuna::V1_X::FilterLayout::kStripes)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Pack, FullyConnected, {4472, 4472}, zuna::V1_X::FilterLayout::kOneRow)
    ->Unit(benchmark::kMillisecond);

using enum mlir::zuna::V3_0::ConvWeightMode;
BENCHMARK_CAPTURE(PackForLanes, SingleOutputs, {1490, 3, 3, 1490}, Wgt1OC)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(PackForLanes, FourOutputs, {1490, 3, 3, 1490}, Wgt4OC)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(PackForLanes, FullyConnected, {4472, 4472}, WgtFCBatch1248)
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace quiren::bench

BENCHMARK_MAIN();
