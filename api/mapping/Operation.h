#pragma once

#include <algorithm>
#include <initializer_list>
#include <string_view>

#include "api/mapping/OperationMapper.h"
#include "api/mapping/ResultExtents.h"
#include "common/Log.h"

namespace quiren {

// One operation, as its mapping sees it. A mapping reads what it needs and creates layers; the last
// one computes the operation's results.
//
//   void MapElu(Operation& op) { op.Emit<EluLayer>({op.In(0)}, op.Float(1)); }
//
// What the operation is asked needs no test: what can't be answered refuses it, with a line in the
// log and a harmless answer, and a refused operation creates no layers. So a mapping that goes on
// from a layer that it made tests that there is one.
class Operation {
 public:
  // The name is the mapping's: it begins the messages.
  Operation(OperationMapper& operationMapper, std::string_view name,
            llvm::ArrayRef<uint32_t> inputs, llvm::ArrayRef<uint32_t> outputs)
      : mapper(operationMapper),
        context(operationMapper.builder.context),
        name_(name),
        inputs_(inputs),
        outputs_(outputs) {}

  // ---- Refusing. Of several reasons the first counts and is logged.

  // We don't support this form; the rest of the model may still be fine.
  template <typename... Args>
  void Decline(fmt::format_string<Args...> format, Args&&... args) {
    if (Refuse(MapResult::kNotTaken)) {
      LogInfo("{}{}", name_, fmt::format(format, std::forward<Args>(args)...));
    }
  }
  void DeclineWithError(std::string_view text) {
    if (Refuse(MapResult::kNotTaken)) LogError("{}", text);
  }
  // The model is wrong.
  template <typename... Args>
  void Fail(fmt::format_string<Args...> format, Args&&... args) {
    if (Refuse(MapResult::kFailed)) LogError(format, std::forward<Args>(args)...);
  }
  // False when the operation is refused already.
  bool Refuse(MapResult result) {
    if (IsRefused()) return false;
    result_ = result;
    return true;
  }
  bool IsRefused() const { return result_ != MapResult::kMapped; }

  // Declines unless all of these inputs are constants.
  void NeedConstants(std::initializer_list<uint32_t> inputs, std::string_view otherwise);
  // Declines when the input is there and true: it asks for channels before height and width.
  void DeclineNchw(uint32_t i);
  // Declines volumes when an extent is open.
  void DeclineDynamicVolume();
  bool HasUnknownDimension() const;

  // ---- Inputs, by position. Numbers come from constants alone, and only from those of their type.

  uint32_t NumInputs() const { return inputs_.size(); }
  // An operand without a value for a position beyond the last.
  const OperandRecord& Operand(uint32_t i) const;
  qir::Tensor* In(uint32_t i);
  llvm::SmallVector<qir::Tensor*, 8> In(uint32_t first, uint32_t end);

  // Fails when the input holds something else. The message names the first of the types.
  bool NeedType(uint32_t i, std::initializer_list<qir::DataType> types);
  int32_t Int(uint32_t i);
  // Fails below `least`.
  uint32_t Count(uint32_t i, int32_t least = 1);
  QuirenFuseCode FuseCode(uint32_t i);
  bool Flag(uint32_t i);
  float Float(uint32_t i);
  // `count` values of a tensor, or zeros.
  llvm::ArrayRef<int32_t> Ints(uint32_t i, uint32_t count);

  // ---- Results

  uint32_t NumOutputs() const { return outputs_.size(); }
  const OperandRecord& Output(uint32_t i) const;
  // The type of a result. Declines an invalid one, in the name of the mapping or another.
  qir::Shape Out(uint32_t i = 0, std::string_view name = {});
  // The types of all results, whatever they are.
  llvm::SmallVector<qir::Shape, 4> OutTypes() const;

  // ---- Making layers

  // An Int32 tensor in the context. For real numbers, in any type, there is qir/Numbers.h.
  qir::Tensor* Constant(const qir::Dimensions& dims, llvm::ArrayRef<int32_t> values);

  // Null when the operation is refused.
  template <typename T, typename... Parameters>
  T* Create(llvm::ArrayRef<qir::Shape> results, llvm::ArrayRef<qir::Tensor*> inputs,
            Parameters&&... parameters) {
    if (IsRefused()) return nullptr;
    T* layer = mapper.builder.Create<T>(results, inputs, std::forward<Parameters>(parameters)...);
    if (!layer) {
      Fail("{}: no {} can be made", name_, qir::GetLayerKindName(T::kKind));
    } else if (!HasStatedExtents(name_, *layer)) {
      Refuse(MapResult::kFailed);
    }
    last_ = layer;
    return layer;
  }
  // A layer with the operation's one result.
  template <typename T, typename... Parameters>
  T* Emit(llvm::ArrayRef<qir::Tensor*> inputs, Parameters&&... parameters) {
    return Create<T>(Out(), inputs, std::forward<Parameters>(parameters)...);
  }
  // Applies the activation to the result of the last layer.
  void Activate(QuirenFuseCode fuseCode);

  // Enters the results of the last layer as the operation's.
  MapResult Finish();

  OperationMapper& mapper;
  qir::Context& context;

 private:
  template <typename T>
  T Scalar(uint32_t i);

  const std::string_view name_;
  const llvm::ArrayRef<uint32_t> inputs_;
  const llvm::ArrayRef<uint32_t> outputs_;
  MapResult result_ = MapResult::kMapped;
  qir::Layer* last_ = nullptr;
};

}  // namespace quiren
