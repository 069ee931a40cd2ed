#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"

// Layers that wait for signals of other accelerators, or give signals to them. Each layer has the
// number of its signal.

namespace quiren::zuna::V3_0 {
namespace {

// Notes the number of the signal, and that the operation must not be removed, although nothing uses
// its result.
void SetSignal(mlir::Operation* operation, mlir::Attribute number) {
  operation->setAttr(notes::hseId, number);
  operation->setAttr(notes::IsVolatile, mlir::BoolAttr::get(operation->getContext(), true));
}

LogicalResult LowerWait(LoweringContext& context) {
  const mlir::Attribute number = context.source->getAttr(notes::HSEID);
  if (!number) return mlir::failure();
  context.StartLayerBlock();
  SetSignal(context.Create<WaitOp>(ValueRange()), number);
  return context.Replace({});
}

// Only a store can give a signal. So this creates a flow that stores a byte, which nothing reads.
LogicalResult LowerWake(LoweringContext& context) {
  const mlir::Attribute number = context.source->getAttr(notes::HSEID);
  if (!number) return mlir::failure();
  const ShapeType byte = context.GetType({qir::DataType::UInt8Asymmetric, {1, 1, 1, 1}});
  const uint8_t zero = 0;
  auto constant =
      context.Create<ConstTensorOp>(byte, mlir::qir::DataCopyAttr::get(context.GetContext(), zero));
  context.StartLayerBlock();
  auto store = context.Create<SteOp>(byte, context.Load(constant));
  SetSignal(context.Create<WakeUpOp>(mlir::Type(), store), number);
  context.EndLayerBlock();
  return context.Replace({});
}

}  // namespace

void AddSynchronizationLowerings(LoweringTable& table) {
  table.Add<mlir::qir::WaitLayerOp>(LowerWait);
  table.Add<mlir::qir::WakeLayerOp>(LowerWake);
}

}  // namespace quiren::zuna::V3_0
