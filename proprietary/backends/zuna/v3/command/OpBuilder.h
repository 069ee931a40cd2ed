#pragma once

#include <array>
#include <span>
#include <type_traits>
#include <vector>

#include "qir/serialization/MemoryMap.h"
#include "quiren/proprietary/zuna3/Commands.h"

namespace quiren::zuna::V3_0 {

// A command of ZUNA 3.0 while its fields are being set. All fields are 0 at first, except for the
// opcode.
class OpBuilderBase {
 public:
  virtual ~OpBuilderBase() = default;

  const zuna3::CommandInfo& Info() const { return info_; }
  std::span<const uint32_t> Words() const { return {words_.data(), info_.words}; }
  // Returns the fields where addresses and numbers of signals must be filled in when they are
  // known. `mOffset` counts bytes from the start of the command.
  const std::vector<dla::Binding>& Bindings() const { return bindings_; }
  // Returns false if a field couldn't hold its value, or if an address was too far from the
  // beginning of its object.
  bool IsSound() const { return isSound_; }

 protected:
  explicit OpBuilderBase(zuna3::CommandId id) : info_(zuna3::InfoOf(id)) {
    info_.fields.front().Write(words_.data(), info_.opcode);
  }
  void SetField(const zuna3::FieldInfo& field, int64_t value);
  void BindField(const zuna3::FieldInfo& field, uint64_t objectId, int64_t addend);

 private:
  static constexpr size_t kMaxWords =
      std::ranges::max(zuna3::kCommands, {}, &zuna3::CommandInfo::words).words;

  const zuna3::CommandInfo& info_;
  std::array<uint32_t, kMaxWords> words_ = {};
  std::vector<dla::Binding> bindings_;
  bool isSound_ = true;
};

// Builds one kind of command. Only the fields of this kind can be set.
template <typename Command>
class OpBuilder final : public OpBuilderBase {
 public:
  using Field = typename Command::Field;

  OpBuilder() : OpBuilderBase(CommandOf(Field{})) {}

  // Sets the field. If it can't hold the value, logs an error, and IsSound returns false. Fields of
  // the kind FieldKind::kLowBits take any value, but keep only its low bits.
  template <typename Value>
  OpBuilder& Set(Field field, Value value) {
    static_assert(std::is_integral_v<Value> || std::is_enum_v<Value>);
    SetField(zuna3::InfoOf(field), static_cast<int64_t>(value));
    return *this;
  }
  // Requests an address for the field: the one that lies `addend` bytes behind the start of the
  // object `objectId`. It is filled in when the object has got its memory. If the field is for a
  // signal, it gets the number of the signal `objectId` instead.
  OpBuilder& SetAddress(Field field, uint64_t objectId, int64_t addend = 0) {
    BindField(zuna3::InfoOf(field), objectId, addend);
    return *this;
  }
};

#define COMMAND(name, engine, opcode, words) using name##_OpBuilder = OpBuilder<zuna3::name>;
#include "quiren/proprietary/zuna3/Commands.def"

}  // namespace quiren::zuna::V3_0
