#pragma once

#include <llvm/ADT/MapVector.h>

#include <cstdint>
#include <functional>

#include "qir/Shape.h"

namespace quiren::qir {
class Constant;
class Tensor;
}  // namespace quiren::qir

namespace quiren::dla {

enum class ObjectKind : uint8_t { kInput, kOutput, kConstant, kTemporary };

// Writes a constant's contents, once it has its memory. Others are written at the same time.
using ObjectFiller = std::function<void(uint8_t* destination, uint64_t size)>;

// An object that a backend needs memory for.
struct ObjectDecl {
  ObjectKind kind = ObjectKind::kTemporary;
  qir::DataType dataType = qir::DataType::Invalid;
  qir::DataType rawDataType = qir::DataType::Invalid;  // as it lies in memory
  uint64_t size = 0;                                   // in bytes; 0 with a dynamic shape
  qir::Dimensions dims = {};
  qir::Dimensions pitch = {0, 0, 0};  // C, W*C, H*W*C of a padded layout, or zeros
  ObjectFiller fill = nullptr;
};

// The objects of one compiled result by id, in the order of their declaration. The first
// declaration of an id stays.
class ObjectDeclTable {
 public:
  // A graph input or output, or anything in between. Data type Invalid stands for the tensor's own.
  void Add(const qir::Tensor& tensor, uint64_t size,
           qir::DataType rawDataType = qir::DataType::Invalid,
           const qir::Dimensions& pitch = {0, 0, 0});
  void AddConstant(const qir::Tensor& tensor, uint64_t size, ObjectFiller fill,
                   const qir::Dimensions& pitch = {0, 0, 0});
  // One that is used as it is.
  void AddConstant(const qir::Constant& constant, uint64_t size);
  void Insert(uint64_t id, ObjectDecl decl) { objects_.insert({id, std::move(decl)}); }

  // Null when there is none.
  const ObjectDecl* Find(uint64_t id) const;

  // Graph inputs and outputs that were relaxed to half precision are Float32 to the caller.
  void PromoteFloat16();

  auto begin() const { return objects_.begin(); }
  auto end() const { return objects_.end(); }
  size_t size() const { return objects_.size(); }

 private:
  llvm::MapVector<uint64_t, ObjectDecl> objects_;
};

}  // namespace quiren::dla
