// How the simulator reads commands.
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

// The type that a format and a sign stand for.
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
    case DataFormat::kHalfToo:
      dataClass = zuna1::DataClass::kHalf;
      break;
    default:
      Refuse(packet, format, "there is no such type");
  }
  return {dataClass, packet.Get(isSigned) != 0};
}

constexpr int64_t kUnit = 16;  // bytes, of addresses and some pitches

// The address in a field, and bytes behind it.
template <class Field>
class FieldAddress : public zuna::Address {
 public:
  FieldAddress(const soc::Memory& memory, Field field, int64_t value, int64_t more = 0)
      : memory_(memory), field_(field), value_(value), more_(more) {}

  uint8_t* GetBytes(int64_t offset, uint64_t size) const override {
    const int64_t unit = InfoOf(field_).address == AddressKind::kWhole ? 1 : kUnit;
    const int64_t first = value_ * unit + more_ + offset;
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
  int64_t value_, more_;
};

// Refuses what no command has but one that isn't understood: a field that is always 0.
void CheckMeaning(const Packet& packet);

}  // namespace quiren::host::zuna3
