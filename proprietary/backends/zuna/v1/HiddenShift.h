#pragma once

#include <cstdint>

#include "qir/DataType.h"

// The element-wise stage and the activation stage multiply integers by a fixed-point factor, and
// shift the product to the right. The command's field for the shift has only five bits, so these
// stages shift by a constant number of bits more: the hidden shift.

namespace quiren::zuna::V1_X {

inline int32_t GetHiddenShift(qir::DataType type) {
  return qir::GetDataTypeSize(type) == 1 ? 11 : 19;
}
// For the product of two operands, which has more bits.
inline int32_t GetHiddenShiftOfProduct(qir::DataType type) {
  return qir::GetDataTypeSize(type) == 1 ? 19 : 31;
}

}  // namespace quiren::zuna::V1_X
