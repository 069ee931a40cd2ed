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

// Returns how long each operation in `origins` took. `times` has the milliseconds of each command,
// and `origins` the operations that it was made for. The first of these gets the command's time. A
// command that belongs to no operation of the model gets an entry of its own.
std::vector<OperationTime> CollectOperationTimes(const OpOriginMap& origins,
                                                 std::span<const double> times);

}  // namespace quiren::platforms::neon
