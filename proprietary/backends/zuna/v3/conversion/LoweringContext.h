#pragma once

#include "proprietary/backends/zuna/v3/conversion/QIRToZUNAPass.h"
#include "proprietary/backends/zuna/v3/dialect/Notes.h"
#include "proprietary/backends/zuna/v3/dialect/Ops.h"
#include "qir/mlir/Ops.h"

// What the lowerings of all layers share.

namespace quiren::zuna::V3_0 {

// The dialects' own names: operations, modes and node kinds of the accelerator.
using namespace mlir::zuna::V3_0;
using mlir::ArrayRef;
using mlir::LogicalResult;
using mlir::Value;
using mlir::ValueRange;
using mlir::qir::GetValueShape;
using mlir::qir::ShapeType;

// An operand that is known now, with as many bytes as its shape asks for.
struct ConstantOperand {
  // Nothing for elements of another size.
  template <typename T>
  ArrayRef<T> GetValues() const {
    if (sizeof(T) != GetDataTypeSize(shape.type)) return {};
    return {reinterpret_cast<const T*>(data.getBytes().data()), shape.GetNumElements()};
  }

  qir::Shape shape;
  mlir::qir::BytesAttr data;
};

// One layer on its way into flows. New operations stand in front of it, and have its location.
class LoweringContext {
 public:
  LoweringContext(mlir::Operation* layer, ArrayRef<Value> layerOperands,
                  mlir::ConversionPatternRewriter& patternRewriter,
                  const ConversionOptions& conversionOptions)
      : source(layer),
        operands(layerOperands),
        rewriter(patternRewriter),
        options(conversionOptions) {}

  template <typename Op, typename... Arguments>
  Op Create(Arguments&&... arguments) {
    return rewriter.create<Op>(source->getLoc(), std::forward<Arguments>(arguments)...);
  }

  // What stands between these two is a flow: it runs on one core, as one batch of commands.
  void StartLayerBlock();
  void EndLayerBlock();
  // A tensor on its way into the shared buffer, and one from there to memory, where the flow ends.
  SbldAct1Op Load(Value tensor);
  SteOp Store(ShapeType result, Value sharedBuffer);

  LogicalResult Replace(ValueRange results) {
    rewriter.replaceOp(source, results);
    return mlir::success();
  }

  std::optional<ConstantOperand> GetConstant(uint32_t operand) const;
  // The NHWC view of the layer's result.
  ShapeType GetResultType() const;
  ShapeType GetType(const qir::Shape& shape) { return ShapeType::get(GetContext(), shape); }
  mlir::Type GetDataType(const qir::Shape& shape) {
    return mlir::qir::DataTypeType::get(GetContext(), shape.type);
  }
  NodeType GetNode(NodeKind kind) { return NodeType::get(GetContext(), kind); }
  mlir::IntegerAttr GetUI32Attr(uint32_t value) { return GetUnsignedAttr(32, value); }
  mlir::IntegerAttr GetUnsignedAttr(uint32_t bits, uint32_t value);
  mlir::MLIRContext* GetContext() const { return source->getContext(); }

  // The layer, whose own operands still are what they were before the conversion began: ask them
  // for ranks, uses, and who made them. `operands` are what they became.
  mlir::Operation* const source;
  const ArrayRef<Value> operands;
  mlir::ConversionPatternRewriter& rewriter;
  const ConversionOptions& options;
};

// Notes for encoders and passes.
void AddAttributes(mlir::Operation* operation, ArrayRef<mlir::NamedAttribute> attributes);

// How many channels side by side the tensors of an operation must have in memory, or should.
void RequireBufferCMode(mlir::Operation* operation, uint32_t mode);
void SuggestBufferCMode(mlir::Operation* operation, uint32_t mode);

// Notes on an engine, in a list that grows.
class EngineParams {
 public:
  explicit EngineParams(const LoweringContext& context) : builder_(context.GetContext()) {}

  EngineParams& Add(const MarkNote& mark) { return Add(mark, builder_.getUnitAttr()); }
  EngineParams& Add(const RealNote& note, float value) {
    return Add(note, builder_.getF32FloatAttr(value));
  }
  EngineParams& Add(const IntegerNote& note, int64_t value) {
    return Add(note, MakeNote(builder_.getContext(), note, value));
  }
  // The factor that leads from the values of an input to those of a result, and their zero points.
  EngineParams& AddRequant(const qir::Shape& result, const qir::Shape& input, float factor);
  EngineParams& AddRequant(const qir::Shape& result, const qir::Shape& input) {
    return AddRequant(result, input, input.GetScale() / result.GetScale());
  }

  ArrayRef<mlir::NamedAttribute> get() const { return attributes_; }

 private:
  EngineParams& Add(const Note& note, mlir::Attribute value) {
    attributes_.push_back(builder_.getNamedAttr(note, value));
    return *this;
  }

  mlir::Builder builder_;
  llvm::SmallVector<mlir::NamedAttribute, 8> attributes_;
};

}  // namespace quiren::zuna::V3_0
