#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "qir/serialization/OpOriginMap.h"

namespace quiren::platforms::neon {

struct OperationTime {
  double milliseconds;
  uint32_t id;  // of the model's operation, or qir::LayerOrigin::kUnknown
  std::string_view name;
};

// What each operation of the model took. Commands that come from the same one are added up; those
// of unknown origin stand alone. `times` holds those of the commands, by their keys.
std::vector<OperationTime> CollectOperationTimes(const OpOriginMap& origins,
                                                 std::span<const double> times);

}  // namespace quiren::platforms::neon
