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

// Returns how long each of the program's operations took on the GPU, as the command-list library
// has measured it, with the names that the library has for them. Returns std::nullopt and logs a
// warning if the library has no times.
std::optional<std::vector<OperationTime>> GetTimes(quiren::gpu::VexlProgram* program) {
  const auto& library = *quiren::gpu::VexlLibManager::GetInstance();
  quiren::gpu::VexlHandle* handle = library.GetHandle();
  uint32_t count = 0;
  if (library.Vexl_GetProfiledOpSize(handle, program, &count) != 0) {
    LogWarning("Vexl Get per OP node number is failed.");
    return std::nullopt;
  }

  // Ask how long the names of the operations are.
  std::vector<uint32_t> lengths(count);
  if (library.Vexl_GetProfiledOpNameSize(handle, program, lengths.data()) != 0) {
    LogWarning("Vexl Get per OP name size is failed.");
    return std::nullopt;
  }

  // The library writes each name into a buffer of the length that it has returned for this name.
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

// Returns the position in the graph of the layer that an operation belongs to. The operation's name
// begins with this position, as in "12_conv". Returns 0 for a name of another form.
uint64_t ParsePosition(std::string_view name) {
  std::vector<std::string> pieces = util::Split(name, "_");
  std::erase(pieces, "");
  uint64_t position = 0;
  if (pieces.size() == 2) {
    std::from_chars(pieces[0].data(), pieces[0].data() + pieces[0].size(), position);
  }
  return position;
}

// Returns the operation of the model that an operation of the GPU was made for, or nullptr if it
// isn't known, for example because the compiler has added the operation. `origins` has the model's
// operations by the position of each layer.
const OpOrigin* FindOrigin(const OpOriginMap& origins, std::string_view name) {
  const auto layer = origins.commands.find(ParsePosition(name));
  if (layer == origins.commands.end() || layer->second.origins.empty()) return nullptr;
  return &layer->second.origins.front();
}

}  // namespace

// Tells the profiler how long each operation of the model took in the last run. The GPU has
// measured its own operations, several of which can belong to one of the model.
void ReportOperationTimes(const dla::CompiledResult& result, quiren::gpu::VexlProgram* program) {
  if (!result.mTargetData || !result.mTargetData->mOpOrigins) {
    return LogWarning("The compiled result has no debug info.");
  }
  const auto operations = GetTimes(program);
  if (!operations) return;

  // Add up the times by the operation of the model that each layer was made for.
  constexpr uint32_t kUnknown = qir::LayerOrigin::kUnknown;
  std::map<uint32_t, OperationTime> sums;  // by the id of the model's operation
  for (const OperationTime& operation : *operations) {
    const OpOrigin* origin = FindOrigin(*result.mTargetData->mOpOrigins, operation.name);
    const uint32_t id = origin ? origin->id : kUnknown;
    const std::string name = origin ? origin->name : "Data Conversion/Relayout Opt";
    const auto [sum, isNew] = sums.try_emplace(id, OperationTime{name, 0});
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
