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
  for (const auto& [command, entry] : origins.commands) {
    const double time = command < times.size() ? times[command] : 0;
    for (const OpOrigin& origin : entry.origins) {
      // An operation without a number gets an entry of its own for each command.
      if (origin.id == qir::LayerOrigin::kUnknown) {
        entries.push_back({time, origin.id, origin.name});
        continue;
      }
      // Any other one gets a command's time only if it is the first operation of this command.
      const auto [position, isNew] = positions.try_emplace(origin.id, entries.size());
      if (isNew) entries.push_back({0, origin.id, origin.name});
      const bool isFirst = &origin == &entry.origins.front();
      if (isFirst) entries[position->second].milliseconds += time;
    }
  }
  return entries;
}

}  // namespace quiren::platforms::neon
