#pragma once

#include "qir/DataType.h"
#include "qir/Dimensions.h"

namespace quiren::qir {

// Scales and zero points, one of each or one a channel. Arrays of two and more belong to someone
// else, who keeps them longer than every copy: the context's arena or a constant.
//
// A copy is per-tensor when all values of the source are equal.
class QuantInfo {
 public:
  QuantInfo() = default;
  explicit QuantInfo(float scale, int32_t zeroPoint = 0) : scale_(scale), zeroPoint_(zeroPoint) {}
  QuantInfo(llvm::ArrayRef<float> scales, llvm::ArrayRef<int32_t> zeroPoints);
  QuantInfo(const QuantInfo& other) { CopyWithInlineFirstValues(other); }
  QuantInfo& operator=(const QuantInfo& other) {
    CopyWithInlineFirstValues(other);
    return *this;
  }

  llvm::ArrayRef<float> GetScales() const {
    return manyScales_.empty() ? llvm::ArrayRef<float>(scale_) : manyScales_;
  }
  llvm::ArrayRef<int32_t> GetZeroPoints() const {
    return manyZeroPoints_.empty() ? llvm::ArrayRef<int32_t>(zeroPoint_) : manyZeroPoints_;
  }
  float GetScale() const { return GetScales()[0]; }
  int32_t GetZeroPoint() const { return GetZeroPoints()[0]; }

  bool HasVaryingScales() const;
  bool HasVaryingOffsets() const;

  // Zero points must be equal, scales within the tolerance of IsScaleEqual.
  friend bool operator==(const QuantInfo& a, const QuantInfo& b);

 private:
  void CopyWithInlineFirstValues(const QuantInfo& other);

  llvm::ArrayRef<float> manyScales_;        // empty when there is one
  llvm::ArrayRef<int32_t> manyZeroPoints_;  // likewise
  float scale_ = 1.0f;
  int32_t zeroPoint_ = 0;
};

// Equal but for five float epsilons of their sum.
bool IsScaleEqual(float a, float b);

// Extents and element type.
class BasicShape : public Dimensions {
 public:
  BasicShape() = default;
  BasicShape(DataType dataType, const Dimensions& dims) : Dimensions(dims), type(dataType) {}

  const Dimensions& dims() const { return *this; }
  void SetDimensions(const Dimensions& dims) { Dimensions::operator=(dims); }

  // Wraps at 32 bits; GetByteSize64 answers nothing for an unknown extent or an overflow.
  uint32_t GetByteSize() const { return GetNumElements() * GetDataTypeSize(type); }
  std::optional<uint64_t> GetByteSize64() const;

  bool IsQuantized() const { return qir::IsQuantized(type); }

  DataType type = DataType::Invalid;
};

// What a tensor is: extents, element type and quantisation. Equality has QuantInfo's tolerance.
class Shape : public BasicShape {
 public:
  Shape() = default;
  Shape(DataType dataType, const Dimensions& dims, const QuantInfo& quantInfo = QuantInfo())
      : BasicShape(dataType, dims), quant(quantInfo) {}
  Shape(DataType dataType, const Dimensions& dims, float scale, int32_t zeroPoint = 0)
      : Shape(dataType, dims, QuantInfo(scale, zeroPoint)) {}

  float GetScale() const { return quant.GetScale(); }
  int32_t GetZeroPoint() const { return quant.GetZeroPoint(); }

  // Only the scales decide.
  bool IsPerChannelQuantized() const { return IsQuantized() && quant.HasVaryingScales(); }

  // The quantisation of `count` channels from `first` on; the arrays stay shared.
  QuantInfo ForChannels(uint32_t first, uint32_t count) const;

  friend bool operator==(const Shape& a, const Shape& b);

  QuantInfo quant;
};
using TensorType = Shape;

// A scalar without quantisation.
inline Shape MakeDefaultTensorType(DataType type) { return Shape(type, Dimensions()); }

// False when both are quantised and their type, first scale or first zero point differ. Channels
// beyond the first don't matter here.
bool HasSameQuantization(const Shape& a, const Shape& b);

Shape NormalizeTypeTo4D(const Shape& shape);

}  // namespace quiren::qir
