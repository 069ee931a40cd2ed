#include "proprietary/platforms/devices/neon/OperationTimes.h"

#include <unordered_map>

#include "qir/Layer.h"

namespace quiren::platforms::neon {

std::vector<OperationTime> CollectOperationTimes(const OpOriginMap& origins,
                                                 std::span<const double> times) {
  std::vector<OperationTime> entries;
  std::unordered_map<uint32_t, size_t> positions;  // in `entries`, by the operation's id
  for (const auto& [command, entry] : origins.commands) {
    const double time = command < times.size() ? times[command] : 0;
    // A command can carry out several operations. The first one gets the whole time, so that
    // nothing counts twice. The others are listed with 0.
    for (const OpOrigin& origin : entry.origins) {
      const double share = &origin == &entry.origins.front() ? time : 0;
      if (origin.id == qir::LayerOrigin::kUnknown) {
        entries.push_back({time, origin.id, origin.name});
        continue;
      }
      const auto [position, isNew] = positions.try_emplace(origin.id, entries.size());
      if (isNew) entries.push_back({0, origin.id, origin.name});
      entries[position->second].milliseconds += share;
    }
  }
  return entries;
}

}  // namespace quiren::platforms::neon
