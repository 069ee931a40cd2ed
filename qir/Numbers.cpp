#include "qir/Numbers.h"

#include <cmath>

#include "qir/Float16.h"

namespace quiren::qir {
namespace {

// Calls `function` with a value of the C++ type that holds an element of `type`, such as int8_t{}
// for Int8. So one generic lambda can handle the elements of every type. Returns what `function`
// returns, or an empty vector or nullptr if `type` isn't supported.
template <typename F>
auto CallWithElementType(DataType type, F function) -> decltype(function(int8_t{})) {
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
      return {};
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

// Returns the numbers that the elements of a constant stand for, or none if it has no data. T is
// the type of its elements.
template <typename T>
std::vector<float> ConvertElementsToNumbers(const Constant& constant) {
  const auto elements = constant.GetValues<T>();
  std::vector<float> numbers(elements.size());
  for (size_t i = 0; i < elements.size(); ++i) numbers[i] = static_cast<float>(elements[i]);
  if (!constant.shape.IsQuantized()) return numbers;

  // There is one scale for all elements, or one for each channel. The channels must be the last
  // axis: with 3 channels, for example, elements 0, 3 and 6 use the first scale. The same is true
  // for zero points.
  const auto scales = constant.shape.quant.GetScales();
  const auto zeroPoints = constant.shape.quant.GetZeroPoints();
  for (size_t i = 0; i < numbers.size(); ++i) {
    numbers[i] = (numbers[i] - zeroPoints[i % zeroPoints.size()]) * scales[i % scales.size()];
  }
  return numbers;
}

// Converts `numbers` to the elements of a constant of this shape, and returns an array of them. If
// T, the type of the elements, is an integer, the numbers are quantised. If there is a single
// number, it is used for all elements.
template <typename T>
const void* ConvertNumbersToElements(Context& context, const Shape& shape,
                                     llvm::ArrayRef<float> numbers) {
  // There is one scale for all elements, or one for each channel. The channels must be the last
  // axis: with 3 channels, for example, elements 0, 3 and 6 use the first scale. The same is true
  // for zero points.
  const auto scales = shape.quant.GetScales();
  const auto zeroPoints = shape.quant.GetZeroPoints();
  auto elements = context.AllocateArray<T>(shape.GetNumElements());
  for (size_t i = 0; i < elements.size(); ++i) {
    const float number = numbers[numbers.size() == 1 ? 0 : i];
    if constexpr (std::is_integral_v<T>) {
      const float scale = scales[i % scales.size()];
      const int32_t zeroPoint = zeroPoints[i % zeroPoints.size()];
      elements[i] = Quantize<T>(number, scale, zeroPoint);
    } else {
      elements[i] = T(number);
    }
  }
  return elements.data();
}

}  // namespace

// Returns the numbers that the constant's elements stand for. Channels with scales of their own
// must be the last axis. Returns std::nullopt if data is missing or the type isn't supported.
std::optional<std::vector<float>> ReadNumbers(const Constant& constant) {
  std::vector<float> numbers = CallWithElementType(
      constant.shape.type, [&]<typename T>(T) { return ConvertElementsToNumbers<T>(constant); });
  if (numbers.empty()) return std::nullopt;
  return numbers;
}

// Returns a constant of this shape whose elements stand for `numbers`. If there is a single number,
// it is used for all elements. Returns nullptr if an extent is dynamic or the element type isn't
// supported.
Constant* WriteNumbers(Context& context, const Shape& shape, llvm::ArrayRef<float> numbers) {
  if (shape.IsDynamic()) return nullptr;

  // `data` is nullptr if the type isn't supported. Then CreateConstant returns nullptr, too.
  const void* data = CallWithElementType(shape.type, [&]<typename T>(T) {
    return ConvertNumbersToElements<T>(context, shape, numbers);
  });
  return context.CreateConstant(shape, data);
}

}  // namespace quiren::qir
