#pragma once

#include <mlir/IR/Types.h>
#include <mlir/IR/Value.h>

#include "common/TypeName.h"
#include "qir/Shape.h"

namespace mlir::qir {

namespace detail {
struct ShapeTypeStorage;
struct DataTypeTypeStorage;
struct QuantScalesTypeStorage;
struct QuantOffsetsTypeStorage;
}  // namespace detail

// The type of every value in the dialect: extents, element type and quantisation of a tensor.
class ShapeType : public Type::TypeBase<ShapeType, Type, detail::ShapeTypeStorage> {
 public:
  using Base::Base;
  static constexpr auto name = quiren::util::GetTypeName<ShapeType>();

  // Returns the type for a shape, with a copy of its scales and zero points. Two shapes have the
  // same type only if their scales are exactly equal. The operator == of shapes is less strict: it
  // ignores rounding errors of scales.
  static ShapeType get(MLIRContext* context, const quiren::qir::Shape& shape);

  // The reference stays valid as long as the context.
  const quiren::qir::Shape& getShape() const;

  // Returns the type with the axes N, H, W and C. Ends the process if the shape has no such view,
  // see quiren::qir::NormalizeTo4D.
  ShapeType NormalizeTo4D() const;
  // Returns {N, 1, 1, C} for {N, C}, and any other shape unchanged.
  ShapeType ToFullyConnected4D() const;
};

// The type of a tensor's elements, without the tensor's extents, scales and zero points. Attributes
// can hold it. It is also a part of the text of a ShapeType: `!qir.shape<[1x2x!qir.Float32]>`.
class DataTypeType : public Type::TypeBase<DataTypeType, Type, detail::DataTypeTypeStorage> {
 public:
  using Base::Base;
  static constexpr auto name = quiren::util::GetTypeName<DataTypeType>();
  static DataTypeType get(MLIRContext* context, quiren::qir::DataType type);
  quiren::qir::DataType getDataType() const;
};

// A QuantScalesType holds the scales of a ShapeType, and a QuantOffsetsType its zero points. No
// value has one of these two types. They exist only so that MLIR can print and parse the text of a
// ShapeType.
class QuantScalesType
    : public Type::TypeBase<QuantScalesType, Type, detail::QuantScalesTypeStorage> {
 public:
  using Base::Base;
  static constexpr auto name = quiren::util::GetTypeName<QuantScalesType>();
  static QuantScalesType get(MLIRContext* context, ArrayRef<float> scales);
  ArrayRef<float> getScales() const;
};
class QuantOffsetsType
    : public Type::TypeBase<QuantOffsetsType, Type, detail::QuantOffsetsTypeStorage> {
 public:
  using Base::Base;
  static constexpr auto name = quiren::util::GetTypeName<QuantOffsetsType>();
  static QuantOffsetsType get(MLIRContext* context, ArrayRef<int32_t> zeroPoints);
  ArrayRef<int32_t> getZeroPoints() const;
};

// Returns the shape of a value, whose type must be a ShapeType.
inline const quiren::qir::Shape& GetValueShape(Value value) {
  return cast<ShapeType>(value.getType()).getShape();
}

}  // namespace mlir::qir
