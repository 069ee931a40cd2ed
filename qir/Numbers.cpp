#include "qir/Numbers.h"

#include <cmath>

#include "qir/Float16.h"

namespace quiren::qir {
namespace {

// Calls `function` with a value of the C++ type that holds an element, so that it can be a template
// for all of them. Returns what the function does, or false for a type that isn't supported.
template <typename F>
bool CallWithElementType(DataType type, F function) {
  switch (BaseType(type)) {
    case DataType::Int8:
      return function(int8_t{});
    case DataType::UInt8:
      return function(uint8_t{});
    case DataType::Int16:
      return function(int16_t{});
    case DataType::UInt16:
      return function(uint16_t{});
    case DataType::Int32:
      return function(int32_t{});
    case DataType::Float16:
    case DataType::DLFloat16:  // stored like Float16
      return function(Float16{});
    case DataType::Float32:
      return function(float{});
    default:
      return false;
  }
}

}  // namespace

std::optional<std::vector<float>> ReadNumbers(const Constant& constant) {
  const Shape& shape = constant.shape;
  const auto scales = shape.quant.GetScales();
  const auto zeroPoints = shape.quant.GetZeroPoints();
  std::vector<float> numbers;
  const bool hasNumbers = CallWithElementType(shape.type, [&]<typename T>(T) {
    for (const T value : constant.GetValues<T>()) {
      const size_t i = numbers.size();
      numbers.push_back(static_cast<float>(value));
      if (!shape.IsQuantized()) continue;
      numbers[i] = (numbers[i] - zeroPoints[i % zeroPoints.size()]) * scales[i % scales.size()];
    }
    return !numbers.empty();
  });
  return hasNumbers ? std::optional(std::move(numbers)) : std::nullopt;
}

Constant* WriteNumbers(Context& context, const Shape& shape, llvm::ArrayRef<float> numbers) {
  if (shape.IsDynamic()) return nullptr;
  const auto scales = shape.quant.GetScales();
  const auto zeroPoints = shape.quant.GetZeroPoints();
  const void* data = nullptr;
  CallWithElementType(shape.type, [&]<typename T>(T) {
    auto elements = context.AllocateArray<T>(shape.GetNumElements());
    for (size_t i = 0; i < elements.size(); ++i) {
      const float number = numbers[numbers.size() == 1 ? 0 : i];
      if constexpr (std::is_integral_v<T>) {
        const double steps = std::round(number / scales[i % scales.size()]);
        const double element = steps + zeroPoints[i % zeroPoints.size()];
        const double lowest = std::numeric_limits<T>::min();
        const double highest = std::numeric_limits<T>::max();
        elements[i] = element >= lowest ? std::min(element, highest) : lowest;  // lowest for a NaN
      } else {
        elements[i] = T(number);
      }
    }
    data = elements.data();
    return true;
  });
  return context.CreateConstant(shape, data);
}

}  // namespace quiren::qir
