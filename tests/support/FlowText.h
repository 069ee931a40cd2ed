#pragma once

#include <fmt/ranges.h>
#include <mlir/Dialect/Func/IR/FuncOps.h>

#include "proprietary/backends/zuna/v3/dialect/Ops.h"
#include "qir/Float16.h"

// Prints a function of flows for ZUNA 3.0, for tests that compare texts. Each operation has a line,
// and "----" stands after each flow:
//
//   %1 = SBLD_CFG
//   %2 = SBLD_ACT1 %1 %0
//   %3 = STE %2 : 1x8x8x16 UInt8-Asymmetric
//   ----
//
// This flow loads %0, the argument of the function, and stores it again. Ops.td explains the
// operations.

namespace quiren::test {

class FlowText {
 public:
  static std::string Print(mlir::func::FuncOp function) {
    FlowText printer;
    for (mlir::Value argument : function.getArguments()) printer.GetNumber(argument);
    for (mlir::Block& block : function) {
      for (mlir::Operation& op : block) printer.Print(op);
    }
    return printer.text_;
  }

 private:
  static std::string ToText(const qir::Shape& shape) {
    return fmt::format("{} {}", fmt::join(shape.dims(), "x"), shape.type);
  }

  // Returns the text of an attribute that holds one of these records, or an empty text.
  template <typename... Records>
  static std::string RecordToText(mlir::Attribute attribute) {
    std::string text;
    ((mlir::isa<Records>(attribute)
          ? text = fmt::format("{}", mlir::cast<Records>(attribute).getRecord())
          : text),
     ...);
    return text;
  }

  static std::string ToText(mlir::Attribute attribute) {
    using namespace mlir::qir;  // NOLINT: records
    if (auto type = mlir::dyn_cast<mlir::TypeAttr>(attribute)) {
      if (auto shape = mlir::dyn_cast<ShapeType>(type.getValue())) return ToText(shape.getShape());
      return fmt::format("{}", mlir::cast<DataTypeType>(type.getValue()).getDataType());
    }
    if (auto bytes = mlir::dyn_cast<BytesAttr>(attribute)) {
      return fmt::format("{} bytes", bytes.getBytes().size());
    }
    if (auto number = mlir::dyn_cast<mlir::FloatAttr>(attribute)) {
      return fmt::format("{:g}", number.getValueAsDouble());
    }
    const std::string record =
        RecordToText<NNSizeAttr, NNPaddingAttr, NNTesseractAttr, NNMultiplierAttr, IOLinkAttr>(
            attribute);
    if (!record.empty()) return record;
    std::string text;
    llvm::raw_string_ostream(text) << attribute;
    text = text.substr(0, text.find(" : "));  // without the type of a number
    return text.substr(text.rfind('_') + 1);  // without the prefix of a mode, such as "ELW_"
  }

  void Print(mlir::Operation& op) {
    if (mlir::isa<mlir::zuna::V3_0::FlowIndicatorOp>(op)) text_ += "  ----\n";
    // Leave out branches, which only lead to the next block, and constants without a reader, which
    // a later pass removes.
    if (op.hasTrait<mlir::OpTrait::IsTerminator>()) return;
    if (mlir::isa<mlir::zuna::V3_0::ConstTensorOp>(op) && op.use_empty()) return;
    text_ += "  ";
    for (mlir::Value result : op.getResults()) text_ += fmt::format("%{} = ", GetNumber(result));
    text_ += op.getName().stripDialect();
    for (mlir::Value operand : op.getOperands()) text_ += fmt::format(" %{}", GetNumber(operand));
    for (const mlir::NamedAttribute& attribute : op.getAttrs()) {
      if (attribute.getName() == "operandSegmentSizes") continue;
      text_ += " " + attribute.getName().str();
      if (!mlir::isa<mlir::UnitAttr>(attribute.getValue()))
        text_ += "=" + ToText(attribute.getValue());
    }
    for (mlir::Value result : op.getResults()) {
      if (auto type = mlir::dyn_cast<mlir::qir::ShapeType>(result.getType())) {
        text_ += " : " + ToText(type.getShape());
      }
    }
    text_ += "\n";
  }

  // Returns the number that stands for a value in the text. Values are counted from 0, in the order
  // in which they are first asked for.
  size_t GetNumber(mlir::Value value) {
    return numbers_.try_emplace(value, numbers_.size()).first->second;
  }

  std::string text_;
  llvm::DenseMap<mlir::Value, size_t> numbers_;
};

}  // namespace quiren::test
