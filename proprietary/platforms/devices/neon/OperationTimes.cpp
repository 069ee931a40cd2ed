#include "proprietary/platforms/devices/neon/OperationTimes.h"

#include <unordered_map>

#include "qir/Layer.h"

namespace quiren::platforms::neon {

// Returns how long each operation of the model took. `times` has the milliseconds of each command,
// and `origins` the operations that it was made for.
std::vector<OperationTime> CollectOperationTimes(const OpOriginMap& origins,
                                                 std::span<const double> times) {
  std::vector<OperationTime> entries;
  std::unordered_map<uint32_t, size_t> positions;  // in `entries`, by the operation's id
  const auto getOrAddEntry = [&](const OpOrigin& operation) -> OperationTime& {
    const auto [position, isNew] = positions.try_emplace(operation.id, entries.size());
    if (isNew) entries.push_back({/*milliseconds=*/0, operation.id, operation.name});
    return entries[position->second];
  };

  for (const auto& [command, entry] : origins.commands) {
    const double commandTime = command < times.size() ? times[command] : 0;
    for (const OpOrigin& operation : entry.origins) {
      // Work that belongs to no operation of the model, such as a conversion, is listed separately.
      if (operation.id == qir::LayerOrigin::kUnknown) {
        entries.push_back({commandTime, operation.id, operation.name});
        continue;
      }
      // If a command computes several operations, the first one gets all of its time. The others
      // are listed without it.
      OperationTime& total = getOrAddEntry(operation);
      const bool isFirst = &operation == &entry.origins.front();
      if (isFirst) total.milliseconds += commandTime;
    }
  }
  return entries;
}

}  // namespace quiren::platforms::neon
