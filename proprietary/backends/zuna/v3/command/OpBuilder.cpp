#include "proprietary/backends/zuna/v3/command/OpBuilder.h"

#include "common/Log.h"

namespace quiren::zuna::V3_0 {

void OpBuilderBase::SetField(const zuna3::FieldInfo& field, int64_t value) {
  if (field.Write(words_.data(), value)) return;
  LogError("{}: {} can't hold {}", info_.name, field.name, value);
  isSound_ = false;
}

// Adds a binding, by which this field gets its value when the compiled network is loaded. This is
// the address that lies `addend` bytes behind the start of the buffer `objectId`, or, for some
// fields, the number of the signal `objectId`.
void OpBuilderBase::BindField(const zuna3::FieldInfo& field, uint64_t objectId, int64_t addend) {
  QUIREN_CHECK(field.address != zuna3::AddressKind::kNone) << field.name;
  if (addend != static_cast<int32_t>(addend)) {
    LogError("{}: {} can't begin {} bytes behind its object", info_.name, field.name, addend);
    isSound_ = false;
  }

  // The offset counts from the start of the command.
  dla::Binding& binding = bindings_.emplace_back();
  binding.mOffset = field.word * sizeof(uint32_t) + field.bit / 8u;
  binding.mOffsetInObject = addend;
  binding.mObjId = objectId;
  binding.mAttrs.mValue = static_cast<uint64_t>(field.address);
}

}  // namespace quiren::zuna::V3_0
