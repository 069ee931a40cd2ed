#include "qir/serialization/ObjectDeclTable.h"

#include <algorithm>
#include <cstring>

#include "qir/Tensor.h"

namespace quiren::dla {
namespace {

// Describes a tensor that needs `size` bytes of memory. If one of its extents is dynamic, the size
// isn't known yet, and is declared as 0.
ObjectDecl MakeDeclaration(const qir::Tensor& tensor, ObjectKind kind, uint64_t size,
                           const qir::Dimensions& pitch) {
  const qir::Shape& type = tensor.shape;
  return {.kind = kind,
          .dataType = type.type,
          .rawDataType = type.type,
          .size = type.IsDynamic() ? 0 : size,
          .dims = type.dims(),
          .pitch = pitch};
}

}  // namespace

void ObjectDeclTable::Add(const qir::Tensor& tensor, uint64_t size, qir::DataType rawDataType,
                          const qir::Dimensions& pitch) {
  const ObjectKind kind = tensor.IsInput()         ? ObjectKind::kInput
                          : tensor.IsGraphOutput() ? ObjectKind::kOutput
                                                   : ObjectKind::kTemporary;
  ObjectDecl object = MakeDeclaration(tensor, kind, size, pitch);
  if (rawDataType != qir::DataType::Invalid) object.rawDataType = rawDataType;
  Insert(tensor.GetId(), std::move(object));
}

void ObjectDeclTable::AddConstant(const qir::Tensor& tensor, uint64_t size, ObjectFiller fill,
                                  const qir::Dimensions& pitch) {
  ObjectDecl object = MakeDeclaration(tensor, ObjectKind::kConstant, size, pitch);
  object.fill = std::move(fill);
  Insert(tensor.GetId(), std::move(object));
}

void ObjectDeclTable::AddConstant(const qir::Constant& constant, uint64_t size) {
  AddConstant(constant, size, [&constant](uint8_t* memory, uint64_t capacity) {
    std::memcpy(memory, constant.data, std::min<uint64_t>(capacity, constant.size));
  });
}

const ObjectDecl* ObjectDeclTable::Find(uint64_t id) const {
  const auto object = objects_.find(id);
  return object == objects_.end() ? nullptr : &object->second;
}

void ObjectDeclTable::PromoteFloat16() {
  for (auto& [id, object] : objects_) {
    const bool isOperand = object.kind == ObjectKind::kInput || object.kind == ObjectKind::kOutput;
    if (isOperand && object.dataType == qir::DataType::Float16) {
      object.dataType = qir::DataType::Float32;
    }
  }
}

}  // namespace quiren::dla
