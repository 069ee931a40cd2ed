#include "proprietary/backends/zuna/v3/ElementWiseMultiplier.h"

namespace quiren::zuna::V3_0 {

using qir::DataType;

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

QuantizedMultiplier GetElwMultiplierAndShifts(DataType type, float factor, bool isProduct) {
  const std::optional<int32_t> hiddenShift = GetElwHWHiddenShift(type, isProduct);
  if (!hiddenShift) return {};
  const QuantizedMultiplier quantized = QuantizeMultiplier(factor, *hiddenShift);
  // Products can't be rescaled by 1 or more. The largest possible factor stands for 1, and for
  // factors that are so close to 1 that IsScaleEqual returns true.
  if (quantized.multiplier == 0 && qir::IsScaleEqual(factor, 1)) return {INT32_MAX, 31};
  const bool is8Bit = BaseType(type) == DataType::Int8 || BaseType(type) == DataType::UInt8;
  return isProduct && is8Bit ? AdjustMultiplierForQuarterRange(factor, quantized) : quantized;
}

bool IsElwRequantRepresentable(const qir::Shape& first, const qir::Shape& result,
                               const qir::Shape& second) {
  constexpr int32_t kShiftLimit = 32;  // the command has five bits for the shift
  const std::optional<int32_t> hiddenShift = GetElwHWHiddenShift(result.type, /*isProduct=*/true);
  const float factor = first.GetScale() * second.GetScale() / result.GetScale();
  const QuantizedMultiplier quantized =
      GetElwMultiplierAndShifts(result.type, factor, /*isProduct=*/true);
  return quantized.multiplier != 0 && quantized.shift - *hiddenShift < kShiftLimit;
}

}  // namespace quiren::zuna::V3_0
