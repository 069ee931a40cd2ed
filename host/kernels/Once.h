#pragma once

#include "host/kernels/Kernels.h"

namespace quiren::kernels {

// Says whether to compute an operation by XNNPACK or by the plain loop of its kernel. Some
// operations are always left to the plain loop, such as those that XNNPACK can't compute, or for
// which it would give other results. Results may still differ by rounding, and XNNPACK's sigmoid of
// huge numbers can be NaN.
enum class Way : uint8_t {
  kByWork,  // by XNNPACK if there is so much to compute that it saves time
  kFast,    // normally by XNNPACK, even if there is little to compute
  kPlain,   // by the plain loop
};
inline constexpr Way kLastWay = Way::kPlain;

// Computes one operation, on the calling thread. Returns nullptr when that is done, or why the
// operation can't be computed. An operation for which EstimateIterations returns too much isn't
// computed either: its parameters may come out of a damaged file, and it could take many minutes.
const char* RunOnce(const Operation& operation, Operands inputs, Operands outputs,
                    Way way = Way::kByWork);

}  // namespace quiren::kernels
