#include "qir/Numbers.h"

#include <cmath>

#include "qir/Float16.h"

namespace quiren::qir {
namespace {

// Calls `function` with a value of the C++ type that holds an element of `type`, such as int8_t{}
// for Int8. So one generic lambda can handle the elements of every type. Returns what `function`
// returns, or false if there is no such C++ type here.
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

// Converts a number to the integer that is stored for it in a quantised tensor, where an integer
// stands for `scale * (integer - zeroPoint)`. Rounds to the nearest one. Numbers out of range
// become the lowest or highest value of the integer type T, and a NaN becomes the lowest.
template <typename T>
T Quantize(float number, float scale, int32_t zeroPoint) {
  constexpr double lowest = std::numeric_limits<T>::min();
  constexpr double highest = std::numeric_limits<T>::max();
  const double steps = std::round(number / scale);
  const double element = steps + zeroPoint;
  return element >= lowest ? std::min(element, highest) : lowest;
}

}  // namespace

// Returns the numbers that the constant's elements stand for, so that passes can compute with them.
// Returns std::nullopt if the constant has no data, or elements of a type that isn't supported.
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
      // There is one scale for all elements, or one for each channel. Channels are the last axis,
      // so they take turns.
      numbers[i] = (numbers[i] - zeroPoints[i % zeroPoints.size()]) * scales[i % scales.size()];
    }
    return !numbers.empty();
  });
  return hasNumbers ? std::optional(std::move(numbers)) : std::nullopt;
}

// Returns a constant of this shape whose elements stand for `numbers`. If there is a single number,
// it is used for all elements. Returns nullptr if an extent is dynamic or the element type isn't
// supported.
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
        // Channels are the last axis, so their scales and zero points take turns.
        elements[i] =
            Quantize<T>(number, scales[i % scales.size()], zeroPoints[i % zeroPoints.size()]);
      } else {
        elements[i] = T(number);
      }
    }
    data = elements.data();
    return true;  // CallWithElementType needs a result, but it isn't used here
  });

  // If the element type isn't supported, `data` is still nullptr, and so is the constant.
  return context.CreateConstant(shape, data);
}

}  // namespace quiren::qir
