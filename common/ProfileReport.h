#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace quiren::util {

struct TimeInterval {
  double start;     // milliseconds of wall-clock time
  double duration;  // milliseconds
  int32_t execution_index;
  int32_t graph_index;
};

// All runs of one stage.
struct ProfileSummaryRow {
  std::string label;
  double total = 0;  // milliseconds
  uint32_t starts = 0;
  bool per_inference = false;
  std::vector<TimeInterval> intervals;
};

// The lines of a report: a summary of all stages, then the single runs of those that kept them.
std::vector<std::string> FormatProfileReport(const std::string& name,
                                             const std::vector<ProfileSummaryRow>& rows,
                                             int32_t inferences);

}  // namespace quiren::util
