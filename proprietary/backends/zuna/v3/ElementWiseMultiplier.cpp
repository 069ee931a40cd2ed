#include "proprietary/backends/zuna/v3/ElementWiseMultiplier.h"

namespace quiren::zuna::V3_0 {

using qir::DataType;

// Returns the hidden shift: by how many bits the element-wise engine shifts its results to the
// right in addition to the shift in its command. `isProduct` tells whether the results are products
// of two tensors, which it shifts further. Returns std::nullopt if the engine can't compute with
// `type`.
std::optional<int32_t> GetElwHWHiddenShift(DataType type, bool isProduct) {
  switch (BaseType(type)) {
    case DataType::Float16:
    case DataType::Float32:
    case DataType::DLFloat16:
      return 0;
    case DataType::Int8:
    case DataType::UInt8:
      return isProduct ? 31 : 11;
    case DataType::Int16:
    case DataType::Int32:
      return isProduct ? 31 : 19;
    default:
      return std::nullopt;
  }
}

// The element-wise engine multiplies quantized numbers by `factor` to convert them to the scale of
// the result. Returns this factor as the engine needs it: as an integer multiplier and a shift to
// the right. Both are 0 if the factor is 0 or too large, or if the engine can't compute with
// `type`. `isProduct` tells whether the numbers are products of two tensors.
QuantizedMultiplier GetElwMultiplierAndShifts(DataType type, float factor, bool isProduct) {
  // The engine always shifts by `hiddenShift` bits, so the whole shift can't be smaller.
  const std::optional<int32_t> hiddenShift = GetElwHWHiddenShift(type, isProduct);
  if (!hiddenShift) return {};
  const QuantizedMultiplier quantized = QuantizeMultiplier(factor, *hiddenShift);

  // The engine can't multiply products by 1 or more. If the factor is 1, or so close to it that
  // IsScaleEqual returns true, the largest factor below 1 takes its place.
  constexpr QuantizedMultiplier kLargestBelowOne = {INT32_MAX, 31};
  if (quantized.multiplier == 0 && qir::IsScaleEqual(factor, 1)) return kLargestBelowOne;

  // For products of 8-bit numbers, a factor of 0.5 isn't 2^30 with a shift of 31, but the largest
  // multiplier with a shift of 32.
  const bool is8Bit = BaseType(type) == DataType::Int8 || BaseType(type) == DataType::UInt8;
  return isProduct && is8Bit ? AdjustMultiplierForQuarterRange(factor, quantized) : quantized;
}

// The engine multiplies the quantized numbers of two tensors, and must then convert the product to
// the scale of the result. Returns whether it can do that.
bool IsElwRequantRepresentable(const qir::Shape& first, const qir::Shape& result,
                               const qir::Shape& second) {
  constexpr int32_t kShiftLimit = 32;  // the command has five bits for the rest of the shift
  const std::optional<int32_t> hiddenShift = GetElwHWHiddenShift(result.type, /*isProduct=*/true);
  const float factor = first.GetScale() * second.GetScale() / result.GetScale();
  const QuantizedMultiplier quantized =
      GetElwMultiplierAndShifts(result.type, factor, /*isProduct=*/true);
  return quantized.multiplier != 0 && quantized.shift - *hiddenShift < kShiftLimit;
}

}  // namespace quiren::zuna::V3_0
