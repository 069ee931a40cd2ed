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
  // A factor of 1, or what scales that count as equal make of it: the largest one is as good.
  if (quantized.multiplier == 0 && qir::IsScaleEqual(factor, 1)) return {INT32_MAX, 31};
  const bool isByte = BaseType(type) == DataType::Int8 || BaseType(type) == DataType::UInt8;
  return isProduct && isByte ? AdjustMultiplierForQuarterRange(factor, quantized) : quantized;
}

bool IsElwRequantRepresentable(const qir::Shape& first, const qir::Shape& result,
                               const qir::Shape& second) {
  const std::optional<int32_t> hiddenShift = GetElwHWHiddenShift(result.type, true);
  const float factor = first.GetScale() * second.GetScale() / result.GetScale();
  const QuantizedMultiplier quantized = GetElwMultiplierAndShifts(result.type, factor, true);
  return quantized.multiplier != 0 && quantized.shift - *hiddenShift < 32;
}

}  // namespace quiren::zuna::V3_0
