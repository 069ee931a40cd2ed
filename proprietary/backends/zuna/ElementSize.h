#pragma once

#include <optional>

#include "qir/DataType.h"

// How the accelerator's engines store and name element types.

namespace quiren::zuna {

// Returns how many bytes an element of a feature map takes on the accelerator, which stores its
// 32-bit floats in half precision.
inline uint32_t GetElementByteSize(qir::DataType type) {
  return type == qir::DataType::Float32 ? 2 : qir::GetDataTypeSize(type);
}

inline bool Is8Bit(qir::DataType type) {
  return BaseType(type) == qir::DataType::Int8 || BaseType(type) == qir::DataType::UInt8;
}

// The kinds of element types that commands distinguish. The values are the numbers that commands
// store. k16Bit also stands for Int32, and kHalf for Float32. kDLHalf stands for DLFloat16, which
// only ZUNA 3.0 supports.
enum class DataClass : uint8_t {
  kSymmetric8Bit = 0,
  k16Bit = 1,
  kAsymmetric8Bit = 2,
  kHalf = 3,
  kDLHalf = 5
};

// Returns std::nullopt for types that no command takes.
inline std::optional<DataClass> GetDataClass(qir::DataType type) {
  using qir::DataType;
  switch (BaseType(type)) {
    case DataType::Int8:
      return IsAsymmetric(type) ? DataClass::kAsymmetric8Bit : DataClass::kSymmetric8Bit;
    case DataType::UInt8:
      return DataClass::kAsymmetric8Bit;
    case DataType::Int16:
    case DataType::Int32:
      return DataClass::k16Bit;
    case DataType::Float16:
    case DataType::Float32:
      return DataClass::kHalf;
    case DataType::DLFloat16:
      return DataClass::kDLHalf;
    default:
      return std::nullopt;
  }
}

inline bool IsAsym8Bit(qir::DataType type) {
  return GetDataClass(type) == DataClass::kAsymmetric8Bit;
}

}  // namespace quiren::zuna
