// Measures the time that an inference takes in addition to the work of its devices, which do
// nothing here. The goal is less than 2 microseconds, and half a microsecond for each compiled
// result.

#include <benchmark/benchmark.h>

#include "tests/support/TestDevice.h"
#include "tests/support/TestNetwork.h"

namespace quiren::test {
namespace {

struct IdleDevice : TestDevice {
  using TestDevice::TestDevice;
  bool Execute(dla::CompiledResult&, const ExecutionOptions&, SubgraphQoSInfo*) override {
    return true;
  }
};

enum Shape { kChain, kFan };

// Measures inferences of a network that consists of several compiled parts ("results"). The
// benchmark's argument is their number. In a chain, each result reads the tensor that the previous
// one has written. In a fan, every result reads the caller's input, so they can run at the same
// time.
void Inference(benchmark::State& state, Shape shape, const char* mode) {
  TestDevice::Register<IdleDevice>(TargetId::QVM);
  const uint32_t results = state.range(0);
  TestNetwork network;
  for (uint32_t i = 0; i < results; ++i) {
    const uint64_t input = shape == kFan || i == 0 ? 0 : Transit(i);
    const uint64_t output = i == results - 1 ? 0 : Transit(i + 1);
    network.Add(TargetId::QVM, {{input}}, {{output}});
  }
  const std::string options[] = {"bench", mode};
  const auto runtime = Runtime::CreateFromOptions(options);
  if (!runtime->SetCompiledNetwork(network.Take()) || !runtime->Prepare()) {
    return state.SkipWithError("the network could not be loaded");
  }
  int32_t input[4] = {}, output[4];
  for (auto _ : state) {
    if (!runtime->SetInferenceInput(0, input, sizeof(input)) ||
        !runtime->SetInferenceOutput(0, output, sizeof(output)) || !runtime->Inference()) {
      return state.SkipWithError("the inference failed");
    }
  }
}

BENCHMARK_CAPTURE(Inference, chain, kChain, "--parallel")->Arg(1)->Arg(10)->Arg(100);
BENCHMARK_CAPTURE(Inference, chain_in_sequence, kChain, "--no-parallel")->Arg(1)->Arg(10)->Arg(100);
BENCHMARK_CAPTURE(Inference, fan_in_sequence, kFan, "--no-parallel")->Arg(1)->Arg(10)->Arg(100);
BENCHMARK_CAPTURE(Inference, fan_on_workers, kFan, "--parallel")->Arg(10)->Arg(100);

}  // namespace
}  // namespace quiren::test

BENCHMARK_MAIN();
