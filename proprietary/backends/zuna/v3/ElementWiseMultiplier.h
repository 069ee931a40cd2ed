#pragma once

#include <optional>

#include "proprietary/backends/zuna/QuantizedMultiplier.h"
#include "qir/Shape.h"

// The element-wise engine of ZUNA 3.0 adds, multiplies and compares tensors. It brings quantized
// numbers to the scale of the result by multiplying them with an integer and then shifting them to
// the right. A part of this shift is built into the engine and doesn't appear in its commands: the
// hidden shift. The command only holds the bits beyond it. For integers, the hidden shift is larger
// if the result is a product of two operands or a square, which `isProduct` tells.

namespace quiren::zuna::V3_0 {

// Returns the hidden shift: by how many bits the engine shifts its results to the right in addition
// to the shift in the command. Returns std::nullopt if the engine can't compute with `type`.
std::optional<int32_t> GetElwHWHiddenShift(qir::DataType type, bool isProduct);
// Returns `factor` as a multiplier and a shift to the right, which includes the hidden shift. Both
// are 0 if the factor is 0 or too large for the engine, or if the engine can't compute with `type`.
QuantizedMultiplier GetElwMultiplierAndShifts(qir::DataType type, float factor, bool isProduct);
// Returns whether the engine can rescale the products of `first` and `second` to the scale of
// `result`.
bool IsElwRequantRepresentable(const qir::Shape& first, const qir::Shape& result,
                               const qir::Shape& second);

}  // namespace quiren::zuna::V3_0
