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

// "QIR shape": what a tensor of the graph is. All values of the dialect have it.
class ShapeType : public Type::TypeBase<ShapeType, Type, detail::ShapeTypeStorage> {
 public:
  using Base::Base;
  static constexpr auto name = quiren::util::GetTypeName<ShapeType>();

  // Copies the scales and zero points, too. Shapes that differ in one bit are different types.
  static ShapeType get(MLIRContext* context, const quiren::qir::Shape& shape);

  // Lives as long as the context.
  const quiren::qir::Shape& getShape() const;

  // The NHWC view. For shapes that were checked before, like qir::NormalizeTypeTo4D.
  ShapeType NormalizeTo4D() const;
  // {N, C} becomes {N, 1, 1, C}; other shapes stay.
  ShapeType ToFullyConnected4D() const;
};

// An element type by itself: in attributes, and in the text of a shape.
class DataTypeType : public Type::TypeBase<DataTypeType, Type, detail::DataTypeTypeStorage> {
 public:
  using Base::Base;
  static constexpr auto name = quiren::util::GetTypeName<DataTypeType>();
  static DataTypeType get(MLIRContext* context, quiren::qir::DataType type);
  quiren::qir::DataType getDataType() const;
};

// These two exist only in the text of a quantised shape.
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

// The value must be a tensor of the graph.
inline const quiren::qir::Shape& GetValueShape(Value value) {
  return cast<ShapeType>(value.getType()).getShape();
}

}  // namespace mlir::qir
