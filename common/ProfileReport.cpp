#include "common/ProfileReport.h"

#include <fmt/format.h>

namespace quiren::util {
namespace {

constexpr size_t kSummaryWidth = 100;
constexpr size_t kBreakdownWidth = 94;

// Returns the time `value` and its share of `total`, both in milliseconds.
std::string FormatTimeAndShare(double value, double total) {
  constexpr double kNoTime = 1e-7;  // a total below this has no shares
  if (total < kNoTime) return fmt::format("{:12.3f}", value);
  return fmt::format("{:12.3f}, {:8.1f}%", value, 100 * value / total);
}

void AppendTitle(std::vector<std::string>& lines, const std::string& title, size_t width) {
  lines.emplace_back(width, '-');
  lines.push_back(fmt::format("{: ^100s}", title));
  lines.emplace_back(width, '-');
}

// Lists every run of the stage `row`.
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

  // One line for each stage, and one for all of them.
  double total_per_inference = 0;
  for (const ProfileSummaryRow& row : rows) {
    std::string per_inference = " -----------";
    if (row.per_inference) {
      per_inference = fmt::format("{:12.3f}", row.total / inferences);
      total_per_inference += row.total / inferences;
    }
    lines.push_back(fmt::format("{},{:11d},{}, {}", FormatTimeAndShare(row.total, total),
                                row.starts, per_inference, row.label));
  }
  lines.push_back(fmt::format("{},{:11d},{:12.3f}, Total", FormatTimeAndShare(total, total),
                              inferences, total_per_inference));

  // The runs of each stage that kept several.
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
