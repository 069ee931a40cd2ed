#include "proprietary/backends/zuna/v3/dialect/Ops.h"

#include "proprietary/backends/zuna/v3/dialect/Interfaces.cpp.inc"
#define GET_OP_CLASSES
#include "proprietary/backends/zuna/v3/dialect/Ops.cpp.inc"

namespace mlir::zuna::V3_0 {

void ZUNADialect::initialize() {
  addOperations<
#define GET_OP_LIST
#include "proprietary/backends/zuna/v3/dialect/Ops.cpp.inc"
      >();
}

// Describes a new operation that loads the input of a convolution. Where the convolution pads this
// input, it takes the zero point, which is the integer that stands for 0.
void CbldActOp::build(OpBuilder& builder, OperationState& state, Value cfg, Value input) {
  const quiren::qir::Shape& shape = qir::GetValueShape(input);
  const int32_t zeroPoint = quiren::qir::IsAsymmetric(shape.type) ? shape.GetZeroPoint() : 0;
  build(builder, state, builder.getType<NodeType>(NodeKind::CbldActResult), cfg, input,
        static_cast<int16_t>(zeroPoint));
}

void CfldCfgOp::build(OpBuilder& builder, OperationState& state, IntegerAttr oc,
                      Type eweInputDataType, Type eweOutputDataType) {
  const auto hold = [](Type type) { return type ? TypeAttr::get(type) : TypeAttr(); };
  build(builder, state, builder.getType<NodeType>(NodeKind::CfldCfgResult), oc,
        hold(eweInputDataType), hold(eweOutputDataType));
}

void EweElwOp::build(OpBuilder& builder, OperationState& state, ElwModeAttr mode,
                     Type resultDataType, Value act1, Type act1DataType, Value act2,
                     Type act2DataType) {
  build(builder, state, builder.getType<NodeType>(NodeKind::EweInternalResult), act1, act2, mode,
        TypeAttr::get(resultDataType), TypeAttr::get(act1DataType),
        act2DataType ? TypeAttr::get(act2DataType) : TypeAttr());
}

}  // namespace mlir::zuna::V3_0
