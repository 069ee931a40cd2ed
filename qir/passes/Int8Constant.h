#pragma once

#include "qir/Context.h"

namespace quiren::qir {

// By how much a UInt8 element is larger than the Int8 element that stands for the same number. The
// zero points differ by as much.
inline constexpr int32_t kUInt8Offset = 128;

// Returns a UInt8 constant that stands for the same numbers as the Int8 constant `constant`. Its
// elements are larger by kUInt8Offset. `quant` is its quantisation, whose zero points must be
// larger by as much. Returns nullptr if the constant's data is missing or too short.
Constant* ConvertInt8ToUInt8(Context& context, const Constant& constant, const QuantInfo& quant);

}  // namespace quiren::qir
