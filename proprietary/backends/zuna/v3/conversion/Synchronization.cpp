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

Value CreateByte(LoweringContext& context) {
  const ShapeType type = context.GetType({qir::DataType::UInt8Asymmetric, {1, 1, 1, 1}});
  const uint8_t zero = 0;
  return context.Create<ConstTensorOp>(type,
                                       mlir::qir::DataCopyAttr::get(context.GetContext(), zero));
}

// Converts a layer that gives a signal to another accelerator. The store engine gives
// signals, so this creates a flow that stores a byte, which nothing reads.
LogicalResult LowerWake(LoweringContext& context) {
  const mlir::Attribute number = context.source->getAttr(annotations::HSEID);
  if (!number) return mlir::failure();
  const Value byte = CreateByte(context);
  context.StartLayerBlock();
  auto store = context.Create<SteOp>(byte.getType(), context.Load(byte));
  SetSignal(context.Create<WakeUpOp>(/*result=*/mlir::Type(), store), number);
  context.EndLayerBlock();
  return context.Replace({});
}

}  // namespace

void AddSynchronizationLowerings(LoweringTable& table) {
  table.Add<mlir::qir::WaitLayerOp>(LowerWait);
  table.Add<mlir::qir::WakeLayerOp>(LowerWake);
}

}  // namespace quiren::zuna::V3_0
