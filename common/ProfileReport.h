#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace quiren::util {

// One run of a stage that the profiler times. Profiler.h explains the two indices.
struct TimeInterval {
  double start;     // when it began, or when RecordElapsed was called, in milliseconds since 1970
  double duration;  // milliseconds
  int32_t execution_index;
  int32_t graph_index;
};

// All runs of one stage, which are a row in the report's summary.
struct ProfileSummaryRow {
  std::string label;
  double total = 0;                     // milliseconds
  uint32_t starts = 0;                  // how often the stage ran
  bool per_inference = false;           // whether the report has its average time per inference
  std::vector<TimeInterval> intervals;  // its runs, if ProfileRecord::keep_intervals is true
};

// Returns the lines of a report with the title `name` on the stages `rows`. It begins with a
// summary of all stages. Then it lists the runs of each stage that has several intervals. To get
// average times per inference, total times are divided by `inferences`.
std::vector<std::string> FormatProfileReport(const std::string& name,
                                             const std::vector<ProfileSummaryRow>& rows,
                                             int32_t inferences);

}  // namespace quiren::util
