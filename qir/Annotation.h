#pragma once

#include <llvm/ADT/ArrayRef.h>
#include <llvm/ADT/SmallVector.h>

#include <cstdint>
#include <string_view>

#include "common/TargetId.h"

namespace quiren::qir {

// The name of an annotation, made by Context::InternString. Equal names of one context have the
// same pointer, so comparing pointers compares the names.
using AnnotationKey = const std::string_view*;

enum class AnnotationKind : uint8_t {
  Bool,
  Int8,
  Int16,
  Int32,
  Int64,
  UInt8,
  UInt16,
  UInt32,
  UInt64,
  Float64,
  Target,
  Array,
};

// The value of an annotation. `kind` tells which of the other members holds it.
// Context::CreateAnnotation makes such a value, in the context's arena.
struct AnnotationValue {
  AnnotationKind kind = AnnotationKind::Bool;
  int64_t integer = 0;                              // for Bool, Target and all integer kinds
  llvm::ArrayRef<const AnnotationValue*> elements;  // for Array
  double number = 0;                                // for Float64

  compiler::TargetId::Kind GetTarget() const {
    return static_cast<compiler::TargetId::Kind>(integer);
  }
};

// The annotations of a layer, a tensor or a graph: named values by which a pass tells later passes
// and backends something about it.
class AnnotationList {
 public:
  struct Entry {
    AnnotationKey key;
    const AnnotationValue* value;
  };

  // Returns the value of the annotation `name`, or nullptr if there is none.
  const AnnotationValue* Find(std::string_view name) const;

  // Adds an annotation or replaces its value. If `value` is nullptr, removes the annotation.
  // Returns true if one was added.
  bool Set(AnnotationKey key, const AnnotationValue* value);

  // Copies the annotations of `source` whose names this list doesn't have yet.
  void Merge(const AnnotationList& source);

  bool empty() const { return entries_.empty(); }
  auto begin() const { return entries_.begin(); }
  auto end() const { return entries_.end(); }

 private:
  llvm::SmallVector<Entry, 0> entries_;
};

}  // namespace quiren::qir
