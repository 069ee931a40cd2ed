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
    Profiler::PrintReports(1);
    std::remove(path_.c_str());
    host::ResetSystemProperties();
    Profiler::ReadSettings();
  }
  std::string Report() const {
    std::stringstream text;
    text << "\n" << std::ifstream(path_).rdbuf();
    return text.str();
  }

 private:
  const std::string path_ = testing::TempDir() + "profile-" + std::to_string(getpid());
};

TEST_F(ProfilerTest, ReportsEachGroupByStage) {
  ProfileRecord record{"Run", "Run all", "Some Status"};
  record.per_inference = record.keep_intervals = true;
  Profiler::execution_index = 7;
  Profiler::RecordElapsed(1.5, record);
  Profiler::graph_index = 2;
  record.label = "a timer keeps its first label";
  Profiler::RecordElapsed(4.5, record);
  Profiler::graph_index = -1;
  Profiler::RecordElapsed(2, {"Load", "Load it", "Some Status"});
  Profiler::PrintReports(2);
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

// A runtime may end while stages of another one, or of the compiler around it, still run.
TEST_F(ProfilerTest, AStageThatStillRunsIsReportedWhenItStops) {
  ScopedTimer outer = Profiler::StartTimer({"Outer", "outer", "Compiler Status"});
  Profiler::StartTimer({"Inner", "inner", "Compiler Status"}).Stop();
  Profiler::PrintReports(1);
  EXPECT_THAT(Report(), Not(HasSubstr("Compiler Status")));
  std::thread([&] { outer.Stop(); }).join();
  EXPECT_THAT(Report(), HasSubstr(", inner\n"));
  EXPECT_THAT(Report(), HasSubstr(", outer\n"));
}

// Threads compile at once, and a compilation that folds constants compiles within itself.
TEST_F(ProfilerTest, OverlappingRunsOfAStageAllCount) {
  host::TakeLogTexts();
  const auto timed = [](const char* stage) { return Profiler::StartTimer({stage, stage, "S"}); };
  ScopedTimer first = timed("twice"), second = timed("twice"), once = timed("once");
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  // In this order a pause in between only adds to the share of "twice", which is two thirds.
  for (ScopedTimer* timer : {&once, &second, &first}) timer->Stop();
  Profiler::PrintReports(1);
  const std::string milliseconds = " [1-9][0-9]{1,3}\\.[0-9]+, ";
  EXPECT_THAT(Report(), ContainsRegex(milliseconds +
                                      "    [6-9][0-9]\\.[0-9]%,          2, -----------, twice"));
  EXPECT_THAT(host::TakeLogTexts(), IsEmpty());
}

TEST_F(ProfilerTest, NothingIsTimedUnlessAsked) {
  host::ResetSystemProperties();
  Profiler::ReadSettings();
  Profiler::StartTimer({"Run", "run", "Status"}).Stop();
  SetUp();
  Profiler::PrintReports(1);
  EXPECT_EQ(Report(), "\n");
}

}  // namespace
}  // namespace quiren::util
