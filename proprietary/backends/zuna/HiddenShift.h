#pragma once

#include <cstdint>

#include "qir/DataType.h"

// The element-wise stage and the activation stage multiply integers by a fixed-point factor, and
// shift the product to the right. The command says by how many bits, in a field of five bits. The
// stages shift by further bits, whose number no command states: the hidden shift.

namespace quiren::zuna {

// Returns the hidden shift for operands of this type: by how many bits the accelerator shifts to
// the right in addition to the shift that the command states.
inline int32_t GetHiddenShift(qir::DataType type) {
  return qir::GetDataTypeSize(type) == 1 ? 11 : 19;
}
// Returns the hidden shift for the product of two operands of this type: by how many bits the
// accelerator shifts it to the right in addition to the shift that the command states.
inline int32_t GetHiddenShiftOfProduct(qir::DataType type) {
  return qir::GetDataTypeSize(type) == 1 ? 19 : 31;
}

}  // namespace quiren::zuna
