#include "proprietary/platforms/devices/gpu/OperationProfile.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "common/Log.h"
#include "common/Profiler.h"
#include "common/Split.h"
#include "proprietary/backends/gpu/VexlLibManager.h"
#include "qir/Layer.h"
#include "qir/serialization/CompiledResult.h"
#include "qir/serialization/LoadedSections.h"

namespace quiren::platforms::gpu {
namespace {

struct OperationTime {
  std::string name;
  double milliseconds;
};

// Returns the time of each operation that the library has recorded, under the library's own names.
// Returns std::nullopt and logs a warning if the library doesn't tell.
std::optional<std::vector<OperationTime>> GetTimes(quiren::gpu::VexlProgram* program) {
  const auto& library = *quiren::gpu::VexlLibManager::GetInstance();
  quiren::gpu::VexlHandle* handle = library.GetHandle();
  uint32_t count = 0;
  if (library.Vexl_GetProfiledOpSize(handle, program, &count) != 0) {
    LogWarning("Vexl Get per OP node number is failed.");
    return std::nullopt;
  }
  std::vector<uint32_t> lengths(count);
  if (library.Vexl_GetProfiledOpNameSize(handle, program, lengths.data()) != 0) {
    LogWarning("Vexl Get per OP name size is failed.");
    return std::nullopt;
  }
  // The library writes each name into a buffer of the length that it has asked for.
  std::vector<std::string> names;
  std::vector<char*> buffers;
  for (uint32_t length : lengths) names.emplace_back(length, '\0');
  for (std::string& name : names) buffers.push_back(name.data());
  std::vector<double> times(count);
  if (library.Vexl_GetProfiledOpResult(handle, program, buffers.data(), times.data()) != 0) {
    LogWarning("Vexl Get per OP profile result is failed.");
    return std::nullopt;
  }
  std::vector<OperationTime> operations;
  for (uint32_t i = 0; i < count; ++i) operations.push_back({std::move(names[i]), times[i]});
  return operations;
}

// Returns the position of the layer that an operation belongs to. The operation's name begins with
// it, as in "12_conv". Returns 0 for any other name.
uint64_t ParsePosition(std::string_view name) {
  std::vector<std::string> pieces = util::Split(name, "_");
  std::erase(pieces, "");
  uint64_t position = 0;
  if (pieces.size() == 2) {
    std::from_chars(pieces[0].data(), pieces[0].data() + pieces[0].size(), position);
  }
  return position;
}

}  // namespace

void ReportOperationTimes(const dla::CompiledResult& result, quiren::gpu::VexlProgram* program) {
  if (!result.mTargetData || !result.mTargetData->mOpOrigins) {
    return LogWarning("The compiled result has no debug info.");
  }
  const auto operations = GetTimes(program);
  if (!operations) return;

  // Add up the times by the operation of the model that each layer was made from.
  constexpr uint32_t kUnknown = qir::LayerOrigin::kUnknown;
  std::map<uint32_t, OperationTime> sums;  // by the id of the model's operation
  const auto& origins = result.mTargetData->mOpOrigins->commands;
  for (const OperationTime& operation : *operations) {
    const auto entry = origins.find(ParsePosition(operation.name));
    const OpOrigin* origin = entry != origins.end() && !entry->second.origins.empty()
                                 ? &entry->second.origins.front()
                                 : nullptr;
    const auto [sum, isNew] =
        sums.try_emplace(origin ? origin->id : kUnknown,
                         OperationTime{origin ? origin->name : "Data Conversion/Relayout Opt", 0});
    sum->second.milliseconds += operation.milliseconds;
  }

  const int32_t subgraph = util::Profiler::graph_index;
  for (const auto& [id, sum] : sums) {
    const std::string location = id == kUnknown ? "N/A" : std::to_string(id);
    const std::string function = fmt::format("exe#{}: #{}", location, result.GetCodeObjectId(0));
    const std::string label =
        fmt::format("GPU - subgraph#{} location#{}: {}", subgraph, location, sum.name);
    util::Profiler::RecordElapsed(
        sum.milliseconds, {function, label, "GPU Device Status (LEVEL 3)", /*per_inference=*/true});
  }
}

}  // namespace quiren::platforms::gpu
