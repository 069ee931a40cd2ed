// ZUNA has performance counters (its PMU), for example of clock cycles. These tests choose counters
// by a text, as developers do, and make the profiler's report from what ZUNA has counted.

#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>
#include <iterator>

#include "common/Profiler.h"
#include "host/platform/LogRecords.h"
#include "host/platform/Properties.h"
#include "proprietary/platforms/devices/zuna/PMUReport.h"
#include "proprietary/platforms/devices/zuna/PMUSettings.h"

namespace quiren::platforms {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

using Codes = std::vector<std::pair<int, int>>;  // of modules and of their events

// The text lists pairs of a module and one of its events. Unknown ones are skipped with a warning.
TEST(PMUSettings, NamesAndNumbersChooseCounters) {
  const std::string unknownModule = "WARNING: Cannot find corresponding PMU module interface: ";
  const std::string unknownEvent = "WARNING: Cannot find corresponding PMU counter setting: ";
  const struct {
    const char* text;
    Codes codes;
    std::vector<std::string> log;
  } cases[] = {
      {"", {}, {}},
      // A counter by names, one by codes, and one of a module that doesn't exist.
      {"CONV:conv_work_cyc,0x19:0x3,BIUS9:bius_read_any",
       {{24, 0}, {25, 3}},
       {unknownModule + "BIUS9"}},
      // Modules of the same kind, such as SBLD0 and SBLD1, also have each other's events.
      {"SBLD0:sbld1_work_cyc,SBLD1:sbld0_ar_req_act_cnt", {{18, 0}, {19, 6}}, {}},
      // Codes aren't consecutive: BIUM0 to BIUM3 are 9 to 12, CBLD0 to CBLD3 are 16, 17, 30 and 31.
      {"BIUM3:bium_read_amount_ext,CBLD2:cbld_fuse1_walker_amount,CMDE1:cmde_cmd_done_cnt",
       {{12, 8}, {30, 12}, {38, 0}},
       {}},
      // Nobody checks whether there is a module or an event with such a code. "0x" stands for 0.
      {"0x:0x,0x1ff:0x102,0xaB:0xFf", {{0, 0}, {511, 258}, {171, 255}}, {}},
      // The "0x" of a code, and all names, must have the right case.
      {"0X10:0x1,conv:conv_work_cyc", {}, {unknownModule + "0X10", unknownModule + "conv"}},
      // The first event belongs to another module. Whatever follows an event is ignored.
      {"CONV:dde_block_cnt,DDE:dde_block_cnt:extra",
       {{23, 2}},
       {unknownEvent + "CONV:dde_block_cnt"}},
      // The first item has no event, and the second one is empty.
      {"CONV,", {}, {unknownEvent + "CONV:", unknownModule}},
  };
  for (const auto& [text, codes, log] : cases) {
    host::TakeLogTexts();
    PMUSettings settings;
    ParsePMUCounterSettings(settings, text);
    Codes found;
    for (const auto& counter : settings.counterSettings) {
      found.emplace_back(counter.moduleCode, counter.eventCode);
    }
    EXPECT_EQ(found, codes) << text;
    EXPECT_EQ(host::TakeLogTexts(), log) << text;
  }
}

// The text lists 15 counters, of which the first doesn't exist. Only the first 14 are considered,
// so 13 remain.
TEST(PMUSettings, HasAtMostFourteenCounters) {
  std::string text = "NONE:at_all";
  for (int i = 0; i < 14; ++i) text += ",0x1ff:0x102";
  PMUSettings settings;
  ParsePMUCounterSettings(settings, text);
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("WARNING: PMU only supports at most 14 events.", HasSubstr("NONE")));
  const PMUConfigBlock block(settings);
  EXPECT_EQ(block.counterCount, 13);
  // ZUNA gets the low 8 bits of each code, here of the module 0x1FF and the event 0x102.
  EXPECT_EQ(block.counters[12], 0xFF02);
  EXPECT_EQ(block.counters[13], 0);
}

// A system property makes the profiler measure each operation. The profiler only needs the cycles,
// which every record has, and so chooses no counters.
TEST(PMUSettings, CountsOnlyIfOperationsAreProfiled) {
  EXPECT_FALSE(GetPMUSettings().enabled);
  EXPECT_EQ(GetPMUSettings().outputBufferSize, 0u);
  host::SetSystemProperty("debug.quiren.runtime.PerOpProfile", "true");
  const PMUConfigBlock block(GetPMUSettings());
  host::ResetSystemProperties();
  EXPECT_EQ(block.outputBufferSize, 8 + 500 * 56u);  // a header, and 500 records of 56 bytes
  EXPECT_EQ(block.mode, PMUMode::kFlusher);
  EXPECT_EQ(block.counterCount, 0);
}

// Makes reports about the times of ZUNA's commands.
class PMUReportTest : public testing::Test {
 protected:
  PMUReportTest() {
    host::SetSystemProperty("debug.quiren.runtime.EnableProfiler", "true");
    host::SetSystemProperty("debug.quiren.runtime.ProfilerLogPath", path_);
    util::Profiler::ReadSettings();
  }
  ~PMUReportTest() override {
    std::remove(path_.c_str());
    host::ResetSystemProperties();
    util::Profiler::ReadSettings();
  }

  // Returns the report about commands, each with the cycle when it ended. `clock` is the number of
  // cycles in a millisecond. Each record of ZUNA's output also has 14 counters, which are 0 here.
  std::string Report(const std::vector<std::pair<uint32_t, uint32_t>>& commands,
                     const OpOriginMap& origins, uint32_t clock = 100) {
    std::vector<uint32_t> header = {clock, 0}, output;
    for (const auto& [command, cycles] : commands) {
      output.insert(output.end(), {command, cycles});
      output.resize(output.size() + 14);
    }
    output.resize(output.size() + 16);  // a record of zeros marks the end
    const auto bytes = [](const std::vector<uint32_t>& words) {
      return std::span(reinterpret_cast<const uint8_t*>(words.data()), 4 * words.size());
    };
    const zuna_linux::PMURecords core = {/*index=*/1, bytes(header), bytes(output)};
    zuna_linux::ReportOperations({&core, 1}, origins, /*subgraph=*/"7-0");
    util::Profiler::PrintReports(/*inferences=*/1);
    std::ifstream file(path_);
    return std::string(std::istreambuf_iterator<char>(file), {});
  }

  // Returns the key by which the map of origins has the operations of a command on core 1. `part`
  // is the number of a layer among those that the command computes.
  static constexpr uint64_t Key(uint64_t command, uint64_t part = 0) {
    return uint64_t{1} << 32 | command << 16 | part;
  }

 private:
  const std::string path_ = testing::TempDir() + "counters-" + std::to_string(getpid());
};

// Three commands belong to the same two layers of the model, one to none, and one to another layer.
TEST_F(PMUReportTest, CommandsOfTheSameLayersAreOneEntry) {
  OpOriginMap origins;
  for (const uint64_t command : {5, 6, 7}) {
    origins.Add(Key(command), {3, "Conv"});
    origins.Add(Key(command, 1), {4, "ReLU"});
  }
  origins.Add(Key(9), {8, "Add"});
  // The commands 5 to 7 take 350 cycles together, command 8 takes 100, and command 9 takes 1000. A
  // millisecond has 100 cycles.
  const std::string report = Report({{5, 100}, {6, 300}, {7, 350}, {8, 450}, {9, 1450}}, origins);
  EXPECT_THAT(report, HasSubstr("ZUNA Core-1 Per-OP Profiling Report"));
  EXPECT_THAT(report, testing::ContainsRegex("3\\.500, [^\n]*7-0 location#3#4: Conv.ReLU"));
  EXPECT_THAT(report,
              testing::ContainsRegex("1\\.000, [^\n]*7-0 #N/A: Data Conversion/Relayout Opt"));
  EXPECT_THAT(report, testing::ContainsRegex("10\\.000, [^\n]*7-0 location#8: Add"));
}

// Without the number of cycles in a millisecond, there are no times to report.
TEST_F(PMUReportTest, CoresWithoutAClockAreLeftOut) {
  host::TakeLogTexts();
  EXPECT_THAT(Report({{5, 100}}, {}, /*clock=*/0), Not(HasSubstr("ZUNA")));
  EXPECT_THAT(host::TakeLogTexts(), testing::Contains(HasSubstr("has no clock")));
}

}  // namespace
}  // namespace quiren::platforms
