#pragma once

#include <algorithm>
#include <initializer_list>
#include <string_view>

#include "api/mapping/OperationMapper.h"
#include "api/mapping/ResultExtents.h"
#include "common/Log.h"

namespace quiren {

// An operation of a model, for the mapping that turns it into layers.
//
// A mapping is a function that reads the inputs of the operation and creates layers. The last layer
// that it creates has to compute the results of the operation:
//
//   void MapElu(Operation& op) {
//     enum { kTensor, kAlpha };  // the inputs, in their order
//     op.Emit<EluLayer>({op.Input(kTensor)}, op.ReadFloat(kAlpha));
//   }
//
// A mapping needn't check whether an input can be read. If it asks for something that isn't there,
// such as a number where the input is no constant, this class marks the operation as refused, logs
// the reason, and returns a value such as 0, or nullptr for a tensor. The mapping simply goes on:
// for a refused operation, Create and Emit create no layer and return nullptr. So it has to check
// for nullptr only if it looks into a tensor or layer itself.
class Operation {
 public:
  // `name` is the name of the mapping function in log lines, such as "MapConv2D".
  Operation(OperationMapper& operationMapper, std::string_view name,
            llvm::ArrayRef<uint32_t> inputs, llvm::ArrayRef<uint32_t> outputs)
      : mapper(operationMapper),
        context(operationMapper.builder.context),
        name_(name),
        inputs_(inputs),
        outputs_(outputs) {}

  // ---- Refusing the operation. These functions only mark it as refused. The mapping goes on, but
  // ---- Create then creates no layers. Of several reasons, only the first one is logged.

  // Refuses an operation that is valid, but that we don't support in this form. The caller may
  // still want to know which other operations of the model are supported.
  template <typename... Args>
  void MarkUnsupported(fmt::format_string<Args...> format, Args&&... args) {
    if (Refuse(MapResult::kNotTaken)) {
      LogInfo("{}{}", name_, fmt::format(format, std::forward<Args>(args)...));
    }
  }
  // Does the same as MarkUnsupported, but logs an error, without the mapping's name before `text`.
  void MarkUnsupportedWithError(std::string_view text) {
    if (Refuse(MapResult::kNotTaken)) LogError("{}", text);
  }
  // Refuses an operation that is wrong. Normally, the whole model is refused then, even if the
  // caller only asks which of its operations are supported.
  template <typename... Args>
  void MarkInvalid(fmt::format_string<Args...> format, Args&&... args) {
    if (Refuse(MapResult::kFailed)) LogError(format, std::forward<Args>(args)...);
  }
  // Returns false, and changes nothing, if the operation is refused already.
  bool Refuse(MapResult result) {
    if (IsRefused()) return false;
    result_ = result;
    return true;
  }
  bool IsRefused() const { return result_ != MapResult::kMapped; }

  // Refuses the operation as unsupported, for the given reason, unless all `inputs` are constants.
  void RequireConstants(std::initializer_list<uint32_t> inputs, std::string_view reason);
  // Refuses the operation if input `i` exists and is true. This flag says that images have their
  // channels before height and width (NCHW), which we don't support.
  void MarkUnsupportedIfNchw(uint32_t i);
  // Refuses an operation on volumes, that is, on 5 dimensions or more, if HasUnknownDimension
  // returns true.
  void MarkUnsupportedIfDynamicVolume();
  // Returns whether the first input or the first output has a dynamic dimension, that is, one that
  // is known only at the execution.
  bool HasUnknownDimension() const;

  // ---- Inputs, by their position

  uint32_t NumInputs() const { return inputs_.size(); }
  // Returns the description of an input. If there is no input `i`, its lifetime is kNoValue.
  const OperandRecord& InputRecord(uint32_t i) const;
  // Return the tensor of an input, or those of the inputs from `first` up to, but without, `end`.
  // Refuse the operation if one has no tensor, for instance because it is a constant scalar.
  qir::Tensor* Input(uint32_t i);
  llvm::SmallVector<qir::Tensor*, 8> Inputs(uint32_t first, uint32_t end);

  // Returns whether the input has one of these types, and refuses the operation if not. The log
  // line names the first type as the expected one. A missing input passes.
  bool RequireType(uint32_t i, std::initializer_list<qir::DataType> types);

  // Refuses the operation if input `i` is a constant with an index that lies outside of an axis of
  // input `tensor`. If the length of the axis isn't known, refuses only negative indexes.
  void CheckIndexes(uint32_t i, uint32_t tensor, uint32_t axis);

  // These functions return the value of an input, which has to be a constant of a suitable type.
  // Otherwise they refuse the operation.

  int32_t ReadInt(uint32_t i);
  // Returns an integer like ReadInt, but also refuses the operation if it is below `least`. For
  // a refused operation, the result can be any number.
  uint32_t ReadCount(uint32_t i, int32_t least = 1);
  QuirenFuseCode ReadFuseCode(uint32_t i);
  bool ReadFlag(uint32_t i);
  float ReadFloat(uint32_t i);
  // Returns the first `count` values of a constant Int32 tensor. If the input isn't one, or has
  // fewer values, refuses the operation and returns zeros.
  llvm::ArrayRef<int32_t> ReadInts(uint32_t i, uint32_t count);

  // ---- Results

  uint32_t NumOutputs() const { return outputs_.size(); }
  // Returns the description of an output. If there is no output `i`, its lifetime is kNoValue.
  const OperandRecord& OutputRecord(uint32_t i) const;
  // Returns the type and dimensions of a result. Refuses the operation if the type is invalid. The
  // log line then begins with `name`, or with the mapping's own name if `name` is empty.
  qir::Shape ResultShape(uint32_t i = 0, std::string_view name = {});
  // Returns the types and dimensions of all results, without checking them.
  llvm::SmallVector<qir::Shape, 4> ResultShapes() const;

  // ---- Creating layers

  // Creates a constant tensor of type Int32. For other types see WriteNumbers in qir/Numbers.h.
  qir::Tensor* CreateInt32Constant(const qir::Dimensions& dims, llvm::ArrayRef<int32_t> values);

  // Creates a layer of type T and returns it. Returns nullptr if the operation is refused already,
  // or if there can't be such a layer. If HasStatedExtents returns false, refuses the operation,
  // but still returns the layer. `parameters` are those of the layer.
  template <typename T, typename... Parameters>
  T* Create(llvm::ArrayRef<qir::Shape> results, llvm::ArrayRef<qir::Tensor*> inputs,
            Parameters&&... parameters) {
    if (IsRefused()) return nullptr;
    T* layer = mapper.builder.Create<T>(results, inputs, std::forward<Parameters>(parameters)...);
    if (!layer) {
      MarkInvalid("{}: no {} can be made", name_, qir::GetLayerKindName(T::kKind));
    } else if (!HasStatedExtents(name_, *layer)) {
      Refuse(MapResult::kFailed);
    }
    lastLayer_ = layer;
    return layer;
  }
  // Creates a layer with a single result, of the type and dimensions of the operation's result.
  template <typename T, typename... Parameters>
  T* Emit(llvm::ArrayRef<qir::Tensor*> inputs, Parameters&&... parameters) {
    return Create<T>(ResultShape(), inputs, std::forward<Parameters>(parameters)...);
  }
  // Creates a layer that applies the activation to the result of the last layer, unless `fuseCode`
  // is QUIREN_FUSED_NONE.
  void AppendActivation(QuirenFuseCode fuseCode);

  // Sets the results of the operation to the tensors that its last layer computes, so that layers
  // of other operations can read them. Call this after the function that creates the layers.
  MapResult Finish();

  OperationMapper& mapper;
  qir::Context& context;

 private:
  template <typename T>
  T ReadScalar(uint32_t i);

  const std::string_view name_;
  const llvm::ArrayRef<uint32_t> inputs_;   // indexes of operands
  const llvm::ArrayRef<uint32_t> outputs_;  // indexes of operands
  MapResult result_ = MapResult::kMapped;
  qir::Layer* lastLayer_ = nullptr;
};

}  // namespace quiren
