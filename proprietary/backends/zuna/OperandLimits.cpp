#include "proprietary/backends/zuna/OperandLimits.h"

#include <cmath>
#include <limits>

#include "common/Log.h"
#include "qir/Float16.h"

namespace quiren::zuna {
namespace {

using qir::DataType;
using qir::Dimensions;

// Returns whether no value satisfies `isZero`, and warns if one does.
template <typename T>
bool CheckNoZero(llvm::ArrayRef<T> values, llvm::function_ref<bool(T)> isZero) {
  if (llvm::none_of(values, isZero)) return true;
  LogWarning("Detect divide constant zero");
  return false;
}

// Returns whether the reciprocals of a constant divisor can be stored like the divisor itself: in
// elements of type T, with the same scale and zero point. The accelerator can't divide, and
// multiplies by these reciprocals instead. Warns if one doesn't fit, or if the divisor contains 0.
template <typename T>
bool CheckReciprocals(const qir::Constant& divisor) {
  const double scale = divisor.shape.GetScale();
  const int32_t zeroPoint = divisor.shape.GetZeroPoint();
  // An integer stands for the number (stored - zeroPoint) * scale.
  const auto isReciprocalInRange = [&](T stored) {
    const double divisorValue = (stored - zeroPoint) * scale;
    const double reciprocal = 1 / divisorValue;
    const double storedReciprocal = std::round(reciprocal / scale) + zeroPoint;
    return storedReciprocal >= std::numeric_limits<T>::min() &&
           storedReciprocal <= std::numeric_limits<T>::max();
  };

  const auto values = divisor.GetValues<T>();
  const auto isZero = [&](T stored) { return stored == zeroPoint; };
  if (!CheckNoZero<T>(values, isZero)) return false;
  if (llvm::all_of(values, isReciprocalInRange)) return true;
  LogWarning(
      "Currently, only support quantized constant with its RCP being within the range that its "
      "data type can represent, for keeping model precision.");
  return false;
}

}  // namespace

// Returns whether a command can hold the extents of this reshape, each of them in 16 bits. If the
// batch changes, or is larger than `batchLimit`, the command counts the rows of all images
// together, and their number must fit into 16 bits, too.
bool IsReshapeDimensionSupported(const qir::Layer& layer, uint32_t batchLimit) {
  constexpr uint64_t kMaxExtent = 65535;
  const auto input = TryNormalizeTo4D(layer.GetInput(0)->shape);
  const auto output = TryNormalizeTo4D(layer.GetOutput()->shape);
  if (!input || !output) return false;
  const auto isTooLarge = [](uint32_t extent) { return extent > kMaxExtent; };
  if (llvm::any_of(*input, isTooLarge) || llvm::any_of(*output, isTooLarge)) {
    LogWarning("One of dimension exceeds {}", kMaxExtent);
    return false;
  }

  const uint64_t inputBatch = (*input)[Dimensions::N], outputBatch = (*output)[Dimensions::N];
  const bool countsRowsPerImage = inputBatch == outputBatch && inputBatch <= batchLimit;
  if (countsRowsPerImage) return true;

  // Otherwise, the rows of all images are counted together.
  const uint64_t inputRows = inputBatch * (*input)[Dimensions::H];
  const uint64_t outputRows = outputBatch * (*output)[Dimensions::H];
  return inputRows <= kMaxExtent && outputRows <= kMaxExtent;
}

// Returns whether the accelerator can divide by the layer's second operand. It multiplies by
// reciprocals, so each element of a constant divisor must have one. The elements of other divisors
// aren't known yet.
bool IsDivisorSupported(const qir::ElementWiseBase& layer) {
  const qir::Constant* divisor = AsConstant(layer.GetSecondInput());
  if (!divisor) return true;
  switch (divisor->shape.type) {
    case DataType::Float32:
      return CheckNoZero<float>(divisor->GetValues<float>(),
                                [](float value) { return value == 0; });
    case DataType::Float16:
      // The smallest numbers count as 0, too: their reciprocals are infinite in half precision.
      return CheckNoZero<uint16_t>(divisor->GetValues<uint16_t>(), [](uint16_t bits) {
        return std::isinf(static_cast<float>(Float16(1 / Float16::ToFloat(bits))));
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
