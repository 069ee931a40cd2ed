/*
 * Compares, copies and slices the quantisation of shapes, and computes their size in bytes. A
 * QuantInfo holds one scale and one zero point itself, and only refers to arrays if there are
 * several, so these arrays must outlive it. Scales are compared with a tolerance, zero points
 * exactly.
 */
#include "qir/Shape.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace quiren::qir {
namespace {

template <typename T>
bool HasVaryingValues(llvm::ArrayRef<T> values) {
  // For an empty array the lambda never runs, so `values[0]` isn't read.
  return std::any_of(values.begin(), values.end(), [&](T value) { return value != values[0]; });
}

}  // namespace

bool IsScaleEqual(float a, float b) {
  constexpr float kTolerance = 5 * std::numeric_limits<float>::epsilon();
  const float difference = std::abs(a - b);
  // The first test accepts two zeros, for which the second would be 0 < 0. The second is relative:
  // for scales near 0.5 the limit is about 6e-7, so 0.5000002 equals 0.5 but 0.500001 doesn't.
  return difference < std::numeric_limits<float>::min() ||
         difference < kTolerance * std::abs(a + b);
}

QuantInfo::QuantInfo(llvm::ArrayRef<float> scales, llvm::ArrayRef<int32_t> zeroPoints) {
  if (!scales.empty()) scale_ = scales[0];
  if (!zeroPoints.empty()) zeroPoint_ = zeroPoints[0];
  if (scales.size() > 1) manyScales_ = scales;
  if (zeroPoints.size() > 1) manyZeroPoints_ = zeroPoints;
}

void QuantInfo::CopyWithInlineFirstValues(const QuantInfo& other) {
  // `other` may be this object. So read its first scale and its first zero point before any member
  // changes.
  const float scale = other.GetScale();
  const int32_t zeroPoint = other.GetZeroPoint();
  // An array that repeats one value is dropped, since `scale_` says the same: {0.5, 0.5} becomes
  // just 0.5.
  manyScales_ = other.HasVaryingScales() ? other.manyScales_ : llvm::ArrayRef<float>();
  manyZeroPoints_ = other.HasVaryingOffsets() ? other.manyZeroPoints_ : llvm::ArrayRef<int32_t>();
  scale_ = scale;
  zeroPoint_ = zeroPoint;
}

bool QuantInfo::HasVaryingScales() const { return HasVaryingValues(manyScales_); }
bool QuantInfo::HasVaryingOffsets() const { return HasVaryingValues(manyZeroPoints_); }

bool operator==(const QuantInfo& a, const QuantInfo& b) {
  if (&a == &b) return true;
  const auto aScales = a.GetScales(), bScales = b.GetScales();
  // The lengths must match too, so one scale differs from a list that repeats it.
  return a.GetZeroPoints() == b.GetZeroPoints() &&
         std::equal(aScales.begin(), aScales.end(), bScales.begin(), bScales.end(), IsScaleEqual);
}

std::optional<uint64_t> BasicShape::GetByteSize64() const {
  const auto count = GetNumElements64();
  uint64_t size;
  // There is no size if the element count is unknown or the product exceeds 64 bits.
  if (!count || __builtin_mul_overflow(*count, uint64_t{GetDataTypeSize(type)}, &size)) {
    return std::nullopt;
  }
  return size;
}

QuantInfo Shape::ForChannels(uint32_t first, uint32_t count) const {
  if (!IsQuantized()) return QuantInfo();
  auto scales = quant.GetScales();
  auto zeroPoints = quant.GetZeroPoints();
  // A single scale applies to all channels and stays. Otherwise `first` = 2 and `count` = 3 select
  // the scales 2, 3 and 4, which must exist.
  if (scales.size() > 1) scales = scales.slice(first, count);
  if (zeroPoints.size() > 1) zeroPoints = zeroPoints.slice(first, count);
  return QuantInfo(scales, zeroPoints);
}

bool operator==(const Shape& a, const Shape& b) {
  return &a == &b || (a.dims() == b.dims() && a.type == b.type && a.quant == b.quant);
}

bool HasSameQuantization(const Shape& a, const Shape& b) {
  // A shape that isn't quantised matches any other, whatever its type.
  if (!a.IsQuantized() || !b.IsQuantized()) return true;
  return a.type == b.type && IsScaleEqual(a.GetScale(), b.GetScale()) &&
         a.GetZeroPoint() == b.GetZeroPoint();
}

Shape NormalizeTypeTo4D(const Shape& shape) {
  Shape result = shape;
  result.SetDimensions(NormalizeTo4D(shape));
  return result;
}

}  // namespace quiren::qir
