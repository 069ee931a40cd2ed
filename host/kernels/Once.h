#pragma once

#include "host/kernels/Kernels.h"

namespace quiren::kernels {

// Whether XNNPACK may compute an operation. It only does where its result is that of the plain
// kernel, rounding aside.
enum class Way : uint8_t {
  kByWork,  // yes, if there is so much to compute that it saves time
  kFast,    // yes, however little there is to compute
  kPlain,   // no
};
inline constexpr Way kLastWay = Way::kPlain;

// Runs one operation once, on the calling thread. Returns why it can't be computed, or nullptr if
// it has been. An operation that would take many minutes is refused, since its parameters may come
// out of a damaged file.
const char* RunOnce(const Operation& operation, Operands inputs, Operands outputs,
                    Way way = Way::kByWork);

}  // namespace quiren::kernels
