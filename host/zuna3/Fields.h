// Functions that read fields of a packet. In a stream, a packet has the commands for one engine of
// ZUNA 3.0.
#pragma once

#include "host/soc/Soc.h"
#include "host/zuna/TensorMemory.h"
#include "host/zuna3/CommandError.h"

namespace quiren::host::zuna3 {

using zuna::Extents;
using zuna::Tensor;
using zuna::Type;

template <class Field>
[[noreturn]] void Refuse(const Packet& packet, Field field, std::string_view why) {
  Refuse(field, packet.Get(field), why);
}

template <class Field>
uint32_t GetNumber(const Packet& packet, Field field) {
  return static_cast<uint32_t>(packet.Get(field));
}

// A field of any command, for tables of fields. Each field, such as CONV_CFG::dde_func, converts to
// it, and functions such as Packet::Get and Refuse take it like a field.
struct AnyField {
  template <class Field>
  constexpr AnyField(Field field) : command(CommandOf(field)), index(field) {}  // NOLINT
  constexpr AnyField(CommandId command, uint8_t index) : command(command), index(index) {}
  bool operator==(const AnyField&) const = default;

  CommandId command;
  uint8_t index;  // in the command
};
constexpr CommandId CommandOf(AnyField field) { return field.command; }
constexpr const FieldInfo& InfoOf(AnyField field) {
  return InfoOf(field.command).fields[field.index];
}

// Returns a packet with the commands of both packets. Each packet has the commands for one engine,
// but functions such as zuna3::Convolve need those for several engines in a single packet.
inline Packet Join(Packet packet, const Packet& other) {
  packet.commands.insert(packet.commands.end(), other.commands.begin(), other.commands.end());
  return packet;
}

// Throws CommandError unless two fields, of packets that work together, have the same value.
inline void CheckAreSame(const Packet& packet, AnyField field, const Packet& otherPacket,
                         AnyField otherField) {
  const int64_t other = otherPacket.Get(otherField);
  if (packet.Get(field) == other) return;
  Refuse(packet, field,
         fmt::format("{} {} is {:#x}", InfoOf(otherField.command).name, InfoOf(otherField).name,
                     other));
}

// Returns the type of a tensor, whose DataFormat and sign are in the fields `format` and
// `isSigned`. Refuses k16With8BitFilter: use GetInputType for that.
template <class Format, class Sign>
Type GetType(const Packet& packet, Format format, Sign isSigned) {
  zuna1::DataClass dataClass;
  switch (static_cast<DataFormat>(packet.Get(format))) {
    case DataFormat::kSymmetric8:
      dataClass = zuna1::DataClass::kSymmetric8;
      break;
    case DataFormat::k16:
      dataClass = zuna1::DataClass::k16;
      break;
    case DataFormat::kAsymmetric8:
      dataClass = zuna1::DataClass::kAsymmetric8;
      break;
    case DataFormat::kHalf:
    case DataFormat::kHalfAlias:
      dataClass = zuna1::DataClass::kHalf;
      break;
    default:
      Refuse(packet, format, "there is no such type");
  }
  return {dataClass, packet.Get(isSigned) != 0};
}

// Most addresses and some pitches in commands count units of 16 bytes.
constexpr int64_t kUnitBytes = 16;

// Converts a distance in units of 16 bytes to one in elements of the given type.
inline int64_t ConvertUnitsToElements(int64_t units, Type type) {
  return units * kUnitBytes / static_cast<int64_t>(type.GetSize());
}

// The address that a field holds. `value` is the number in the field, and `lowBits` are the lowest
// bits of the address if another field holds them.
template <class Field>
class FieldAddress : public zuna::Address {
 public:
  FieldAddress(const soc::Memory& memory, Field field, int64_t value, int64_t lowBits = 0)
      : memory_(memory), field_(field), value_(value), lowBits_(lowBits) {}

  uint8_t* GetBytes(int64_t offset, uint64_t size) const override {
    const int64_t unit = InfoOf(field_).address == AddressKind::kWhole ? 1 : kUnitBytes;
    const int64_t first = value_ * unit + lowBits_ + offset;
    const bool isAddress = first >= 0 && first <= int64_t{UINT32_MAX};
    uint8_t* bytes = isAddress ? memory_.At(first, size) : nullptr;
    if (!bytes) Refuse(fmt::format("no {} bytes at offset {}", size, offset));
    return bytes;
  }
  [[noreturn]] void Refuse(std::string_view why) const override {
    zuna3::Refuse(field_, value_, why);
  }

 private:
  const soc::Memory& memory_;
  Field field_;
  int64_t value_, lowBits_;
};

// Throws CommandError in each of these cases:
// - The packet has a command that the simulator doesn't know.
// - The packet has the same command twice, and isn't for CTRL.
// - A field that is 0 in all known streams has another value.
void CheckIsUnderstood(const Packet& packet);

}  // namespace quiren::host::zuna3
