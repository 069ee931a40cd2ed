#pragma once

#include <optional>

#include "proprietary/backends/zuna/QuantizedMultiplier.h"
#include "qir/Shape.h"

// Factors of the element-wise stage of ZUNA 3.0. Products need larger shifts than sums.

namespace quiren::zuna::V3_0 {

// By how much the stage shifts without being told. Nothing for types that it doesn't take.
std::optional<int32_t> GetElwHWHiddenShift(qir::DataType type, bool isProduct);
// With the hidden shift. 0 for factors that are too large, and for types that it doesn't take.
QuantizedMultiplier GetElwMultiplierAndShifts(qir::DataType type, float factor, bool isProduct);
// Whether the stage can multiply these operands into this result.
bool IsElwRequantRepresentable(const qir::Shape& first, const qir::Shape& result,
                               const qir::Shape& second);

}  // namespace quiren::zuna::V3_0
