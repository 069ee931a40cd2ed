#pragma once

#include "qir/DataType.h"

namespace quiren::zuna {

// Bytes that an element takes on the accelerator, which keeps floats as halves.
inline uint32_t GetElementByteSize(qir::DataType type) {
  return type == qir::DataType::Float32 ? 2 : qir::GetDataTypeSize(type);
}

}  // namespace quiren::zuna
