// Measures how long an app waits if it compiles its network when it starts. The MobileNets are
// compiled for each accelerator, as the first network of a process. The VPU only gets those in 8
// bits.

#include "bench/AcceleratorNetworks.h"

// Registers and runs a benchmark for each network on each accelerator. `machine` describes a phone
// that has only this accelerator.
int main(int argc, char** argv) {
  using namespace quiren::bench;  // NOLINT: this is what runs here
  using quiren::compiler::TargetId;
  const struct {
    const char* name;
    std::string machine;
    TargetId::Kind target;
    bool takesFloats = true;
  } accelerators[] = {
      {"CPU", R"({"devices": {"NEON": {}}})", TargetId::NEON},
      {"VPU", R"({"devices": {"VPU": {"version": 2000000}}})", TargetId::VPU, false},
      {"ZUNA 2.0",
       R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
           "devices": {"ZUNA": {"version": 2000000}}})",
       TargetId::ZUNA_2_0},
      {"ZUNA 3.0",
       R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
           "devices": {"ZUNA": {"version": 3000000}}})",
       TargetId::ZUNA_3_0},
      {"KIPU", R"({"devices": {"KIPU": {}}})", TargetId::KIPU}};
  for (const auto& [name, machine, target, takesFloats] : accelerators) {
    quiren::CompilerOptions options;
    options.targets = {target};
    options.relaxFp32 = target == TargetId::ZUNA_2_0 || target == TargetId::ZUNA_3_0;
    for (const Network& network : GetNetworks()) {
      if (network.type == Float32 && !takesFloats) continue;
      Register(name, FirstCompilation, network, machine, options)->UseManualTime();
    }
  }
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
