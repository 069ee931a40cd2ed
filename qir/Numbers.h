#pragma once

#include <optional>

#include "qir/Context.h"

namespace quiren::qir {

// Constants as the real numbers that they stand for, whatever the element type. Scales and zero
// points of which there is more than one belong to the last axis.

// Nothing when there is no data, and for a type that no arithmetic needs.
std::optional<std::vector<float>> ReadNumbers(const Constant& constant);

// A constant that comes as close to these numbers as its type can; one number is for every element.
// Null for a type as above, and for an unknown extent.
Constant* WriteNumbers(Context& context, const Shape& shape, llvm::ArrayRef<float> numbers);

}  // namespace quiren::qir
