#pragma once

#include <optional>

#include "qir/Context.h"

namespace quiren::qir {

// ReadNumbers and WriteNumbers convert between a constant and the numbers that its elements stand
// for. They support the types Int8, UInt8, Int16, UInt16, Int32, Float16, DLFloat16 and Float32. If
// there are several scales or zero points, they are those of the channels, the last axis.

// Returns the numbers, or std::nullopt if the constant has no data or is of another type.
std::optional<std::vector<float>> ReadNumbers(const Constant& constant);

// Returns a constant whose elements come as close to `numbers` as their type allows. A single
// number is used for all elements. Returns nullptr if an extent is dynamic or the type isn't
// supported.
Constant* WriteNumbers(Context& context, const Shape& shape, llvm::ArrayRef<float> numbers);

}  // namespace quiren::qir
