#pragma once

#include "proprietary/backends/zuna/v3/conversion/QIRToZUNAPass.h"
#include "proprietary/backends/zuna/v3/dialect/Annotations.h"
#include "proprietary/backends/zuna/v3/dialect/Ops.h"
#include "qir/mlir/Ops.h"

// Helps to write lowerings. A lowering is a function that converts a layer to operations of the
// `zuna` dialect.

namespace quiren::zuna::V3_0 {

// Operations, modes and node kinds of the `zuna` dialect.
using namespace mlir::zuna::V3_0;
using mlir::ArrayRef;
using mlir::LogicalResult;
using mlir::Value;
using mlir::ValueRange;
using mlir::qir::GetValueShape;
using mlir::qir::ShapeType;

// The axes of a tensor in its NHWC view, as in shape[kChannels], and those of a filter. Only
// depthwise filters have their outputs on the last axis.
enum ImageAxis : size_t { kBatch, kRows, kColumns, kChannels };
enum FilterAxis : size_t { kOutputs, kFilterRows, kFilterColumns, kInputs };

// A constant operand of a layer.
struct ConstantOperand {
  // Returns the elements, or an empty array if they don't have the size of a `T`.
  template <typename T>
  ArrayRef<T> GetValues() const {
    if (sizeof(T) != GetDataTypeSize(shape.type)) return {};
    return {reinterpret_cast<const T*>(data.getBytes().data()), shape.GetNumElements()};
  }

  qir::Shape shape;
  mlir::qir::BytesAttr data;
};

// The layer that is being converted, and functions that create operations for it. New operations
// are inserted before the layer, and get its location.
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

  // Begin and end a flow. All operations that are created in between run together on one core.
  void StartLayerBlock();
  void EndLayerBlock();
  // Creates the operations that load a tensor from memory into the share buffer.
  SbldAct1Op Load(Value tensor);
  // Creates the operation that stores a tensor of the share buffer in memory, and ends the flow.
  SteOp Store(ShapeType result, Value sharedBuffer);

  // Replaces the layer by `results`, one for each of its results, and returns success. Each
  // lowering that succeeds ends with this.
  LogicalResult Replace(ValueRange results) {
    rewriter.replaceOp(source, results);
    return mlir::success();
  }

  // Returns the constant that the layer has as its operand number `operand`. Returns std::nullopt
  // if there is no such operand, if it isn't a constant, or if the constant has fewer bytes than
  // its type needs.
  std::optional<ConstantOperand> GetConstant(uint32_t operand) const;
  // Returns the type of the layer's result in its NHWC view.
  ShapeType GetResultType() const;
  ShapeType GetType(const qir::Shape& shape) { return ShapeType::get(GetContext(), shape); }
  mlir::Type GetDataType(const qir::Shape& shape) {
    return mlir::qir::DataTypeType::get(GetContext(), shape.type);
  }
  NodeType GetNode(NodeKind kind) { return NodeType::get(GetContext(), kind); }
  mlir::IntegerAttr GetUI32Attr(uint32_t value) { return GetUnsignedAttr(32, value); }
  mlir::IntegerAttr GetUnsignedAttr(uint32_t bits, uint32_t value);
  mlir::MLIRContext* GetContext() const { return source->getContext(); }

  // The layer that is being converted. The operands of `source` are still those of the network:
  // results of other layers, constants and inputs. Use them to find out ranks, uses, and the layers
  // that compute them. `operands` are the tensors that take their place.
  mlir::Operation* const source;
  const ArrayRef<Value> operands;
  mlir::ConversionPatternRewriter& rewriter;
  const ConversionOptions& options;
};

// Sets these attributes of an operation, and keeps its others.
void AddAttributes(mlir::Operation* operation, ArrayRef<mlir::NamedAttribute> attributes);

// Annotate the operation with the channel mode that the buffers of its tensors must have (the first
// function) or should have (the second one). dialect/BufferPitch.h explains channel modes.
void RequireBufferCMode(mlir::Operation* operation, uint32_t mode);
void SuggestBufferCMode(mlir::Operation* operation, uint32_t mode);

// Collects annotations for an operation of an engine, which its encoder will read.
class EngineParams {
 public:
  explicit EngineParams(const LoweringContext& context) : builder_(context.GetContext()) {}

  EngineParams& Add(const FlagAnnotation& flag) { return Add(flag, builder_.getUnitAttr()); }
  EngineParams& Add(const RealAnnotation& annotation, float value) {
    return Add(annotation, builder_.getF32FloatAttr(value));
  }
  EngineParams& Add(const IntegerAnnotation& annotation, int64_t value) {
    return Add(annotation, MakeAnnotationAttribute(builder_.getContext(), annotation, value));
  }
  // Adds what the engine needs to convert quantized integers of `input` to those of `result`: a
  // factor, and both zero points. If no factor is given, it follows from the scales.
  EngineParams& AddRequant(const qir::Shape& result, const qir::Shape& input, float factor);
  EngineParams& AddRequant(const qir::Shape& result, const qir::Shape& input) {
    return AddRequant(result, input, input.GetScale() / result.GetScale());
  }

  ArrayRef<mlir::NamedAttribute> get() const { return attributes_; }

 private:
  EngineParams& Add(const Annotation& annotation, mlir::Attribute value) {
    attributes_.push_back(builder_.getNamedAttr(annotation, value));
    return *this;
  }

  mlir::Builder builder_;
  llvm::SmallVector<mlir::NamedAttribute, 8> attributes_;
};

}  // namespace quiren::zuna::V3_0
