#include "proprietary/backends/zuna/v3/dialect/Notes.h"

#include <mlir/IR/BuiltinAttributes.h>
#include <mlir/IR/BuiltinTypes.h>

namespace mlir::zuna::V3_0 {

int64_t GetIntAttr(Operation* op, const Note& note) {
  auto attribute = op->getAttrOfType<IntegerAttr>(note);
  if (!attribute) return 0;
  // An integer of one bit is a flag: its value is 1, although as a signed number it would be -1.
  const APInt value = attribute.getValue();
  const bool isUnsigned = attribute.getType().isUnsignedInteger() || value.getBitWidth() == 1;
  return isUnsigned ? value.getZExtValue() : value.getSExtValue();
}

Attribute MakeNote(MLIRContext* context, const IntegerNote& note, uint64_t value) {
  const auto type = IntegerType::get(context, note.width,
                                     note.isSigned ? IntegerType::Signed : IntegerType::Unsigned);
  return IntegerAttr::get(type, APInt(note.width, value));
}

void SetNotes(Operation* op, ArrayRef<NoteValue> values) {
  NamedAttrList attributes(op->getAttrDictionary());
  for (const auto& [note, value] : values) {
    attributes.set(StringRef(note), MakeNote(op->getContext(), note, value));
  }
  op->setAttrs(attributes.getDictionary(op->getContext()));
}

void SetMark(Operation* op, const MarkNote& mark) {
  op->setAttr(mark, UnitAttr::get(op->getContext()));
}

}  // namespace mlir::zuna::V3_0
