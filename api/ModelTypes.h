#pragma once

#include <cstdint>
#include <string_view>

#include "qir/DataType.h"
#include "quiren/quiren.h"

namespace quiren {

struct OperandTypeInfo {
  int32_t code;
  std::string_view dumpName;  // the type's name in the output of DumpModel
  uint32_t elementSize;       // in bytes
  bool isTensor;              // false for a scalar, but true for a QUIREN_SUBGRAPH
  qir::DataType dataType;     // normally that of the operand in the compiler's graph
};

// Returns the description of an operand type. Returns nullptr if `code` is the type of an
// extension, or no operand type at all.
const OperandTypeInfo* FindOperandType(int32_t code);

// The number of QuirenOperationCodes. QUIREN_RANK is the last of them.
inline constexpr int32_t kNumOperations = QUIREN_RANK + 1;

// Returns the name of an operation type, such as "CONV_2D". It is "EXTENSION" for operations of
// extensions and those that a caller adds by name, and empty if `type` is no operation type.
std::string_view GetOperationName(int32_t type);

}  // namespace quiren
