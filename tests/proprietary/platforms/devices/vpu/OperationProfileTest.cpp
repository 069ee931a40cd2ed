#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <fstream>
#include <iterator>

#include "common/Profiler.h"
#include "host/platform/Properties.h"
#include "proprietary/platforms/devices/vpu/OperationProfile.h"
#include "quiren/proprietary/vpu/Xrp.h"

namespace quiren::platforms::vpu {
namespace {

using quiren::vpu::CommandRecord;
using quiren::vpu::OpType;
using quiren::vpu::xrp::Outcome;
using testing::ContainsRegex;

// Returns the profiler's report about a run that took 2 ms. Its three operations took 10, 30 and 60
// cycles, as the DSP has counted. The DSP's status begins with `outcome`, which tells where in the
// status the cycles are. `origins` has the operations of the model that commands were made for.
std::string Report(Outcome outcome, const OpOriginMap* origins = nullptr) {
  const std::string path = testing::TempDir() + "vpu-operation-times-" + std::to_string(getpid());
  host::SetSystemProperty("debug.quiren.runtime.EnableProfiler", "true");
  host::SetSystemProperty("debug.quiren.runtime.ProfilerLogPath", path);
  util::Profiler::ReadSettings();
  const uint32_t cycles[] = {10, 30, 60};
  std::vector<uint8_t> status(sizeof(outcome) + sizeof(cycles));
  std::memcpy(&status[0], &outcome, sizeof(outcome));
  std::memcpy(&status[sizeof(outcome)], cycles, sizeof(cycles));
  std::vector<CommandRecord> commands(3);
  commands[0].opType = OpType::CONV2D;
  commands[1].opType = OpType::CUSTOM_OP;
  commands[2].opType = OpType::BUILTIN_CV_OP;
  ReportOperations(status, commands, /*commandId=*/5, /*milliseconds=*/2, origins);
  util::Profiler::PrintReports(/*inferences=*/1);
  std::ifstream file(path);
  std::string report(std::istreambuf_iterator<char>(file), {});
  std::remove(path.c_str());
  host::ResetSystemProperties();
  util::Profiler::ReadSettings();
  return report;
}

// Returns an outcome of 64 bytes with the cycles right behind it, as 32-bit numbers.
Outcome MakeOutcome() { return {.cyclesOffset = 64, .cyclesStride = 4, .hasCycles = 1}; }

// The driver only measures the whole run, which took 2 ms. Each operation gets a share of that time
// in proportion to its cycles: 10, 30 and 60 of 100 cycles are 0.2, 0.6 and 1.2 ms.
TEST(OperationProfile, DividesTheTimeByCycles) {
  const std::string report = Report(MakeOutcome());
  EXPECT_THAT(report, ContainsRegex(" 0\\.200, [^\n]*VPU - subgraph#0, cmdIdx#0: CONV2D"));
  EXPECT_THAT(report, ContainsRegex(" 0\\.600, [^\n]*VPU - subgraph#0, cmdIdx#1: CUSTOM_OP"));
  EXPECT_THAT(report, ContainsRegex(" 1\\.200, [^\n]*VPU - subgraph#0, cmdIdx#2: BUILTIN_CV_OP"));

  // The second command, number 1, was made for the operations 7 and 8 of the model. The report
  // names these operations in place of the command.
  OpOriginMap origins;
  origins.Add(1, {7, "first"});
  origins.Add(1, {8, "second"});
  EXPECT_THAT(Report(MakeOutcome(), &origins),
              ContainsRegex(" 0\\.600, [^\n]*VPU - subgraph#0 location#7#8: first \\+ second"));
}

// Either the DSP has counted no cycles, or its status is too short for cycles at these places. Then
// the report has a single line for the whole run of 2 ms.
TEST(OperationProfile, ReportsTheWholeTimeWithoutCycles) {
  Outcome none = MakeOutcome(), tooFarBack = MakeOutcome(), tooFarApart = MakeOutcome();
  none.hasCycles = 0;
  tooFarBack.cyclesOffset = 68;
  tooFarApart.cyclesStride = 0xFFFFFFFF;
  for (const Outcome& outcome : {none, tooFarBack, tooFarApart}) {
    EXPECT_THAT(Report(outcome), ContainsRegex(" 2\\.000, [^\n]*VPU - subgraph#0\n"));
  }
}

}  // namespace
}  // namespace quiren::platforms::vpu
