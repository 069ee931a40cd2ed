#include "common/ProfileReport.h"

#include <fmt/format.h>

namespace quiren::util {
namespace {

std::string TimeColumns(double value, double total) {
  if (total < 1e-7) return fmt::format("{:12.3f}", value);
  return fmt::format("{:12.3f}, {:8.1f}%", value, 100 * value / total);
}

void AppendTitle(std::vector<std::string>& lines, const std::string& title, size_t width) {
  lines.emplace_back(width, '-');
  lines.push_back(fmt::format("{: ^100s}", title));
  lines.emplace_back(width, '-');
}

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
  lines.push_back(' ' + std::string(94, '-'));
}

}  // namespace

std::vector<std::string> FormatProfileReport(const std::string& name,
                                             const std::vector<ProfileSummaryRow>& rows,
                                             int32_t inferences) {
  double total = 0;
  for (const ProfileSummaryRow& row : rows) total += row.total;

  std::vector<std::string> lines;
  AppendTitle(lines, name + " - Summary", 100);
  lines.push_back(
      fmt::format("  Total Execution Time: {} ms over {} times inference.", total, inferences));
  lines.push_back(" ====Time===, ==Ratio==, =ExeTimes=, =Time/Inf.=, ===Description===");
  double total_per_inference = 0;
  for (const ProfileSummaryRow& row : rows) {
    std::string per_inference = " -----------";
    if (row.per_inference) {
      per_inference = fmt::format("{:12.3f}", row.total / inferences);
      total_per_inference += row.total / inferences;
    }
    lines.push_back(fmt::format("{},{:11d},{}, {}", TimeColumns(row.total, total), row.starts,
                                per_inference, row.label));
  }
  lines.push_back(fmt::format("{},{:11d},{:12.3f}, Total", TimeColumns(total, total), inferences,
                              total_per_inference));

  bool titled = false;
  for (const ProfileSummaryRow& row : rows) {
    if (row.intervals.size() < 2) continue;
    if (!titled) AppendTitle(lines, name + " - Breakdown", 94);
    titled = true;
    AppendBreakdown(lines, row, inferences);
  }
  lines.emplace_back();
  return lines;
}

}  // namespace quiren::util
