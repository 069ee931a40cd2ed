#include "proprietary/platforms/devices/neon/OperationTimes.h"

#include <unordered_map>

#include "qir/Layer.h"

namespace quiren::platforms::neon {

// Returns an entry for each operation in `origins`, with its name and its time. `times` has the
// milliseconds that each command took, and `origins` tells which operations each command computes.
std::vector<OperationTime> CollectOperationTimes(const OpOriginMap& origins,
                                                 std::span<const double> times) {
  std::vector<OperationTime> entries;
  std::unordered_map<uint32_t, size_t> positions;  // in `entries`, by the operation's id
  const auto addTime = [&](const OpOrigin& operation, double milliseconds) {
    const auto [position, isNew] = positions.try_emplace(operation.id, entries.size());
    if (isNew) entries.push_back({/*milliseconds=*/0, operation.id, operation.name});
    entries[position->second].milliseconds += milliseconds;
  };

  for (const auto& [command, entry] : origins.commands) {
    const double commandTime = command < times.size() ? times[command] : 0;
    for (const OpOrigin& operation : entry.origins) {
      if (operation.id == qir::LayerOrigin::kUnknown) {
        // This is no operation of the model, but for example a conversion. List it separately.
        entries.push_back({commandTime, operation.id, operation.name});
      } else {
        // If a command computes several operations, the first one gets all of its time.
        const bool isFirst = &operation == &entry.origins.front();
        addTime(operation, isFirst ? commandTime : 0);
      }
    }
  }
  return entries;
}

}  // namespace quiren::platforms::neon
