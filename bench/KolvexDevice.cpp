// Measures the time that an inference with accelerators behind the kernel driver takes in addition
// to their work: they do nothing here. The goal is less than 2 microseconds, and half a microsecond
// for each compiled part of the network.

#include <benchmark/benchmark.h>

#include "api/Registrations.h"
#include "host/soc/Soc.h"
#include "runtime/Runtime.h"
#include "tests/api/Surroundings.h"
#include "tests/support/TestNetwork.h"

namespace quiren::test {
namespace {

struct IdleSimulator : host::soc::Simulator {
  struct Done : host::soc::Job {
    State Run() override { return State::kDone; }
  };
  std::unique_ptr<host::soc::Job> Start(const host::soc::SubCommand&) override {
    return std::make_unique<Done>();
  }
};

// Measures inferences of a network on ZUNA. The benchmark's argument is the number of compiled
// parts ("results") that the network consists of. Each reads what the one before it has written.
void Inference(benchmark::State& state) {
  const Machine machine(R"({
    "global": {"kolvex_present": true, "kolvex_version": 2000000},
    "devices": {"ZUNA": {"version": 2000000}}})");
  RegisterAll();
  IdleSimulator simulator;
  host::soc::SetSimulator(host::soc::AcceleratorType::kZuna, &simulator);
  const uint32_t results = state.range(0);
  TestNetwork network;
  for (uint32_t i = 0; i < results; ++i) {
    network.Add(TargetId::ZUNA_2_0, {{i == 0 ? 0 : Transit(i)}},
                {{i == results - 1 ? 0 : Transit(i + 1)}});
  }
  const auto runtime = Runtime::CreateDefault();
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
  host::soc::SetSimulator(host::soc::AcceleratorType::kZuna, nullptr);
}

BENCHMARK(Inference)->Arg(1)->Arg(10)->Arg(100);

}  // namespace
}  // namespace quiren::test

BENCHMARK_MAIN();
