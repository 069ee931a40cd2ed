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

void Report(double milliseconds, uint64_t number, uint64_t command, const std::string& label) {
  const std::string function = fmt::format("exe#{}: #{}", number, command);
  util::Profiler::RecordElapsed(
      milliseconds, {function, label, "VPU Device Execution Time (LEVEL 3)", true, true});
}

// Nothing when they don't lie inside of the status.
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

std::string Locate(const OpOriginMap& origins, size_t operation) {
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

}  // namespace

void ReportOperations(std::span<const uint8_t> status,
                      std::span<const quiren::vpu::CommandRecord> commands, uint64_t command,
                      double milliseconds, const OpOriginMap* origins) {
  constexpr char kSubgraph[] = "VPU - subgraph#0";
  const uint8_t hasCycles = status.empty() ? 0 : status[offsetof(Outcome, hasCycles)];
  if (hasCycles > 1) return;
  std::optional<std::vector<uint32_t>> cycles;
  if (hasCycles) cycles = ReadCycles(status, commands.size());
  if (!cycles) return Report(milliseconds, 0, command, kSubgraph);

  const uint64_t total = std::accumulate(cycles->begin(), cycles->end(), uint64_t{0});
  if (total == 0) {
    LogError("VPU DumpPerOpProfile Failed. Did not get cycles from device.");
    return;
  }
  for (size_t i = 0; i < commands.size(); ++i) {
    const std::string name =
        origins ? Locate(*origins, i)
                : fmt::format(", cmdIdx#{}: {}", i,
                              GetOperationName(static_cast<uint16_t>(commands[i].opType)));
    Report(milliseconds * (*cycles)[i] / total, i, command, kSubgraph + name);
  }
}

}  // namespace quiren::platforms::vpu
