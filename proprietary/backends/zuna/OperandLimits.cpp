#include "proprietary/backends/zuna/OperandLimits.h"

#include <cmath>
#include <limits>

#include "common/Log.h"
#include "qir/Float16.h"

namespace quiren::zuna {
namespace {

using qir::DataType;
using qir::Dimensions;

template <typename T>
bool CheckNoZero(llvm::ArrayRef<T> values, llvm::function_ref<bool(T)> isZero) {
  if (llvm::none_of(values, isZero)) return true;
  LogWarning("Detect divide constant zero");
  return false;
}

template <typename T>
bool CheckReciprocals(const qir::Constant& divisor) {
  const double scale = divisor.shape.GetScale();
  const int32_t zeroPoint = divisor.shape.GetZeroPoint();
  const auto hasReciprocal = [&](T value) {
    const double quantized = std::round(1 / ((value - zeroPoint) * scale) / scale) + zeroPoint;
    return quantized >= std::numeric_limits<T>::min() && quantized <= std::numeric_limits<T>::max();
  };
  const auto values = divisor.GetValues<T>();
  if (!CheckNoZero<T>(values, [&](T value) { return value == zeroPoint; })) return false;
  if (llvm::all_of(values, hasReciprocal)) return true;
  LogWarning(
      "Currently, only support quantized constant with its RCP being within the range that its "
      "data type can represent, for keeping model precision.");
  return false;
}

}  // namespace

bool IsReshapeDimensionSupported(const qir::Layer& layer, uint32_t batchLimit) {
  constexpr uint64_t kLargest = 65535;
  const auto input = TryNormalizeTo4D(layer.GetInput(0)->shape);
  const auto output = TryNormalizeTo4D(layer.GetOutput()->shape);
  if (!input || !output) return false;
  const auto isTooLarge = [](uint32_t extent) { return extent > kLargest; };
  if (llvm::any_of(*input, isTooLarge) || llvm::any_of(*output, isTooLarge)) {
    LogWarning("One of dimension exceeds {}", kLargest);
    return false;
  }
  const uint64_t batch = (*input)[Dimensions::N], newBatch = (*output)[Dimensions::N];
  return (batch == newBatch && batch <= batchLimit) ||
         (batch * (*input)[Dimensions::H] <= kLargest &&
          newBatch * (*output)[Dimensions::H] <= kLargest);
}

bool IsDivisorSupported(const qir::ElementWiseBase& layer) {
  const qir::Constant* divisor = AsConstant(layer.GetSecondInput());
  if (!divisor) return true;
  switch (divisor->shape.type) {
    case DataType::Float32:
      return CheckNoZero<float>(divisor->GetValues<float>(),
                                [](float value) { return value == 0; });
    case DataType::Float16:
      // As good as 0 is what has an infinite reciprocal.
      return CheckNoZero<uint16_t>(divisor->GetValues<uint16_t>(), [](uint16_t half) {
        return std::isinf(static_cast<float>(Float16(1 / Float16::ToFloat(half))));
      });
    case DataType::Int8Symmetric:
    case DataType::Int8Asymmetric:
      return CheckReciprocals<int8_t>(*divisor);
    case DataType::UInt8Asymmetric:
      return CheckReciprocals<uint8_t>(*divisor);
    case DataType::Int16Symmetric:
      return CheckReciprocals<int16_t>(*divisor);
    default:
      return true;
  }
}

}  // namespace quiren::zuna
