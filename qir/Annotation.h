#pragma once

#include <llvm/ADT/ArrayRef.h>
#include <llvm/ADT/SmallVector.h>

#include <cstdint>
#include <string_view>

#include "common/TargetId.h"

namespace quiren::qir {

// A name interned in the context; two keys are the same when their pointers are.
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

// Lives in the context's arena: Context::CreateAnnotation makes one.
struct AnnotationValue {
  AnnotationKind kind = AnnotationKind::Bool;
  int64_t integer = 0;  // Bool, all integers, Target
  llvm::ArrayRef<const AnnotationValue*> elements;
  double number = 0;  // Float64

  compiler::TargetId::Kind GetTarget() const {
    return static_cast<compiler::TargetId::Kind>(integer);
  }
};

// Small notes that passes leave on layers, tensors and graphs for later ones.
class AnnotationList {
 public:
  struct Entry {
    AnnotationKey key;
    const AnnotationValue* value;
  };

  // Null when there is none.
  const AnnotationValue* Find(std::string_view name) const;

  // A null value removes the key. True when the key is new.
  bool Set(AnnotationKey key, const AnnotationValue* value);

  // Takes over what `source` has under keys that aren't here yet.
  void Merge(const AnnotationList& source);

  bool empty() const { return entries_.empty(); }
  auto begin() const { return entries_.begin(); }
  auto end() const { return entries_.end(); }

 private:
  llvm::SmallVector<Entry, 0> entries_;
};

}  // namespace quiren::qir
