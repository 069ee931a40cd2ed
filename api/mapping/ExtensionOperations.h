#pragma once

#include "api/mapping/OperationMapper.h"

namespace quiren {

// An operation of the general-operation extension: its last input names it.
MapResult MapExtensionOperation(OperationMapper& mapper, const OperationRecord& operation);

// An operation that a vendor defines becomes a custom layer, for a backend to implement.
struct OperationName {
  std::string_view name, vendor, deviceName;
};
MapResult MapNamedOperation(OperationMapper& mapper, llvm::ArrayRef<uint32_t> inputs,
                            llvm::ArrayRef<uint32_t> outputs, const OperationName& operation);

}  // namespace quiren
