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

// Writes the contents of a constant into its memory. Fillers of several constants run in parallel.
using ObjectFiller = std::function<void(uint8_t* destination, uint64_t size)>;

// Declares an object that a backend needs memory for. Normally, it becomes a MemoryObject.
struct ObjectDecl {
  ObjectKind kind = ObjectKind::kTemporary;
  qir::DataType dataType = qir::DataType::Invalid;     // in the graph, but see PromoteFloat16
  qir::DataType rawDataType = qir::DataType::Invalid;  // in memory
  uint64_t size = 0;                                   // in bytes; 0 if an extent is dynamic
  qir::Dimensions dims = {};
  qir::Dimensions pitch = {0, 0, 0};  // see ObjectPitch
  ObjectFiller fill = nullptr;        // only for constants
};

// The objects of one compiled result by id, in the order in which they were declared. Declaring an
// id again changes nothing.
class ObjectDeclTable {
 public:
  // Adds a tensor that isn't constant. `rawDataType` is the type that its elements have in memory.
  // The default, Invalid, stands for the type that they have in the graph.
  void Add(const qir::Tensor& tensor, uint64_t size,
           qir::DataType rawDataType = qir::DataType::Invalid,
           const qir::Dimensions& pitch = {0, 0, 0});
  void AddConstant(const qir::Tensor& tensor, uint64_t size, ObjectFiller fill,
                   const qir::Dimensions& pitch = {0, 0, 0});
  // Adds a constant whose data the device uses unchanged.
  void AddConstant(const qir::Constant& constant, uint64_t size);
  void Insert(uint64_t id, ObjectDecl decl) { objects_.insert({id, std::move(decl)}); }

  // Returns nullptr if no object with this id was declared.
  const ObjectDecl* Find(uint64_t id) const;

  // Changes the `dataType` of Float16 inputs and outputs to Float32. This is for networks that
  // ConvertFloat32ToFloat16Pass has changed to half precision, while the caller still passes
  // Float32.
  void PromoteFloat16();

  auto begin() const { return objects_.begin(); }
  auto end() const { return objects_.end(); }
  size_t size() const { return objects_.size(); }

 private:
  llvm::MapVector<uint64_t, ObjectDecl> objects_;
};

}  // namespace quiren::dla
