#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"

// Converts layers that wait for signals of other accelerators, or give signals to them. An
// annotation of the layer tells the number of its signal.

namespace quiren::zuna::V3_0 {
namespace {

// Annotates an operation with the number of its signal. The second annotation makes sure that the
// operation isn't removed, although nothing uses its result.
void SetSignal(mlir::Operation* operation, mlir::Attribute number) {
  operation->setAttr(annotations::hseId, number);
  operation->setAttr(annotations::IsVolatile, mlir::BoolAttr::get(operation->getContext(), true));
}

LogicalResult LowerWait(LoweringContext& context) {
  const mlir::Attribute number = context.source->getAttr(annotations::HSEID);
  if (!number) return mlir::failure();
  context.StartLayerBlock();
  SetSignal(context.Create<WaitOp>(ValueRange()), number);
  return context.Replace({});
}

// Converts a layer that gives a signal to another accelerator. Only the store engine can give
// signals, so this creates a flow, a chain of operations, which stores a byte that nothing reads.
// An annotation of the layer has the number of the signal.
LogicalResult LowerWake(LoweringContext& context) {
  const mlir::Attribute number = context.source->getAttr(annotations::HSEID);
  if (!number) return mlir::failure();

  // Create a constant for the byte.
  const ShapeType byte = context.GetType({qir::DataType::UInt8Asymmetric, {1, 1, 1, 1}});
  const uint8_t zero = 0;
  auto constant =
      context.Create<ConstTensorOp>(byte, mlir::qir::DataCopyAttr::get(context.GetContext(), zero));

  // Load and store it, and give the signal then.
  context.StartLayerBlock();
  auto store = context.Create<SteOp>(byte, context.Load(constant));
  // The operation has no result, since no other operation of this module waits for the signal.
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
