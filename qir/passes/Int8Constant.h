#pragma once

#include "qir/Context.h"

namespace quiren::qir {

// An asymmetric UInt8 constant whose elements are 128 more; `quant` says so of the zero points.
// Null when the constant has no data.
Constant* ConvertInt8ToUInt8(Context& context, const Constant& constant, const QuantInfo& quant);

}  // namespace quiren::qir
