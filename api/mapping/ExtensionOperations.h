#pragma once

#include "api/mapping/OperationMapper.h"

namespace quiren {

// Converts an operation of the general-operation extension into layers. The last input is a text
// that says which operation it is: "VYKEXT_CONV_2D", for instance, or "name:device:vendor" for an
// operation that a vendor defines. Returns false if the operation can't be converted.
bool MapExtensionOperation(OperationMapper& mapper, const OperationRecord& operation);

struct OperationName {
  std::string_view name, vendor, deviceName;
};

// Converts an operation that a vendor defines. Normally creates a custom layer, which needs a
// backend that knows the operation. But if `operation.deviceName` is empty, VYK_REQUANTIZE and
// requantizevyk each become a RequantizeLayer.
MapResult MapNamedOperation(OperationMapper& mapper, llvm::ArrayRef<uint32_t> inputs,
                            llvm::ArrayRef<uint32_t> outputs, const OperationName& operation);

}  // namespace quiren
