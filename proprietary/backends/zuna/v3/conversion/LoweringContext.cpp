#include "proprietary/backends/zuna/v3/conversion/LoweringContext.h"

#include <mlir/Dialect/StandardOps/IR/Ops.h>

namespace quiren::zuna::V3_0 {

// Terminators inside of a block: until all layers are converted, they only mark where flows begin
// and end. See SplitIntoFlows.
void LoweringContext::StartLayerBlock() { Create<mlir::BranchOp>(rewriter.getInsertionBlock()); }

void LoweringContext::EndLayerBlock() {
  mlir::Block* block = rewriter.getInsertionBlock();
  auto flow = Create<FlowIndicatorOp>(uint8_t{0}, block, block);
  for (const char* name : {"QIR.Meta.BranchId", "QIR.Meta.FusionHead"}) {
    if (mlir::Attribute value = source->getAttr(name)) flow->setAttr(name, value);
  }
}

SbldAct1Op LoweringContext::Load(Value tensor) {
  auto configuration = Create<SbldCfgOp>();
  return Create<SbldAct1Op>(configuration, tensor);
}

SteOp LoweringContext::Store(ShapeType result, Value sharedBuffer) {
  auto store = Create<SteOp>(result, sharedBuffer);
  EndLayerBlock();
  return store;
}

std::optional<ConstantOperand> LoweringContext::GetConstant(uint32_t operand) const {
  if (operand >= source->getNumOperands()) return std::nullopt;
  auto constant = source->getOperand(operand).getDefiningOp<mlir::qir::ConstOp>();
  if (!constant || !constant.valueAttr()) return std::nullopt;
  const qir::Shape& shape = GetValueShape(constant);
  const auto size = shape.GetByteSize64();
  if (!size || constant.valueAttr().getBytes().size() < *size) return std::nullopt;
  return ConstantOperand{shape, constant.valueAttr()};
}

ShapeType LoweringContext::GetResultType() const {
  return source->getResult(0).getType().cast<ShapeType>().NormalizeTo4D();
}

mlir::IntegerAttr LoweringContext::GetUnsignedAttr(uint32_t bits, uint32_t value) {
  return rewriter.getIntegerAttr(rewriter.getIntegerType(bits, /*isSigned=*/false), value);
}

void AddAttributes(mlir::Operation* operation, ArrayRef<mlir::NamedAttribute> attributes) {
  if (attributes.empty()) return;
  mlir::NamedAttrList list(operation->getAttrDictionary());
  for (const mlir::NamedAttribute& attribute : attributes) {
    list.set(attribute.getName(), attribute.getValue());
  }
  operation->setAttrs(list.getDictionary(operation->getContext()));
}

namespace {

void SetMode(mlir::Operation* operation, const char* name, uint32_t mode) {
  mlir::Builder builder(operation->getContext());
  operation->setAttr(name, builder.getIntegerAttr(builder.getIntegerType(32, false), mode));
}

}  // namespace

void RequireBufferCMode(mlir::Operation* operation, uint32_t mode) {
  SetMode(operation, "BufferCModeRequirement", mode);
}

void SuggestBufferCMode(mlir::Operation* operation, uint32_t mode) {
  SetMode(operation, "BufferCModeSuggestion", mode);
}

EngineParams& EngineParams::Add(llvm::StringRef name, mlir::Attribute value) {
  attributes_.push_back(builder_.getNamedAttr(name, value));
  return *this;
}

EngineParams& EngineParams::Add(llvm::StringRef name, float value) {
  return Add(name, builder_.getF32FloatAttr(value));
}

EngineParams& EngineParams::Add(llvm::StringRef name, int32_t value) {
  return Add(name, builder_.getSI32IntegerAttr(value));
}

EngineParams& EngineParams::AddRequant(const qir::Shape& result, const qir::Shape& input,
                                       float factor) {
  return Add("realMultiplier1", factor)
      .Add("input1Offset", input.GetZeroPoint())
      .Add("outputOffset", result.GetZeroPoint());
}

}  // namespace quiren::zuna::V3_0
