// How long it takes to size and place what a command puts into the convolution buffer. The tile
// search asks for every candidate.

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
