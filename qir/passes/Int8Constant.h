#pragma once

#include "qir/Context.h"

namespace quiren::qir {

// The difference between a UInt8 element and the Int8 element that stands for the same number, and
// between their zero points.
inline constexpr int32_t kUInt8Offset = 128;

// Creates the UInt8 constant that stands for the same real numbers as an Int8 one: its elements are
// larger by kUInt8Offset, and so must be the zero points of `quant`, its quantisation. Returns
// nullptr if the constant has no data.
Constant* ConvertInt8ToUInt8(Context& context, const Constant& constant, const QuantInfo& quant);

}  // namespace quiren::qir
