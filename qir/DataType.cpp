#include "qir/DataType.h"

namespace quiren::qir {
namespace {

struct TypeInfo {
  std::string_view name;
  uint8_t size;
};

constexpr uint8_t kBaseTypesEnd = static_cast<uint8_t>(DataType::DLFloat16) + 1;

// Returns the name of an element type, and how many bytes an element takes. Both are the same for
// the plain type, the symmetric and the asymmetric one. A value that is no type has an empty name.
constexpr TypeInfo GetTypeInfo(DataType type) {
  switch (BaseType(type)) {
    case DataType::Invalid:
      return {"Invalid", 0};
    case DataType::Boolean:
      return {"Boolean", 1};
    case DataType::Raw:
      return {"Raw", 0};
    case DataType::Int4:
      return {"Int4", 1};
    case DataType::Int8:
      return {"Int8", 1};
    case DataType::Int12:
      return {"Int12", 2};
    case DataType::Int16:
      return {"Int16", 2};
    case DataType::Int32:
      return {"Int32", 4};
    case DataType::Int64:
      return {"Int64", 8};
    case DataType::UInt4:
      return {"UInt4", 1};
    case DataType::UInt8:
      return {"UInt8", 1};
    case DataType::UInt12:
      return {"UInt12", 2};
    case DataType::UInt16:
      return {"UInt16", 2};
    case DataType::UInt32:
      return {"UInt32", 4};
    case DataType::UInt64:
      return {"UInt64", 8};
    case DataType::Float16:
      return {"Float16", 2};
    case DataType::Float32:
      return {"Float32", 4};
    case DataType::Double:
      return {"Double", 8};
    case DataType::BFloat16:
      return {"BFloat16", 2};
    case DataType::DLFloat16:
      return {"DLFloat16", 2};
    default:
      return {"", 0};
  }
}

}  // namespace

uint32_t GetDataTypeSize(DataType type) { return GetTypeInfo(type).size; }

std::string_view GetBaseTypeName(DataType type) { return GetTypeInfo(type).name; }

DataType ParseDataType(std::string_view name) {
  // Some numbers, such as 3, don't stand for any type. GetBaseTypeName returns an empty name for
  // them, so the loop mustn't look for an empty `name`.
  for (uint8_t value = 0; value < kBaseTypesEnd && !name.empty(); ++value) {
    const auto type = static_cast<DataType>(value);
    if (GetBaseTypeName(type) == name) return type;
  }
  return DataType::Invalid;
}

std::ostream& operator<<(std::ostream& os, DataType type) {
  os << GetBaseTypeName(type);
  if (IsSymmetric(type)) os << "-Symmetric";
  if (IsAsymmetric(type)) os << "-Asymmetric";
  return os;
}

}  // namespace quiren::qir
