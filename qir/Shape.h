#pragma once

#include "qir/DataType.h"
#include "qir/Dimensions.h"

namespace quiren::qir {

// The quantisation of a tensor: an element `q` stands for the number `scale * (q - zeroPoint)`.
// There is one scale for the whole tensor or one for each channel, and likewise for zero points.
// For weights, these are the output channels.
//
// A QuantInfo doesn't own its arrays of two or more values, but refers to them. Whoever makes a
// QuantInfo keeps these arrays alive, mostly in the context's arena. A copy of the QuantInfo refers
// to the same arrays. But if all values of an array are equal, the copy only stores this one value.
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

  // Return true if two channels have different scales, or different zero points.
  bool HasVaryingScales() const;
  bool HasVaryingOffsets() const;

  // Compares zero points exactly, and scales by IsScaleEqual.
  friend bool operator==(const QuantInfo& a, const QuantInfo& b);

 private:
  // Copies `other`, but with a single value in place of an array whose values are all equal.
  void CopyWithInlineFirstValues(const QuantInfo& other);

  llvm::ArrayRef<float> manyScales_;        // empty if `scale_` holds the only scale
  llvm::ArrayRef<int32_t> manyZeroPoints_;  // empty if `zeroPoint_` holds the only zero point
  float scale_ = 1.0f;
  int32_t zeroPoint_ = 0;
};

// Returns true if two scales are equal but for rounding: they may differ by five float epsilons of
// their sum.
bool IsScaleEqual(float a, float b);

// The extents and the element type of a tensor.
class BasicShape : public Dimensions {
 public:
  BasicShape() = default;
  BasicShape(DataType dataType, const Dimensions& dims) : Dimensions(dims), type(dataType) {}

  const Dimensions& dims() const { return *this; }
  void SetDimensions(const Dimensions& dims) { Dimensions::operator=(dims); }

  // Returns the size in bytes modulo 2^32. It makes no sense if an extent is dynamic. It is 0 for
  // the type Raw, whose elements have no fixed size.
  uint32_t GetByteSize() const { return GetNumElements() * GetDataTypeSize(type); }
  // Returns the size in bytes, or std::nullopt if an extent is dynamic or the size doesn't fit into
  // 64 bits. The size is 0 for the type Raw, whose elements have no fixed size.
  std::optional<uint64_t> GetByteSize64() const;

  bool IsQuantized() const { return qir::IsQuantized(type); }

  DataType type = DataType::Invalid;
};

// The extents, element type and quantisation of a tensor. Shapes are equal even if their scales
// differ by a rounding error.
class Shape : public BasicShape {
 public:
  Shape() = default;
  Shape(DataType dataType, const Dimensions& dims, const QuantInfo& quantInfo = QuantInfo())
      : BasicShape(dataType, dims), quant(quantInfo) {}
  Shape(DataType dataType, const Dimensions& dims, float scale, int32_t zeroPoint = 0)
      : Shape(dataType, dims, QuantInfo(scale, zeroPoint)) {}

  float GetScale() const { return quant.GetScale(); }
  int32_t GetZeroPoint() const { return quant.GetZeroPoint(); }

  // Returns true if the type is quantised and channels have different scales. Zero points don't
  // matter.
  bool IsPerChannelQuantized() const { return IsQuantized() && quant.HasVaryingScales(); }

  // Returns the quantisation of the `count` channels from `first` on. It refers to the same arrays.
  QuantInfo ForChannels(uint32_t first, uint32_t count) const;

  friend bool operator==(const Shape& a, const Shape& b);

  QuantInfo quant;
};
using TensorType = Shape;

// Returns the shape of a scalar, with the scale 1 and the zero point 0.
inline Shape MakeDefaultTensorType(DataType type) { return Shape(type, Dimensions()); }

// Returns true if `a` and `b` have the same type, scale and zero point. Of several channels, only
// the first is compared. Also returns true if `a` or `b` isn't quantised, even if their types
// differ.
bool HasSameQuantization(const Shape& a, const Shape& b);

// Returns the shape with its extents converted by NormalizeTo4D.
Shape NormalizeTypeTo4D(const Shape& shape);

}  // namespace quiren::qir
