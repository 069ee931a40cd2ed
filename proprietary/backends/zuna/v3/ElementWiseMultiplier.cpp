#include "proprietary/backends/zuna/v3/ElementWiseMultiplier.h"

namespace quiren::zuna::V3_0 {

using qir::DataType;

// Returns the hidden shift: by how many bits the element-wise engine shifts its results to the
// right in addition to the shift in the command. `isProduct` tells whether the results are products
// or squares. Returns std::nullopt if the engine can't compute with `type`.
std::optional<int32_t> GetElwHWHiddenShift(DataType type, bool isProduct) {
  // These shifts are built into the engine.
  constexpr int32_t kShiftOfProducts = 31, kShiftOf8Bit = 11, kShiftOf16And32Bit = 19;
  switch (BaseType(type)) {
    case DataType::Float16:
    case DataType::Float32:
    case DataType::DLFloat16:
      return 0;
    case DataType::Int8:
    case DataType::UInt8:
      return isProduct ? kShiftOfProducts : kShiftOf8Bit;
    case DataType::Int16:
    case DataType::Int32:
      return isProduct ? kShiftOfProducts : kShiftOf16And32Bit;
    default:
      return std::nullopt;
  }
}

// Adjusts a multiplier for products of two tensors. The engine can't multiply quantized products by
// 1, so the factor 1 becomes the next smaller one. For 8-bit data, the factor 0.5 gets a special
// form, see AdjustMultiplierForQuarterRange.
static QuantizedMultiplier AdjustForProducts(QuantizedMultiplier quantized, float factor,
                                             DataType type) {
  constexpr QuantizedMultiplier kLargestBelowOne = {INT32_MAX, 31};
  if (quantized.multiplier == 0 && qir::IsScaleEqual(factor, 1)) return kLargestBelowOne;
  const bool is8Bit = BaseType(type) == DataType::Int8 || BaseType(type) == DataType::UInt8;
  return is8Bit ? AdjustMultiplierForQuarterRange(factor, quantized) : quantized;
}

// Returns `factor` as an integer multiplier and a shift to the right, as the element-wise engine
// needs it. Both are 0 if the factor is 0 or too large, or if the engine can't compute with `type`.
QuantizedMultiplier GetElwMultiplierAndShifts(DataType type, float factor, bool isProduct) {
  const std::optional<int32_t> hiddenShift = GetElwHWHiddenShift(type, isProduct);
  if (!hiddenShift) return {};
  const QuantizedMultiplier quantized = QuantizeMultiplier(factor, *hiddenShift);
  return isProduct ? AdjustForProducts(quantized, factor, type) : quantized;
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
