// Measures MobileNets on the simulated KIPU. The goal is 100 ms for an inference.

#include "bench/AcceleratorNetworks.h"

// Registers and runs a benchmark for each network, on a machine that has only a KIPU.
int main(int argc, char** argv) {
  using namespace quiren::bench;  // NOLINT: this is what runs here
  const quiren::test::Machine machine(R"({"devices": {"KIPU": {}}})");
  quiren::RegisterAll();
  quiren::CompilerOptions options;
  options.targets = {quiren::compiler::TargetId::KIPU};
  for (const Network& network : GetNetworks()) {
    Register("Inference", Inference, network, options)->UseRealTime();
  }
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
