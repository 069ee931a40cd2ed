// Measures how long it takes to compile MobileNets for ZUNA 3.0, at each level of optimisation, and
// for one and two cores. Then measures inferences on one simulated core, at the levels 0 and 3. The
// goal for the first compilation of a process is 10 ms. The goals for an inference are 300 ms in
// UInt8 and 1 s in half precision.

#include "bench/AcceleratorNetworks.h"

// Registers and runs the benchmarks, on a machine with two cores of ZUNA 3.0 and a CPU:
// compilations of each network for every level of optimisation and number of cores, and then
// inferences.
int main(int argc, char** argv) {
  using namespace quiren::bench;  // NOLINT: this is what runs here
  const std::string machine =
      R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
          "devices": {"ZUNA": {"version": 3000000, "amount": 2}, "NEON": {}}})";
  const quiren::test::Machine present(machine);
  quiren::RegisterAll();
  using enum quiren::compiler::TargetId::Kind;
  quiren::CompilerOptions options;
  options.targets = {ZUNA_3_0, NEON};
  options.relaxFp32 = true;
  const auto name = [&](const char* what) {
    return fmt::format("{}/level {}/cores {}", what, options.optimizationLevel, options.zunaCores);
  };
  for (const Network& network : GetNetworks()) {
    for (options.optimizationLevel = 0; options.optimizationLevel <= 3;
         ++options.optimizationLevel) {
      for (options.zunaCores = 1; options.zunaCores <= 2; ++options.zunaCores) {
        Register(name("Compiling"), FirstCompilation, network, machine, options)->UseManualTime();
      }
    }
  }
  options.zunaCores = 1;
  for (const Network& network : GetNetworks()) {
    for (const int level : {0, 3}) {
      options.optimizationLevel = level;
      Register(name("Inference"), Inference, network, options)->UseRealTime();
    }
  }
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
