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

// Returns, for each of the program's operations, how many characters its name has. Returns
// std::nullopt and logs a warning if the command-list library doesn't know that.
std::optional<std::vector<uint32_t>> GetNameLengths(quiren::gpu::VexlProgram* program) {
  const auto& library = *quiren::gpu::VexlLibManager::GetInstance();
  uint32_t count = 0;
  if (library.Vexl_GetProfiledOpSize(library.GetHandle(), program, &count) != 0) {
    LogWarning("Vexl Get per OP node number is failed.");
    return std::nullopt;
  }
  std::vector<uint32_t> lengths(count);
  if (library.Vexl_GetProfiledOpNameSize(library.GetHandle(), program, lengths.data()) != 0) {
    LogWarning("Vexl Get per OP name size is failed.");
    return std::nullopt;
  }
  return lengths;
}

// Returns the names of the program's operations, and how long each of them took on the GPU. Returns
// std::nullopt and logs a warning if the command-list library hasn't measured that.
std::optional<std::vector<OperationTime>> GetTimes(quiren::gpu::VexlProgram* program) {
  const auto lengths = GetNameLengths(program);
  if (!lengths) return std::nullopt;

  // The library writes the names and the times into these buffers.
  std::vector<OperationTime> operations;
  for (const uint32_t length : *lengths) operations.push_back({std::string(length, '\0'), 0});
  std::vector<char*> names;
  for (OperationTime& operation : operations) names.push_back(operation.name.data());
  std::vector<double> times(operations.size());
  const auto& library = *quiren::gpu::VexlLibManager::GetInstance();
  if (library.Vexl_GetProfiledOpResult(library.GetHandle(), program, names.data(), times.data()) !=
      0) {
    LogWarning("Vexl Get per OP profile result is failed.");
    return std::nullopt;
  }
  for (size_t i = 0; i < times.size(); ++i) operations[i].milliseconds = times[i];
  return operations;
}

// Returns the position in the graph of the layer that an operation belongs to. The operation's name
// is this position and one more word, as in "12_conv". For a name of another form, returns 0, which
// is also the position of the first layer.
uint64_t ParsePosition(std::string_view name) {
  std::vector<std::string> pieces = util::Split(name, "_");
  std::erase(pieces, "");
  uint64_t position = 0;
  if (pieces.size() == 2) {
    std::from_chars(pieces[0].data(), pieces[0].data() + pieces[0].size(), position);
  }
  return position;
}

// `name` is the name of an operation of the GPU, such as "12_conv". It begins with the position of
// a layer. Returns the operation of the model that this layer was made for. Returns nullptr if
// `origins` has none for the layer, for example because the compiler has added the layer.
const OpOrigin* FindOrigin(const OpOriginMap& origins, std::string_view name) {
  const auto layer = origins.commands.find(ParsePosition(name));
  if (layer == origins.commands.end() || layer->second.origins.empty()) return nullptr;
  return &layer->second.origins.front();
}

constexpr uint32_t kUnknown = qir::LayerOrigin::kUnknown;

// Returns how long the GPU took for each operation of the model, by the operation's id. An
// operation of the model can become several GPU operations, whose times are added up. GPU
// operations for which no operation of the model is known count under kUnknown.
std::map<uint32_t, OperationTime> SumTimes(const std::vector<OperationTime>& operations,
                                           const OpOriginMap& origins) {
  std::map<uint32_t, OperationTime> sums;
  for (const OperationTime& operation : operations) {
    const OpOrigin* origin = FindOrigin(origins, operation.name);
    const uint32_t id = origin ? origin->id : kUnknown;
    const std::string name = origin ? origin->name : "Data Conversion/Relayout Opt";
    const auto [sum, isNew] = sums.try_emplace(id, OperationTime{name, 0});
    sum->second.milliseconds += operation.milliseconds;
  }
  return sums;
}

}  // namespace

// Tells the profiler how long each operation of the model took in the last run.
void ReportOperationTimes(const dla::CompiledResult& result, quiren::gpu::VexlProgram* program) {
  if (!result.mTargetData || !result.mTargetData->mOpOrigins) {
    return LogWarning("The compiled result has no debug info.");
  }
  const auto operations = GetTimes(program);
  if (!operations) return;

  const int32_t subgraph = util::Profiler::graph_index;
  for (const auto& [id, sum] : SumTimes(*operations, *result.mTargetData->mOpOrigins)) {
    const std::string location = id == kUnknown ? "N/A" : std::to_string(id);
    // The profiler tells operations apart by `key`, and shows `label` in its report.
    const std::string key = fmt::format("exe#{}: #{}", location, result.GetCodeObjectId(0));
    const std::string label =
        fmt::format("GPU - subgraph#{} location#{}: {}", subgraph, location, sum.name);
    util::Profiler::RecordElapsed(
        sum.milliseconds, {key, label, "GPU Device Status (LEVEL 3)", /*per_inference=*/true});
  }
}

}  // namespace quiren::platforms::gpu
