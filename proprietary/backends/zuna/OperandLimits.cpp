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

// Returns whether a divisor of 32-bit floats doesn't contain 0, and warns if it does.
bool HasNoZero(const qir::Constant& divisor) {
  return CheckNoZero<float>(divisor.GetValues<float>(), [](float number) { return number == 0; });
}

// Returns whether half precision can hold the reciprocals of a divisor in half precision, and warns
// if not. The reciprocals of 0 and of the smallest numbers are infinite.
bool CanHalfPrecisionHoldReciprocals(const qir::Constant& divisor) {
  const auto hasInfiniteReciprocal = [](uint16_t half) {
    const Float16 reciprocal(1 / Float16::ToFloat(half));
    return std::isinf(static_cast<float>(reciprocal));
  };
  return CheckNoZero<uint16_t>(divisor.GetValues<uint16_t>(), hasInfiniteReciprocal);
}

// Returns whether the reciprocals of a quantised divisor can be stored like the divisor itself: in
// integers of type T, with the same scale and zero point. Warns if one doesn't fit, or if the
// divisor contains 0.
template <typename T>
bool CanIntegersHoldReciprocals(const qir::Constant& divisor) {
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

constexpr uint64_t kMaxExtent = 65535;  // a command has 16 bits for each

static bool HasTooLargeExtent(const Dimensions& dims) {
  return llvm::any_of(dims, [](uint32_t extent) { return extent > kMaxExtent; });
}

// Returns how many rows the images of a batch have together.
static uint64_t CountRows(const Dimensions& images) {
  return uint64_t{images[Dimensions::N]} * images[Dimensions::H];
}

// Returns whether the extents of this reshape fit into its command, which has 16 bits for each.
// A batch is treated as a single high image, whose height must also fit, if it has more than
// `batchLimit` images or if the reshape changes the number of images.
bool IsReshapeDimensionSupported(const qir::Layer& layer, uint32_t batchLimit) {
  const auto input = TryNormalizeTo4D(layer.GetInput(0)->shape);
  const auto output = TryNormalizeTo4D(layer.GetOutput()->shape);
  if (!input || !output) return false;
  if (HasTooLargeExtent(*input) || HasTooLargeExtent(*output)) {
    LogWarning("One of dimension exceeds {}", kMaxExtent);
    return false;
  }

  const uint32_t batch = (*input)[Dimensions::N];
  const bool keepsBatch = batch == (*output)[Dimensions::N];
  if (keepsBatch && batch <= batchLimit) return true;

  // If the reshape changes the number of images, or if there are more than `batchLimit`, the batch
  // is treated as a single high image with the rows of all images.
  return CountRows(*input) <= kMaxExtent && CountRows(*output) <= kMaxExtent;
}

// Returns whether the accelerator can divide by the layer's second operand. It multiplies by
// reciprocals instead, so a constant divisor can't contain 0. If the divisor is quantised or in
// half precision, its own type must also be able to hold the reciprocals.
bool IsDivisorSupported(const qir::ElementWiseBase& layer) {
  const qir::Constant* divisor = AsConstant(layer.GetSecondInput());
  if (!divisor) return true;  // its numbers are only known when the network runs

  switch (divisor->shape.type) {
    case DataType::Float32:
      return HasNoZero(*divisor);
    case DataType::Float16:
      return CanHalfPrecisionHoldReciprocals(*divisor);
    case DataType::Int8Symmetric:
    case DataType::Int8Asymmetric:
      return CanIntegersHoldReciprocals<int8_t>(*divisor);
    case DataType::UInt8Asymmetric:
      return CanIntegersHoldReciprocals<uint8_t>(*divisor);
    case DataType::Int16Symmetric:
      return CanIntegersHoldReciprocals<int16_t>(*divisor);
    default:
      return true;  // there is no rule for other types, such as Int32
  }
}

}  // namespace quiren::zuna
