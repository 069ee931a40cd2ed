#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string_view>

#include "common/TuningKeys.h"

namespace quiren {

// Whether compilations are to carry what the profiler needs. Reads the key again at each call.
inline bool IsProfilerEnabled() { return tuning::kEnableProfiler.Get(); }

namespace platforms {
// Whether devices are to time every operation.
inline bool IsPerOpProfileEnabled() { return tuning::kPerOpProfile.Get(); }
}  // namespace platforms

namespace util {

// A stage to time. The texts are copied only when the profiler is on, and only during the call that
// takes the record.
struct ProfileRecord {
  std::string_view function;    // tells the stages of a group apart
  std::string_view label;       // what the report calls the stage
  std::string_view group;       // the report it belongs to, such as "Runtime Status (LEVEL 1)"
  bool per_inference = false;   // the report also gives the time of one inference
  bool keep_intervals = false;  // the report lists every run
};

class Timer;

// Times a stage until it goes out of scope. Runs of one stage may overlap: each counts in full.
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

// Adds up the time of named stages over the whole process, and prints one report for each group
// when an application's runtime that ran an inference ends, or the process does. Off unless a
// tuning key switches it on when the library is loaded; then it costs next to nothing.
class Profiler {
 public:
  [[nodiscard]] static ScopedTimer StartTimer(const ProfileRecord& record);
  // Adds a run that was measured elsewhere.
  static void RecordElapsed(double milliseconds, const ProfileRecord& record);

  // Ends all groups. A stage that still runs joins its group's report when it stops.
  static void PrintReports(int32_t inferences);

  static bool IsEnabled();
  // Reads the tuning keys again: for tests.
  static void ReadSettings();

  // Stamped on every interval: the inference that runs, and the part of the network that this
  // thread works on. A part has the same number in each inference, so that its times are added up.
  static std::atomic<int32_t> execution_index;
  static thread_local int32_t graph_index;
};

}  // namespace util
}  // namespace quiren
