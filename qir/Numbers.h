#pragma once

#include <optional>

#include "qir/Context.h"

namespace quiren::qir {

// ReadNumbers and WriteNumbers convert constants to floats and back, so that passes can compute new
// constants. They support elements of the types Int8, UInt8, Int16, UInt16, Int32, Float16,
// DLFloat16 and Float32. A quantised element stands for the number `scale * (element - zeroPoint)`.
//
// If a constant has several scales or zero points, there must be one for each channel, and the
// channels must be the last axis. So don't use these functions for weights of a Conv2DLayer with
// several scales: each scale belongs to a filter, and the filters are the first axis.

// Returns the numbers that the constant's elements stand for. Returns std::nullopt if the constant
// has no data or too little, or if its element type isn't supported.
std::optional<std::vector<float>> ReadNumbers(const Constant& constant);

// Returns a constant of this shape whose elements stand for `numbers`, rounded to what their type
// can hold. If `numbers` holds a single number, it is used for all elements. Returns nullptr if an
// extent is dynamic, or if the element type isn't supported.
Constant* WriteNumbers(Context& context, const Shape& shape, llvm::ArrayRef<float> numbers);

}  // namespace quiren::qir
