#include "proprietary/backends/zuna/v3/engines/Encoders.h"

#include "common/Log.h"

namespace mlir::zuna::V3_0 {

LogicalResult ReportNoEncoder(Operation* op) { return op->emitError("encoder is not implemented"); }

// Returns the number by which commands tell the type. For a type that ZUNA 3.0 doesn't support,
// returns a number that is too large for any field, so that setting the field fails.
uint32_t GetTypeCode(quiren::qir::DataType type) {
  const auto dataClass = quiren::zuna::GetDataClass(type);
  return dataClass ? static_cast<uint32_t>(*dataClass) : ~0u;
}

uint64_t GetObjectId(Operation* op) {
  QUIREN_CHECK(op && op->hasAttr(annotations::objectId)) << "nobody has given it an object";
  return GetIntAttr(op, annotations::objectId);
}

}  // namespace mlir::zuna::V3_0
