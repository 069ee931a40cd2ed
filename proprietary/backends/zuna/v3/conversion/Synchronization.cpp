#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"

// Signals between accelerators, by the numbers that the layers carry.

namespace quiren::zuna::V3_0 {
namespace {

void Signal(mlir::Operation* operation, mlir::Attribute number) {
  operation->setAttr(notes::hseId, number);
  operation->setAttr(notes::IsVolatile, mlir::BoolAttr::get(operation->getContext(), true));
}

LogicalResult LowerWait(LoweringContext& context) {
  const mlir::Attribute number = context.source->getAttr(notes::HSEID);
  if (!number) return mlir::failure();
  context.StartLayerBlock();
  Signal(context.Create<WaitOp>(ValueRange()), number);
  return context.Replace({});
}

// Only a store can give a signal: it writes a byte that nobody reads.
LogicalResult LowerWake(LoweringContext& context) {
  const mlir::Attribute number = context.source->getAttr(notes::HSEID);
  if (!number) return mlir::failure();
  const ShapeType byte = context.GetType({qir::DataType::UInt8Asymmetric, {1, 1, 1, 1}});
  const uint8_t zero = 0;
  auto constant =
      context.Create<ConstTensorOp>(byte, mlir::qir::DataCopyAttr::get(context.GetContext(), zero));
  context.StartLayerBlock();
  auto store = context.Create<SteOp>(byte, context.Load(constant));
  Signal(context.Create<WakeUpOp>(mlir::Type(), store), number);
  context.EndLayerBlock();
  return context.Replace({});
}

}  // namespace

void AddSynchronizationLowerings(LoweringTable& table) {
  table.Add<mlir::qir::WaitLayerOp>(LowerWait);
  table.Add<mlir::qir::WakeLayerOp>(LowerWake);
}

}  // namespace quiren::zuna::V3_0
