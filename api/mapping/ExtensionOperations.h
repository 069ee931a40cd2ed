#pragma once

#include "api/mapping/OperationMapper.h"

namespace quiren {

// Converts an operation of the general-operation extension. Its last input is a text that names the
// operation: either one that we have a mapping for, or one of a vendor's own.
MapResult MapExtensionOperation(OperationMapper& mapper, const OperationRecord& operation);

struct OperationName {
  std::string_view name, vendor, deviceName;
};

// Converts an operation that a vendor defines into a custom layer. The backend of the named device
// has to know how to run it.
MapResult MapNamedOperation(OperationMapper& mapper, llvm::ArrayRef<uint32_t> inputs,
                            llvm::ArrayRef<uint32_t> outputs, const OperationName& operation);

}  // namespace quiren
