#include "common/ProfileReport.h"

#include <fmt/format.h>

namespace quiren::util {
namespace {

constexpr size_t kSummaryWidth = 100;
constexpr size_t kBreakdownWidth = 94;

// Returns a text with the time `value` and its share of `total`. Both are in milliseconds.
std::string FormatTimeAndShare(double value, double total) {
  constexpr double kNoTime = 1e-7;  // shares of a smaller total would be meaningless
  if (total < kNoTime) return fmt::format("{:12.3f}", value);
  return fmt::format("{:12.3f}, {:8.1f}%", value, 100 * value / total);
}

void AppendTitle(std::vector<std::string>& lines, const std::string& title, size_t width) {
  lines.emplace_back(width, '-');
  lines.push_back(fmt::format("{: ^100s}", title));
  lines.emplace_back(width, '-');
}

// Appends a table with a row for each run of one stage, such as "Execute On Device". The column
// GraphIdx says for which part of the network the run was, and ExeIdx in which inference.
void AppendBreakdown(std::vector<std::string>& lines, const ProfileSummaryRow& row,
                     int32_t inferences) {
  lines.push_back(fmt::format("  {}: avg Time/inf.: {} ms over {} times inference.", row.label,
                              row.total / inferences, inferences));
  lines.push_back(" ====Time===, ==GraphIdx==, ==ExeIdx==, ===Description===");
  for (const TimeInterval& interval : row.intervals) {
    const std::string graph =
        interval.graph_index == -1 ? "---," : fmt::format("#{},", interval.graph_index);
    const std::string execution = fmt::format("#{},", interval.execution_index);
    lines.push_back(
        fmt::format("{:12.3f},{:>14s}{:>12s} {}", interval.duration, graph, execution, row.label));
  }
  lines.push_back(' ' + std::string(kBreakdownWidth, '-'));
}

}  // namespace

// Returns the lines of a report on how long the stages of a compilation or an inference took. It
// begins with a table of all stages. Tables of the runs of single stages follow.
std::vector<std::string> FormatProfileReport(const std::string& name,
                                             const std::vector<ProfileSummaryRow>& rows,
                                             int32_t inferences) {
  double total = 0;
  for (const ProfileSummaryRow& row : rows) total += row.total;

  std::vector<std::string> lines;
  AppendTitle(lines, name + " - Summary", kSummaryWidth);
  lines.push_back(
      fmt::format("  Total Execution Time: {} ms over {} times inference.", total, inferences));
  lines.push_back(" ====Time===, ==Ratio==, =ExeTimes=, =Time/Inf.=, ===Description===");

  // One line for each stage, and one for all of them. Stages that don't belong to an inference,
  // such as loading a network, have no average time per inference.
  double total_average = 0;
  for (const ProfileSummaryRow& row : rows) {
    std::string average_text = " -----------";
    if (row.per_inference) {
      const double average = row.total / inferences;
      average_text = fmt::format("{:12.3f}", average);
      total_average += average;
    }
    lines.push_back(fmt::format("{},{:11d},{}, {}", FormatTimeAndShare(row.total, total),
                                row.starts, average_text, row.label));
  }
  lines.push_back(fmt::format("{},{:11d},{:12.3f}, Total", FormatTimeAndShare(total, total),
                              inferences, total_average));

  // List the single runs of a stage if the profiler has kept several of them.
  bool has_title = false;
  for (const ProfileSummaryRow& row : rows) {
    if (row.intervals.size() < 2) continue;
    if (!has_title) AppendTitle(lines, name + " - Breakdown", kBreakdownWidth);
    has_title = true;
    AppendBreakdown(lines, row, inferences);
  }
  lines.emplace_back();
  return lines;
}

}  // namespace quiren::util
