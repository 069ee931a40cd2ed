#include "proprietary/platforms/devices/vpu/OperationProfile.h"

#include <fmt/format.h>

#include <cstring>
#include <numeric>
#include <optional>
#include <string>
#include <vector>

#include "common/Log.h"
#include "common/Profiler.h"
#include "proprietary/platforms/devices/vpu/LibraryCheck.h"
#include "quiren/proprietary/vpu/Xrp.h"

namespace quiren::platforms::vpu {
namespace {

using quiren::vpu::xrp::Outcome;

constexpr char kSubgraph[] = "VPU - subgraph#0";  // the beginning of each label in the report

void ReportTime(double milliseconds, uint64_t operation, uint64_t command,
                const std::string& label) {
  const std::string function = fmt::format("exe#{}: #{}", operation, command);
  util::Profiler::RecordElapsed(milliseconds,
                                {function, label, "VPU Device Execution Time (LEVEL 3)",
                                 /*per_inference=*/true, /*keep_intervals=*/true});
}

// Returns how many cycles each of the `count` operations took. The DSP has written these numbers
// into `status`, which begins with a header that tells their offsets. Returns std::nullopt if an
// offset leads beyond the end of `status`.
std::optional<std::vector<uint32_t>> ReadCycles(std::span<const uint8_t> status, size_t count) {
  Outcome header;
  std::memcpy(&header, status.data(), sizeof(header));
  std::vector<uint32_t> cycles(count);
  for (size_t i = 0; i < count; ++i) {
    const uint64_t offset = header.cyclesOffset + uint64_t{i} * header.cyclesStride;
    if (offset + sizeof(uint32_t) > status.size()) return std::nullopt;
    std::memcpy(&cycles[i], &status[offset], sizeof(uint32_t));
  }
  return cycles;
}

// Returns a text like " location#12#13: conv_a + relu_b". It names the operations of the model that
// one command record was made for. `operation` is the position of this record.
std::string GetLocation(const OpOriginMap& origins, size_t operation) {
  std::string ids, names;
  const auto found = origins.commands.find(operation);
  if (found != origins.commands.end()) {
    for (const OpOrigin& origin : found->second.origins) {
      names += (ids.empty() ? "" : " + ") + origin.name;
      ids += fmt::format("#{}", origin.id);
    }
  }
  return fmt::format(" location{}: {}", ids, names);
}

// Returns the text that stands for a command record in the report, such as " location#12: conv_a",
// or ", cmdIdx#3: RELU" if `origins` is nullptr. `operation` is the position of the record.
std::string GetName(const quiren::vpu::CommandRecord& command, size_t operation,
                    const OpOriginMap* origins) {
  if (origins) return GetLocation(*origins, operation);
  return fmt::format(", cmdIdx#{}: {}", operation,
                     GetOperationName(static_cast<uint16_t>(command.opType)));
}

// Divides the time of a run, `milliseconds`, among its operations in proportion to the cycles that
// each of them took, and reports the results.
void ReportShares(std::span<const uint32_t> cycles,
                  std::span<const quiren::vpu::CommandRecord> operations, uint64_t commandId,
                  double milliseconds, const OpOriginMap* origins) {
  const uint64_t total = std::accumulate(cycles.begin(), cycles.end(), uint64_t{0});
  if (total == 0) {
    LogError("VPU DumpPerOpProfile Failed. Did not get cycles from device.");
    return;
  }
  for (size_t i = 0; i < operations.size(); ++i) {
    const std::string label = kSubgraph + GetName(operations[i], i, origins);
    ReportTime(milliseconds * cycles[i] / total, i, commandId, label);
  }
}

}  // namespace

// Tells the profiler how long each operation of a run took, or only how long the whole run took if
// the DSP hasn't counted the cycles of each operation. `status` is what the DSP has written.
void ReportOperations(std::span<const uint8_t> status,
                      std::span<const quiren::vpu::CommandRecord> operations, uint64_t commandId,
                      double milliseconds, const OpOriginMap* origins) {
  // This byte of the status is 1 if the DSP has counted cycles, and 0 if not. With any other value,
  // the status is damaged, and nothing is reported.
  const uint8_t cyclesByte = status.empty() ? 0 : status[offsetof(Outcome, hasCycles)];
  if (cyclesByte > 1) return;
  const bool hasCycles = cyclesByte == 1;

  std::optional<std::vector<uint32_t>> cycles;
  if (hasCycles) cycles = ReadCycles(status, operations.size());
  if (cycles) {
    ReportShares(*cycles, operations, commandId, milliseconds, origins);
  } else {
    ReportTime(milliseconds, /*operation=*/0, commandId, kSubgraph);
  }
}

}  // namespace quiren::platforms::vpu
