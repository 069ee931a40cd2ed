#pragma once

#include <cstdint>
#include <ostream>
#include <string_view>

#include "common/StreamFormatter.h"

namespace quiren::qir {

// The type of a tensor's elements, in one byte:
//
//   bits 0 to 5   the base type, such as Int8 or Float32
//   bit 6         set for asymmetric quantisation, which has a zero point (only with bit 7)
//   bit 7         set for quantised elements
//
// Of the possible combinations only those that are in use have a name here.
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

// Returns the type without its quantisation bits.
constexpr DataType BaseType(DataType type) {
  return static_cast<DataType>(static_cast<uint8_t>(type) & 0x3F);
}
constexpr bool IsQuantized(DataType type) { return static_cast<uint8_t>(type) & 0x80; }
constexpr bool IsAsymmetric(DataType type) { return (static_cast<uint8_t>(type) & 0xC0) == 0xC0; }
constexpr bool IsSymmetric(DataType type) { return (static_cast<uint8_t>(type) & 0xC0) == 0x80; }

// Return the quantised type with the base type of `type`: Symmetric(Int8) is Int8Symmetric.
constexpr DataType Symmetric(DataType type) {
  return static_cast<DataType>(static_cast<uint8_t>(BaseType(type)) | 0x80);
}
constexpr DataType Asymmetric(DataType type) {
  return static_cast<DataType>(static_cast<uint8_t>(BaseType(type)) | 0xC0);
}

// The next four look at the base type only: IsInteger(Int8Symmetric) is true.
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

// Returns the number of bytes that an element takes in memory. An element of a 4-bit type takes a
// whole byte. The size of Raw and Invalid is 0.
uint32_t GetDataTypeSize(DataType type);
inline uint32_t GetDataTypeBits(DataType type) { return 8 * GetDataTypeSize(type); }

// Returns the name of the base type, such as "Int8". It is empty for a value that isn't a type.
std::string_view GetBaseTypeName(DataType type);

// Returns the unquantised type called `name`, or Invalid if there is none. So "Int8-Symmetric",
// which operator<< prints, can't be parsed.
DataType ParseDataType(std::string_view name);

// Prints the name of the type, for example "Float32". For a quantised type, also prints the kind of
// quantisation, for example "UInt8-Asymmetric".
std::ostream& operator<<(std::ostream& os, DataType type);

}  // namespace quiren::qir

template <>
struct fmt::formatter<quiren::qir::DataType>
    : quiren::util::StreamFormatter<quiren::qir::DataType> {};
