#include "proprietary/backends/zuna/v3/command/OpBuilder.h"

#include <utility>

#include "common/Log.h"

namespace quiren::zuna::V3_0 {

void OpBuilderBase::SetField(const zuna3::FieldInfo& field, int64_t value) {
  if (field.Write(words_.data(), value)) return;
  LogError("{}: {} can't hold {}", info_.name, field.name, value);
  isSound_ = false;
}

// Adds a binding, which tells what to write to the field later, when the value is known: the
// address `addend` bytes behind the start of the object `objectId`. If the field is for a signal,
// the value is the number of the signal `objectId` instead.
void OpBuilderBase::BindField(const zuna3::FieldInfo& field, uint64_t objectId, int64_t addend) {
  QUIREN_CHECK(field.address != zuna3::AddressKind::kNone) << field.name;
  const bool fitsBinding = std::in_range<decltype(dla::Binding::mOffsetInObject)>(addend);
  if (!fitsBinding) {
    LogError("{}: {} can't begin {} bytes behind its object", info_.name, field.name, addend);
    isSound_ = false;
  }

  dla::Binding& binding = bindings_.emplace_back();
  binding.mObjId = objectId;
  binding.mOffsetInObject = addend;
  // Where to write the value: the field's first byte in the command.
  binding.mOffset = field.word * sizeof(uint32_t) + field.bit / 8u;
  // How to write the value, for example as an address in units of 16 bytes. `field.address` isn't
  // an address, but an AddressKind.
  binding.mAttrs.mValue = static_cast<uint64_t>(field.address);
}

}  // namespace quiren::zuna::V3_0
