// Measures how long it takes to compute the sizes and places of a command's data in the convolution
// buffer. The search for tiles does that again and again.

#include "proprietary/backends/zuna/v1/ConvolutionBuffer.h"

#include <benchmark/benchmark.h>

namespace quiren::bench {
namespace {

void PlaceOneCommand(benchmark::State& state) {
  const zuna::CBCtx context{.convClass = zuna::ConvClass::Conv2D,
                            .filterWidth = 3,
                            .filterHeight = 3,
                            .tileWidth = 58,
                            .tileHeight = 8,
                            .tileChannels = 64,
                            .weightInputs = 64,
                            .weightOutputs = 64};
  for (auto _ : state) benchmark::DoNotOptimize(zuna::AllocateCB(context));
}
BENCHMARK(PlaceOneCommand);

}  // namespace
}  // namespace quiren::bench

BENCHMARK_MAIN();
