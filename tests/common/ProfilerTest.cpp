#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>
#include <sstream>
#include <thread>

#include "common/Profiler.h"
#include "host/platform/LogRecords.h"
#include "host/platform/Properties.h"

namespace quiren::util {
namespace {

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::IsEmpty;

class ProfilerTest : public testing::Test {
 protected:
  void SetUp() override {
    host::SetSystemProperty("debug.quiren.runtime.EnableProfiler", "true");
    host::SetSystemProperty("debug.quiren.runtime.ProfilerLogPath", path_);
    Profiler::ReadSettings();
  }
  void TearDown() override {
    Profiler::PrintReports(/*inferences=*/1);  // so that nothing is left for the next test
    std::remove(path_.c_str());
    host::ResetSystemProperties();
    Profiler::ReadSettings();
  }
  // Returns the text that the profiler has written so far, after a line break.
  std::string Report() const {
    std::stringstream text;
    text << "\n" << std::ifstream(path_).rdbuf();
    return text.str();
  }

 private:
  const std::string path_ = testing::TempDir() + "profile-" + std::to_string(getpid());
};

// A report has a summary with the total time of each stage. The breakdown lists every run of a
// stage that has `keep_intervals`.
//
// Here, "Run all" takes 1.5 and 4.5 ms, so the average for each of the two inferences is 3 ms.
// "Load it" has no average, since it lacks `per_inference`.
TEST_F(ProfilerTest, ReportsTheTimesOfEachStage) {
  ProfileRecord record{"Run", "Run all", "Some Status"};
  record.per_inference = record.keep_intervals = true;
  Profiler::execution_index = 7;  // the column ExeIdx
  Profiler::RecordElapsed(/*milliseconds=*/1.5, record);
  Profiler::graph_index = 2;  // the column GraphIdx, which has "---" for -1
  record.label = "a timer keeps its first label";
  Profiler::RecordElapsed(/*milliseconds=*/4.5, record);
  Profiler::graph_index = -1;
  Profiler::RecordElapsed(/*milliseconds=*/2, {"Load", "Load it", "Some Status"});

  Profiler::PrintReports(/*inferences=*/2);
  EXPECT_EQ(Report(), R"(
----------------------------------------------------------------------------------------------------
                                       Some Status - Summary                                        
----------------------------------------------------------------------------------------------------
  Total Execution Time: 8 ms over 2 times inference.
 ====Time===, ==Ratio==, =ExeTimes=, =Time/Inf.=, ===Description===
       6.000,     75.0%,          2,       3.000, Run all
       2.000,     25.0%,          1, -----------, Load it
       8.000,    100.0%,          2,       3.000, Total
----------------------------------------------------------------------------------------------
                                      Some Status - Breakdown                                       
----------------------------------------------------------------------------------------------
  Run all: avg Time/inf.: 3 ms over 2 times inference.
 ====Time===, ==GraphIdx==, ==ExeIdx==, ===Description===
       1.500,          ---,         #7, Run all
       4.500,           #2,         #7, Run all
 ----------------------------------------------------------------------------------------------

)");
}

// A runtime prints the reports when it ends. Stages of another runtime, or of the compiler that
// uses it, may still run then.
TEST_F(ProfilerTest, AStageThatStillRunsIsReportedWhenItStops) {
  ScopedTimer outer = Profiler::StartTimer({"Outer", "outer", "Compiler Status"});
  Profiler::StartTimer({"Inner", "inner", "Compiler Status"}).Stop();
  Profiler::PrintReports(/*inferences=*/1);
  // The report waits for "outer", which still runs.
  EXPECT_THAT(Report(), Not(HasSubstr("Compiler Status")));
  std::thread([&] { outer.Stop(); }).join();
  EXPECT_THAT(Report(), HasSubstr(", inner\n"));
  EXPECT_THAT(Report(), HasSubstr(", outer\n"));
}

// A stage overlaps with itself when several threads compile, and when a compilation compiles
// another graph to fold constants.
TEST_F(ProfilerTest, OverlappingRunsOfAStageAllCount) {
  host::TakeLogTexts();
  const auto start = [](const char* stage) { return Profiler::StartTimer({stage, stage, "S"}); };
  ScopedTimer first = start("twice"), second = start("twice"), once = start("once");
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  // Two of the three timers are of stage "twice", so its share is about two thirds. "once" stops
  // first: if this thread is interrupted here, the share only grows.
  for (ScopedTimer* timer : {&once, &second, &first}) timer->Stop();
  Profiler::PrintReports(/*inferences=*/1);

  // The report's row for "twice" has its time, a share of 60 to 99 %, and 2 runs.
  const std::string milliseconds = " [1-9][0-9]{1,3}\\.[0-9]+, ";
  EXPECT_THAT(Report(), ContainsRegex(milliseconds +
                                      "    [6-9][0-9]\\.[0-9]%,          2, -----------, twice"));
  EXPECT_THAT(host::TakeLogTexts(), IsEmpty());
}

TEST_F(ProfilerTest, TimesNothingUnlessItIsEnabled) {
  host::ResetSystemProperties();
  Profiler::ReadSettings();
  Profiler::StartTimer({"Run", "run", "Status"}).Stop();

  // Enable the profiler again, since PrintReports does nothing while it is off.
  SetUp();
  Profiler::PrintReports(/*inferences=*/1);
  EXPECT_EQ(Report(), "\n");
}

}  // namespace
}  // namespace quiren::util
