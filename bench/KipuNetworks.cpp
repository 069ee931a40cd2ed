// MobileNets on the simulated KIPU. The goals are 10 ms for compiling, and 100 ms for
// an inference.

#include "bench/AcceleratorNetworks.h"

namespace quiren::bench {

CompilerOptions MakeOptions() {
  CompilerOptions options;
  options.targets = {compiler::TargetId::KIPU};
  return options;
}

namespace {

BENCHMARK_NETWORKS(Compiling);
BENCHMARK_NETWORKS(Inference);

}  // namespace
}  // namespace quiren::bench

int main(int argc, char** argv) {
  const quiren::test::Machine machine(R"({"devices": {"KIPU": {}}})");
  quiren::RegisterAll();
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
