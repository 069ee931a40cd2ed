#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string_view>

#include "common/TuningKeys.h"

namespace quiren {

// Whether the tuning key EnableProfiler is true. The C interface then compiles networks with the
// information that the profiler needs. Reads the key again at each call, unlike
// Profiler::IsEnabled.
inline bool IsProfilerEnabled() { return tuning::kEnableProfiler.Get(); }

namespace platforms {
// Whether devices should time every operation.
inline bool IsPerOpProfileEnabled() { return tuning::kPerOpProfile.Get(); }
}  // namespace platforms

namespace util {

// Describes a stage: a piece of work whose time is measured, such as "Set Inference Input". The
// functions of Profiler copy the texts, so the texts need to exist only during the call.
struct ProfileRecord {
  std::string_view function;    // identifies the stage in its group
  std::string_view label;       // the stage's name in the report
  std::string_view group;       // the report's title, such as "Runtime Status (LEVEL 1)"
  bool per_inference = false;   // whether the report has the stage's average time per inference
  bool keep_intervals = false;  // whether the report lists the single runs, if there are several
};

class Timer;

// Times one run of a stage, from Profiler::StartTimer until this object is destroyed or stopped.
// When several threads run a stage at once, the full time of each run counts.
class ScopedTimer {
 public:
  ScopedTimer() = default;
  ScopedTimer(std::shared_ptr<Timer> timer, double start)
      : timer_(std::move(timer)), start_(start) {}
  ScopedTimer(ScopedTimer&&) = default;
  ScopedTimer& operator=(ScopedTimer&& other) {
    Stop();
    timer_ = std::move(other.timer_);
    start_ = other.start_;
    return *this;
  }
  ~ScopedTimer() { Stop(); }

  void Stop();

 private:
  std::shared_ptr<Timer> timer_;
  double start_ = 0;
};

// Adds up how long each stage takes, over all threads, and prints one report for each group of
// stages. It does so when a Runtime that has run an inference is destroyed, unless its setting
// `printsReports` is false, and when the process ends.
//
// The profiler is off, and costs next to nothing, unless the tuning key EnableProfiler or
// PerOpProfile is true when the library is loaded.
class Profiler {
 public:
  [[nodiscard]] static ScopedTimer StartTimer(const ProfileRecord& record);
  // Adds a run of a stage that something else has timed, for instance an accelerator.
  static void RecordElapsed(double milliseconds, const ProfileRecord& record);

  // Prints the reports of all groups and starts anew. The report of a group with a stage that still
  // runs is printed when that stage stops. To get a stage's average time per inference, its total
  // time is divided by `inferences`.
  static void PrintReports(int32_t inferences);

  static bool IsEnabled();
  // Reads the tuning keys again. This is for tests.
  static void ReadSettings();

  // The runtime and its devices set these, and every TimeInterval records them. -1 means none.
  static std::atomic<int32_t> execution_index;  // the last inference that began, counted from 0
  // The number of the compiled result, or of one of its sub-commands, that this thread works on. A
  // result keeps its number in all inferences.
  static thread_local int32_t graph_index;
};

}  // namespace util
}  // namespace quiren
