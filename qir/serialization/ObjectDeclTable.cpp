#include "qir/serialization/ObjectDeclTable.h"

namespace quiren::dla {

const ObjectDecl* ObjectDeclTable::Find(uint64_t id) const {
  const auto object = objects_.find(id);
  return object == objects_.end() ? nullptr : &object->second;
}

void ObjectDeclTable::PromoteFloat16() {
  for (auto& [id, object] : objects_) {
    const bool isFrontend = object.kind == ObjectKind::kInput || object.kind == ObjectKind::kOutput;
    if (isFrontend && object.dataType == qir::DataType::Float16) {
      object.dataType = qir::DataType::Float32;
    }
  }
}

}  // namespace quiren::dla
