#pragma once

#include "host/kernels/Kernels.h"

namespace quiren::kernels {

enum class Way : uint8_t {
  kByWork,  // on XNNPACK where it is worth it
  kFast,    // on XNNPACK however little there is to do, as long as it computes the same
  kPlain,
};
inline constexpr Way kLastWay = Way::kPlain;

// Runs one operation once, on the calling thread. What keeps it from being computed, or null. A
// call may come out of a damaged file, and ask for days of work: that is refused, too.
const char* RunOnce(const Operation& operation, Operands inputs, Operands outputs,
                    Way way = Way::kByWork);

}  // namespace quiren::kernels
