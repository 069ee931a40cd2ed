#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "qir/serialization/OpOriginMap.h"

namespace quiren::platforms::neon {

struct OperationTime {
  double milliseconds;
  uint32_t id;  // of an operation of the model, or qir::LayerOrigin::kUnknown
  std::string_view name;
};

// Returns an entry for each operation in `origins`, with its name and its time. `times` has the
// milliseconds that each command took, and `origins` tells which operations each command computes.
// If a command computes several operations, the first one gets all of the command's time. A command
// that belongs to no operation of the model gets an entry of its own.
std::vector<OperationTime> CollectOperationTimes(const OpOriginMap& origins,
                                                 std::span<const double> times);

}  // namespace quiren::platforms::neon
