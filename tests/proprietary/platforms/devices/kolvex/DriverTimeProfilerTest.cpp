#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>
#include <iterator>

#include "common/Profiler.h"
#include "host/platform/Properties.h"
#include "proprietary/platforms/devices/kolvex/DriverTimeProfiler.h"

namespace quiren::platforms::kolvex {
namespace {

// Records the times of two runs of one command. The report has their sums in milliseconds, first
// for the driver, then for the accelerator itself (its IP time).
TEST(DriverTimeProfiler, ReportsDriverAndHardwareApart) {
  const std::string path = testing::TempDir() + "driver-times-" + std::to_string(getpid());
  host::SetSystemProperty("debug.quiren.runtime.EnableProfiler", "true");
  host::SetSystemProperty("debug.quiren.runtime.ProfilerLogPath", path);
  util::Profiler::ReadSettings();
  DriverTimeProfiler profiler;
  profiler.Record("Conv", /*subgraph=*/3, /*command=*/0, /*driverMilliseconds=*/1.5,
                  /*ipMilliseconds=*/0.5);
  profiler.Record("Conv", /*subgraph=*/3, /*command=*/0, /*driverMilliseconds=*/1.5,
                  /*ipMilliseconds=*/0.25);
  util::Profiler::PrintReports(/*inferences=*/1);

  std::ifstream file(path);
  const std::string report(std::istreambuf_iterator<char>(file), {});
  EXPECT_THAT(report, testing::ContainsRegex("Kolvex Driver Execution Time .LEVEL 3."));
  // 1.5 + 1.5
  EXPECT_THAT(report, testing::ContainsRegex("3\\.000, [^\n]*ZUNA - subgraph#3 Conv"));
  EXPECT_THAT(report, testing::ContainsRegex("Kolvex IP Time .LEVEL 4."));
  // 0.5 + 0.25
  EXPECT_THAT(report, testing::ContainsRegex("0\\.750, [^\n]*ZUNA - subgraph#3 Conv"));
  std::remove(path.c_str());
  host::ResetSystemProperties();
  util::Profiler::ReadSettings();
}

}  // namespace
}  // namespace quiren::platforms::kolvex
