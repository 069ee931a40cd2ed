#include "proprietary/backends/zuna/v3/conversion/LoweringContext.h"

namespace quiren::zuna::V3_0 {

// This function and the next one create a terminator in the middle of a block, to mark where a flow
// begins or ends. SplitIntoFlows later divides the block there.
void LoweringContext::StartLayerBlock() { Create<BranchOp>(rewriter.getInsertionBlock()); }

void LoweringContext::EndLayerBlock() {
  mlir::Block* block = rewriter.getInsertionBlock();
  auto flow = Create<FlowIndicatorOp>(uint8_t{0}, block, block);
  for (const Annotation& annotation : {annotations::BranchId, annotations::FusionHead}) {
    if (mlir::Attribute value = source->getAttr(annotation)) flow->setAttr(annotation, value);
  }
}

// Creates the operations that load a tensor from memory into the share buffer, where engines read
// it: one that configures the loader, and one that loads.
SbldAct1Op LoweringContext::Load(Value tensor) {
  auto configuration = Create<SbldCfgOp>();
  return Create<SbldAct1Op>(configuration, tensor);
}

SteOp LoweringContext::Store(ShapeType result, Value sharedBuffer) {
  auto store = Create<SteOp>(result, sharedBuffer);
  EndLayerBlock();
  return store;
}

// Returns the constant that the layer has as its operand number `operand`. Returns std::nullopt if
// there is no such operand, if it isn't a constant, or if the constant has fewer bytes than its
// type needs.
std::optional<ConstantOperand> LoweringContext::GetConstant(uint32_t operand) const {
  if (operand >= source->getNumOperands()) return std::nullopt;
  auto constant = source->getOperand(operand).getDefiningOp<mlir::qir::ConstOp>();
  if (!constant || !constant.getValueAttr()) return std::nullopt;
  const qir::Shape& shape = GetValueShape(constant);
  const auto size = shape.GetByteSize64();
  if (!size || constant.getValueAttr().getBytes().size() < *size) return std::nullopt;
  return ConstantOperand{shape, constant.getValueAttr()};
}

ShapeType LoweringContext::GetResultType() const {
  return mlir::cast<ShapeType>(source->getResult(0).getType()).NormalizeTo4D();
}

mlir::IntegerAttr LoweringContext::GetUnsignedAttr(uint32_t bits, uint32_t value) {
  return rewriter.getIntegerAttr(rewriter.getIntegerType(bits, /*isSigned=*/false), value);
}

// Sets these attributes of an operation, and keeps its others.
void AddAttributes(mlir::Operation* operation, ArrayRef<mlir::NamedAttribute> attributes) {
  if (attributes.empty()) return;
  mlir::NamedAttrList list(operation->getAttrDictionary());
  for (const mlir::NamedAttribute& attribute : attributes) {
    list.set(attribute.getName(), attribute.getValue());
  }
  operation->setAttrs(list.getDictionary(operation->getContext()));
}

void RequireBufferCMode(mlir::Operation* operation, uint32_t mode) {
  SetAnnotations(operation, {{annotations::BufferCModeRequirement, mode}});
}

void SuggestBufferCMode(mlir::Operation* operation, uint32_t mode) {
  SetAnnotations(operation, {{annotations::BufferCModeSuggestion, mode}});
}

EngineParams& EngineParams::AddRequant(const qir::Shape& result, const qir::Shape& input,
                                       float factor) {
  return Add(annotations::realMultiplier1, factor)
      .Add(annotations::input1Offset, input.GetZeroPoint())
      .Add(annotations::outputOffset, result.GetZeroPoint());
}

}  // namespace quiren::zuna::V3_0
