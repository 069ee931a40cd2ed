#pragma once

#include "common/Arithmetic.h"
#include "qir/Float16.h"
#include "qir/Tensor.h"

namespace quiren::zuna::V1_X {

// Calls function(values) with the elements in their own type, and not at all for types that no
// constant of a command has.
template <typename Function>
void WithElements(const qir::Constant& constant, Function function) {
  switch (qir::BaseType(constant.shape.type)) {
    case qir::DataType::Int8:
      return function(constant.GetValues<int8_t>());
    case qir::DataType::Int16:
      return function(constant.GetValues<int16_t>());
    case qir::DataType::Int32:
      return function(constant.GetValues<int32_t>());
    case qir::DataType::UInt8:
      return function(constant.GetValues<uint8_t>());
    case qir::DataType::Float16:
      return function(constant.GetValues<Float16>());
    case qir::DataType::Float32:
      return function(constant.GetValues<float>());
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

}  // namespace quiren::zuna::V1_X
