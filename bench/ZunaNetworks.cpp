// MobileNets on a simulated ZUNA 2.0: compiling them, with no tilings kept from before, and running
// them; then what each pass of one compilation takes. The goals are 10 ms for compiling, and for
// an inference 300 ms in UInt8 and 1 s in half precision.

#include <cstdlib>

#include "bench/AcceleratorNetworks.h"
#include "common/Profiler.h"

namespace quiren::bench {

using compiler::TargetId;

CompilerOptions MakeOptions() {
  static uint32_t count = 0;
  CompilerOptions options;
  options.targets = {TargetId::ZUNA_2_0, TargetId::NEON};
  options.relaxFp32 = true;
  options.zunaFrequency = 1 + ++count % 0xFFFF;  // tilings for another clock are no use
  return options;
}

namespace {

BENCHMARK_NETWORKS(Compiling);
BENCHMARK_NETWORKS(Inference);

void PrintPasses() {
  setenv("VYKNN_ENABLE_PROFILER", "1", 1);
  setenv("VYKNN_PROFILER_LOG_PATH", "/dev/stdout", 1);
  util::Profiler::ReadSettings();
  MobileNetGraph model(MobileNetV2(), UInt8Asymmetric);
  Compile(model);
  util::Profiler::PrintReports(1);
}

}  // namespace
}  // namespace quiren::bench

int main(int argc, char** argv) {
  const quiren::test::Machine machine(
      R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
          "devices": {"ZUNA": {"version": 2000000}, "NEON": {}}})");
  quiren::RegisterAll();
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
  quiren::bench::PrintPasses();
}
