#pragma once

#include <cstdint>
#include <ostream>
#include <string_view>

#include "common/StreamFormatter.h"

namespace quiren::qir {

// One byte: the low six bits are the element type, bit 7 marks quantised data and bit 6 beside it
// asymmetric quantisation. The quantised types that are in use have names of their own.
enum class DataType : uint8_t {
  Invalid = 0,
  Boolean = 1,
  Raw = 2,
  Int4 = 10,
  Int8 = 11,
  Int12 = 12,
  Int16 = 13,
  Int32 = 14,
  Int64 = 15,
  UInt4 = 20,
  UInt8 = 21,
  UInt12 = 22,
  UInt16 = 23,
  UInt32 = 24,
  UInt64 = 25,
  Float16 = 30,
  Float32 = 31,
  Double = 32,
  BFloat16 = 33,
  DLFloat16 = 34,

  Int8Symmetric = 0x80 | Int8,
  Int16Symmetric = 0x80 | Int16,
  Int32Symmetric = 0x80 | Int32,
  UInt8Symmetric = 0x80 | UInt8,
  Int8Asymmetric = 0xC0 | Int8,
  Int16Asymmetric = 0xC0 | Int16,
  UInt8Asymmetric = 0xC0 | UInt8,
  UInt16Asymmetric = 0xC0 | UInt16,
};

constexpr DataType BaseType(DataType type) {
  return static_cast<DataType>(static_cast<uint8_t>(type) & 0x3F);
}
constexpr bool IsQuantized(DataType type) { return static_cast<uint8_t>(type) & 0x80; }
constexpr bool IsAsymmetric(DataType type) { return (static_cast<uint8_t>(type) & 0xC0) == 0xC0; }
constexpr bool IsSymmetric(DataType type) { return (static_cast<uint8_t>(type) & 0xC0) == 0x80; }
constexpr DataType Symmetric(DataType type) {
  return static_cast<DataType>(static_cast<uint8_t>(BaseType(type)) | 0x80);
}
constexpr DataType Asymmetric(DataType type) {
  return static_cast<DataType>(static_cast<uint8_t>(BaseType(type)) | 0xC0);
}

// These look at the element type alone, whatever the quantisation bits say.
constexpr bool IsFloat(DataType type) {
  return BaseType(type) >= DataType::Float16 && BaseType(type) <= DataType::DLFloat16;
}
constexpr bool IsSignedInteger(DataType type) {
  return BaseType(type) >= DataType::Int4 && BaseType(type) <= DataType::Int64;
}
constexpr bool IsUnsignedInteger(DataType type) {
  return BaseType(type) >= DataType::UInt4 && BaseType(type) <= DataType::UInt64;
}
constexpr bool IsInteger(DataType type) { return IsSignedInteger(type) || IsUnsignedInteger(type); }

// Bytes an element takes in memory: 4-bit types take a whole byte, Raw and Invalid none.
uint32_t GetDataTypeSize(DataType type);
inline uint32_t GetDataTypeBits(DataType type) { return 8 * GetDataTypeSize(type); }

// The element type's name, empty for a code that has none.
std::string_view GetBaseTypeName(DataType type);

// The type whose base name is exactly `name`, else Invalid. Quantisation suffixes aren't parsed.
DataType ParseDataType(std::string_view name);

// "UInt8", "UInt8-Asymmetric"
std::ostream& operator<<(std::ostream& os, DataType type);

}  // namespace quiren::qir

template <>
struct fmt::formatter<quiren::qir::DataType>
    : quiren::util::StreamFormatter<quiren::qir::DataType> {};
