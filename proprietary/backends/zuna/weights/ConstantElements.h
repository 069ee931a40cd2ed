#pragma once

#include "common/Arithmetic.h"
#include "qir/Float16.h"
#include "qir/Tensor.h"

namespace quiren::zuna {

// The elements of a constant. Their bytes must outlive this view. Normally, the bytes live as long
// as the context of the graph (ZUNA 1.5 to 2.1) or the MLIR context (ZUNA 3.0).
struct Elements {
  Elements() = default;
  Elements(qir::DataType elementType, llvm::ArrayRef<uint8_t> elementBytes)
      : type(elementType), bytes(elementBytes) {}
  // The view is empty if the constant has less data than its shape needs, or a dynamic extent.
  Elements(const qir::Constant& constant) : type(constant.shape.type) {  // NOLINT: converts
    const std::optional<uint64_t> size = constant.shape.GetByteSize64();
    if (!constant.data || !size || *size > constant.size) return;
    bytes = {static_cast<const uint8_t*>(constant.data), static_cast<size_t>(*size)};
  }

  qir::DataType type = qir::DataType::Invalid;
  llvm::ArrayRef<uint8_t> bytes;
};

// Calls function(values), where `values` is an array of the elements in their own C++ type. Doesn't
// call it for element types that the `switch` below leaves out.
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

// Converts an element to an integer. Floats lose their fraction.
template <typename T>
int32_t ToInteger(T value) {
  if constexpr (std::is_integral_v<T>) {
    return value;
  } else {
    return SaturatingCast<int32_t>(static_cast<float>(value));
  }
}

}  // namespace quiren::zuna
