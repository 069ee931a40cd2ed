#include "proprietary/backends/zuna/v3/dialect/Notes.h"

#include <mlir/IR/BuiltinAttributes.h>
#include <mlir/IR/BuiltinTypes.h>

#include "proprietary/backends/zuna/v3/dialect/Dialect.h"

namespace mlir::zuna::V3_0 {

int64_t GetIntAttr(Operation* op, const Note& note) {
  auto attribute = op->getAttrOfType<IntegerAttr>(note);
  if (!attribute) return 0;
  // One bit is a flag, not -1.
  const APInt value = attribute.getValue();
  const bool isUnsigned = attribute.getType().isUnsignedInteger() || value.getBitWidth() == 1;
  return isUnsigned ? value.getZExtValue() : value.getSExtValue();
}

StringAttr NoteAttributes::GetName(StringRef name) {
  const auto found = names_.find(name);
  if (found != names_.end()) return found->second;
  const StringAttr attribute = StringAttr::get(context_, name);
  return names_[attribute.getValue()] = attribute;
}

Attribute NoteAttributes::GetValue(const IntegerNote& note, uint64_t value) {
  Attribute& attribute = values_[{2 * note.width + note.isSigned, value}];
  if (!attribute) {
    const auto signs = note.isSigned ? IntegerType::Signed : IntegerType::Unsigned;
    attribute =
        IntegerAttr::get(IntegerType::get(context_, note.width, signs), APInt(note.width, value));
  }
  return attribute;
}

static NoteAttributes& GetNoteAttributes(MLIRContext* context) {
  return context->getLoadedDialect<ZUNADialect>()->notes;
}

Attribute MakeNote(MLIRContext* context, const IntegerNote& note, uint64_t value) {
  return GetNoteAttributes(context).GetValue(note, value);
}

void SetNotes(Operation* op, ArrayRef<NoteValue> values) {
  NoteAttributes& known = GetNoteAttributes(op->getContext());
  NamedAttrList attributes(op->getAttrDictionary());
  for (const auto& [note, value] : values) {
    attributes.set(known.GetName(note), known.GetValue(note, value));
  }
  op->setAttrs(attributes.getDictionary(op->getContext()));
}

void SetMark(Operation* op, const MarkNote& mark) {
  op->setAttr(mark, UnitAttr::get(op->getContext()));
}

}  // namespace mlir::zuna::V3_0
