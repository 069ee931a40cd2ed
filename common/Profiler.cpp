#include "common/Profiler.h"

#include <chrono>
#include <fstream>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "common/Log.h"
#include "common/ProfileReport.h"

namespace quiren::util {
namespace {

// Returns milliseconds since 1970.
double Now() {
  using std::chrono::microseconds;
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  return std::chrono::duration_cast<microseconds>(now).count() / 1000.0;
}

// Appends the lines to the file `path`. Writes them to the log if `path` is empty or the file can't
// be opened.
void WriteReport(const std::vector<std::string>& lines, const std::string& path) {
  if (path.empty()) {
    for (const std::string& line : lines) LogInfo("{}", line);
    return;
  }

  // If the file can't be opened for appending, try to write it anew. If that fails, too, write the
  // lines to the log.
  std::ofstream file(path, std::ios::app);
  if (!file) file.open(path, std::ios::trunc);
  if (!file) {
    LogError("Fail to open {}: the times come here", path);
    return WriteReport(lines, "");
  }
  for (const std::string& line : lines) file << line << "\n";
}

// The stages of one report. The profiler and the timers of the stages own a group together. The
// group prints its report when the last of them has released it.
struct ProfileGroup {
  std::string name;
  std::string log_path;  // where the report goes, or empty for the log
  int32_t inferences = 0;
  std::vector<ProfileSummaryRow> rows;

  ~ProfileGroup() {
    if (!rows.empty()) WriteReport(FormatProfileReport(name, rows, inferences), log_path);
  }
};

}  // namespace

// Adds up the times of all runs of one stage, such as "Set Inference Input". A timer is destroyed
// when the profiler and all ScopedTimers have released it, and then adds the stage to its group.
// Timers are only used and destroyed while State::mutex is locked.
class Timer {
 public:
  Timer(std::shared_ptr<ProfileGroup> group, const ProfileRecord& record)
      : function(record.function),
        keep_intervals_(record.keep_intervals),
        group_(std::move(group)) {
    row_.label = record.label;
    row_.per_inference = record.per_inference;
  }
  ~Timer() {
    if (row_.starts > 0) group_->rows.push_back(std::move(row_));
  }

  void AddRun(double start, double duration) {
    ++row_.starts;
    row_.total += duration;
    if (keep_intervals_) {
      row_.intervals.push_back({start, duration, Profiler::execution_index, Profiler::graph_index});
    }
  }

  const std::string function;

 private:
  ProfileSummaryRow row_;
  bool keep_intervals_;
  std::shared_ptr<ProfileGroup> group_;
};

namespace {

struct State {
  // A group and the timers of its stages.
  struct Entry {
    std::shared_ptr<ProfileGroup> group;
    std::vector<std::shared_ptr<Timer>> timers;
  };

  std::atomic<bool> enabled;
  std::string log_path;
  std::mutex mutex;  // protects `entries`, their groups and all timers
  std::vector<Entry> entries;

  void ReadSettings() {
    log_path = tuning::kProfilerLogPath.Get();
    enabled = IsProfilerEnabled() || platforms::IsPerOpProfileEnabled();
  }
};

// The state is never destroyed, since timers may still stop while the process ends.
State& GetState() {
  static State& state = []() -> State& {
    auto* state = new State;
    state->ReadSettings();
    return *state;
  }();
  return state;
}

// Reads the settings when the library is loaded. When the process ends, prints the reports that
// haven't been printed: one for each group of stages, the newest group first.
struct LoadAndExit {
  LoadAndExit() { GetState(); }
  ~LoadAndExit() {
    State& state = GetState();
    std::lock_guard lock(state.mutex);
    // A timer adds its stage to the report when it is destroyed. Destroy the timers from the last
    // to the first, so that the report lists the stages in this order.
    for (auto& entries = state.entries; !entries.empty(); entries.pop_back()) {
      for (auto& timers = entries.back().timers; !timers.empty();) timers.pop_back();
    }
  }
} load_and_exit;

// Returns the group with this name, and its timers. Creates the group if it doesn't exist yet.
State::Entry& FindOrCreateGroup(State& state, std::string_view name) {
  for (State::Entry& entry : state.entries) {
    if (entry.group->name == name) return entry;
  }
  // Create the group before its entry. So `state.entries` never has an entry without a group, even
  // if memory runs out here.
  auto group = std::make_shared<ProfileGroup>();
  group->name = name;
  group->log_path = state.log_path;
  State::Entry& entry = state.entries.emplace_back();
  entry.group = std::move(group);
  return entry;
}

// Returns the timer for `record.function` in the group `record.group`. Creates the timer, and the
// group, if they don't exist yet.
std::shared_ptr<Timer> FindOrCreateTimer(State& state, const ProfileRecord& record) {
  auto& [group, timers] = FindOrCreateGroup(state, record.group);
  for (const std::shared_ptr<Timer>& timer : timers) {
    if (timer->function == record.function) return timer;
  }
  return timers.emplace_back(std::make_shared<Timer>(group, record));
}

}  // namespace

std::atomic<int32_t> Profiler::execution_index = -1;
thread_local int32_t Profiler::graph_index = -1;

bool Profiler::IsEnabled() { return GetState().enabled; }
void Profiler::ReadSettings() { GetState().ReadSettings(); }

ScopedTimer Profiler::StartTimer(const ProfileRecord& record) {
  State& state = GetState();
  if (!state.enabled) return {};
  std::lock_guard lock(state.mutex);
  return ScopedTimer(FindOrCreateTimer(state, record), Now());
}

void ScopedTimer::Stop() {
  if (!timer_) return;
  const double now = Now();
  std::lock_guard lock(GetState().mutex);
  timer_->AddRun(start_, now - start_);
  timer_.reset();
}

void Profiler::RecordElapsed(double milliseconds, const ProfileRecord& record) {
  State& state = GetState();
  if (!state.enabled) return;
  std::lock_guard lock(state.mutex);
  FindOrCreateTimer(state, record)->AddRun(Now(), milliseconds);
}

// Prints the reports on how long stages took, such as "Set Inference Input", and starts anew. To
// get average times per inference, total times are divided by `inferences`. If a stage still runs,
// its report is printed when it stops.
void Profiler::PrintReports(int32_t inferences) {
  State& state = GetState();
  if (!state.enabled) return;
  std::lock_guard lock(state.mutex);
  // Releasing a group and its timers prints the report; see ProfileGroup.
  for (State::Entry& entry : std::exchange(state.entries, {})) {
    entry.group->inferences = inferences;
    for (auto& timer : entry.timers) timer.reset();
    entry.group.reset();
  }
}

}  // namespace quiren::util
