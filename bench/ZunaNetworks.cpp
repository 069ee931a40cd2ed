// Measures MobileNets on a simulated ZUNA 2.0. The goals for an inference are 300 ms in UInt8 and
// one second in half precision. First it prints the time of each pass of a compilation.

#include "bench/AcceleratorNetworks.h"
#include "common/Profiler.h"

namespace quiren::bench {
namespace {

// Compiles a network, and prints how long each pass takes.
void PrintPasses(const CompilerOptions& options) {
  {
    const test::Variable profiler("VYKNN_ENABLE_PROFILER", "1");
    const test::Variable path("VYKNN_PROFILER_LOG_PATH", "/dev/stdout");
    util::Profiler::ReadSettings();
    MobileNetGraph model(MobileNetV2(), UInt8Asymmetric);
    compiler::Compile(model.context.GetModule(), options);
    util::Profiler::PrintReports(1);
  }
  util::Profiler::ReadSettings();  // turns the profiler off again
}

}  // namespace
}  // namespace quiren::bench

// Prints the time of each pass, and then registers and runs a benchmark for each network, on a
// machine with ZUNA 2.0 and a CPU.
int main(int argc, char** argv) {
  using namespace quiren::bench;  // NOLINT: this is what runs here
  const quiren::test::Machine machine(
      R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
          "devices": {"ZUNA": {"version": 2000000}, "NEON": {}}})");
  quiren::RegisterAll();
  using enum quiren::compiler::TargetId::Kind;
  quiren::CompilerOptions options;
  options.targets = {ZUNA_2_0, NEON};
  options.relaxFp32 = true;
  PrintPasses(options);
  for (const Network& network : GetNetworks()) {
    Register("Inference", Inference, network, options)->UseRealTime();
  }
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
