#pragma once

#include <optional>

#include "proprietary/backends/zuna/QuantizedMultiplier.h"
#include "qir/Shape.h"

// How the element-wise engine of ZUNA 3.0 rescales quantized results: by a multiplier and a shift
// to the right. It always shifts by some bits, the hidden shift, and its command only holds by how
// many more. The hidden shift of products is larger than that of sums, hence `isProduct` below.

namespace quiren::zuna::V3_0 {

// Returns the hidden shift in bits, or std::nullopt for types that the engine doesn't take.
std::optional<int32_t> GetElwHWHiddenShift(qir::DataType type, bool isProduct);
// Returns `factor` as a multiplier and a whole shift, which includes the hidden one. Both are 0 if
// the factor is too large for the engine, or if the engine doesn't take the type.
QuantizedMultiplier GetElwMultiplierAndShifts(qir::DataType type, float factor, bool isProduct);
// Returns whether the engine can rescale the products of `first` and `second` to the scale of
// `result`.
bool IsElwRequantRepresentable(const qir::Shape& first, const qir::Shape& result,
                               const qir::Shape& second);

}  // namespace quiren::zuna::V3_0
