#pragma once

#include <cstdint>
#include <string_view>

#include "qir/DataType.h"
#include "quiren/quiren.h"

namespace quiren {

struct OperandTypeInfo {
  int32_t code;
  std::string_view dumpName;
  uint32_t elementSize;
  bool isTensor;  // a value has an element for each point of the dimensions
  qir::DataType dataType;
};

// Null for a code that is no QuirenOperandCode.
const OperandTypeInfo* FindOperandType(int32_t code);

// Operation codes lie below it. It ends with the last one of quiren.h.
inline constexpr int32_t kNumOperations = QUIREN_RANK + 1;

// "CONV_2D"; "EXTENSION" for every type beyond the standard ones, and empty for what is no type.
std::string_view GetOperationName(int32_t type);

}  // namespace quiren
