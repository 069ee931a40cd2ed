#pragma once

#include "common/Arithmetic.h"
#include "qir/Float16.h"
#include "qir/Tensor.h"

namespace quiren::zuna {

// The elements of a constant, which may belong to a graph or to a module.
struct Elements {
  Elements() = default;
  Elements(qir::DataType elementType, llvm::ArrayRef<uint8_t> elementBytes)
      : type(elementType), bytes(elementBytes) {}
  // Nothing when the data isn't there or too short.
  Elements(const qir::Constant& constant) : type(constant.shape.type) {  // NOLINT: converts
    const std::optional<uint64_t> size = constant.shape.GetByteSize64();
    if (!constant.data || !size || *size > constant.size) return;
    bytes = {static_cast<const uint8_t*>(constant.data), static_cast<size_t>(*size)};
  }

  qir::DataType type = qir::DataType::Invalid;
  llvm::ArrayRef<uint8_t> bytes;
};

// Calls function(values) with the elements in their own type, and not at all for types that no
// constant of a command has.
template <typename Function>
void WithElements(const Elements& elements, Function function) {
  const auto call = [&]<typename T>(T) {
    function(llvm::ArrayRef<T>(reinterpret_cast<const T*>(elements.bytes.data()),
                               elements.bytes.size() / sizeof(T)));
  };
  switch (qir::BaseType(elements.type)) {
    case qir::DataType::Int8:
      return call(int8_t());
    case qir::DataType::Int16:
      return call(int16_t());
    case qir::DataType::Int32:
      return call(int32_t());
    case qir::DataType::UInt8:
      return call(uint8_t());
    case qir::DataType::Float16:
    case qir::DataType::DLFloat16:  // kept in the same bits
      return call(Float16());
    case qir::DataType::Float32:
      return call(float());
    default:
      return;
  }
}

// Floats lose their fraction.
template <typename T>
int32_t ToInteger(T value) {
  if constexpr (std::is_integral_v<T>) {
    return value;
  } else {
    return SaturatingCast<int32_t>(static_cast<float>(value));
  }
}

}  // namespace quiren::zuna
