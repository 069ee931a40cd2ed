#include "proprietary/backends/zuna/v3/dialect/Annotations.h"

#include <mlir/IR/BuiltinAttributes.h>
#include <mlir/IR/BuiltinTypes.h>

namespace mlir::zuna::V3_0 {

// Returns the value of an annotation, an attribute by which one stage of the compiler tells a later
// one something about an operation. Returns 0 if the operation has no such annotation, or if it
// isn't an integer.
int64_t GetIntAttr(Operation* op, const Annotation& annotation) {
  auto attribute = op->getAttrOfType<IntegerAttr>(annotation);
  if (!attribute) return 0;
  // An integer of one bit is 0 or 1, although as a signed number it would be 0 or -1.
  const APInt value = attribute.getValue();
  const bool isUnsigned = attribute.getType().isUnsignedInteger() || value.getBitWidth() == 1;
  return isUnsigned ? value.getZExtValue() : value.getSExtValue();
}

Attribute MakeAnnotationAttribute(MLIRContext* context, const IntegerAnnotation& annotation,
                                  uint64_t value) {
  const auto type = IntegerType::get(
      context, annotation.width, annotation.isSigned ? IntegerType::Signed : IntegerType::Unsigned);
  return IntegerAttr::get(type, APInt(annotation.width, value));
}

// Writes several integers as annotations of an operation. MLIR copies all attributes of an
// operation whenever one changes, so this function changes them all at once.
void SetAnnotations(Operation* op, ArrayRef<AnnotationValue> values) {
  NamedAttrList attributes(op->getAttrDictionary());
  for (const auto& [annotation, value] : values) {
    attributes.set(StringRef(annotation),
                   MakeAnnotationAttribute(op->getContext(), annotation, value));
  }
  op->setAttrs(attributes.getDictionary(op->getContext()));
}

void SetFlag(Operation* op, const FlagAnnotation& flag) {
  op->setAttr(flag, UnitAttr::get(op->getContext()));
}

}  // namespace mlir::zuna::V3_0
