#include "api/mapping/Operation.h"

#include <cstring>

#include "api/ModelTypes.h"
#include "api/mapping/OperandTensor.h"
#include "qir/Float16.h"

namespace quiren {

using qir::DataType;

namespace {

const OperandRecord& GetMissingOperand() {
  static const OperandRecord missing = [] {
    OperandRecord operand;
    operand.lifetime = OperandLifetime::kNoValue;
    return operand;
  }();
  return missing;
}

}  // namespace

void Operation::NeedConstants(std::initializer_list<uint32_t> inputs, std::string_view otherwise) {
  const auto isConstant = [this](uint32_t i) { return Operand(i).IsConstant(); };
  if (!std::ranges::all_of(inputs, isConstant)) Decline(": {}", otherwise);
}

void Operation::DeclineNchw(uint32_t i) {
  if (i < NumInputs() && Flag(i)) Decline(": NCHW format not supported");
}

void Operation::DeclineDynamicVolume() {
  const auto isVolume = [this](uint32_t i) { return mapper.operands[i].dimensions.size() >= 5; };
  const bool hasVolume = llvm::any_of(inputs_, isVolume) || llvm::any_of(outputs_, isVolume);
  if (hasVolume && HasUnknownDimension()) Decline(" not support [5D + dynamic shape] case");
}

bool Operation::HasUnknownDimension() const {
  const auto isOpen = [](const OperandRecord& operand) {
    return std::ranges::count(operand.dimensions, 0u) != 0;
  };
  return isOpen(Operand(0)) || isOpen(Output(0));
}

const OperandRecord& Operation::Operand(uint32_t i) const {
  return i < NumInputs() ? mapper.operands[inputs_[i]] : GetMissingOperand();
}

const OperandRecord& Operation::Output(uint32_t i) const {
  return i < NumOutputs() ? mapper.operands[outputs_[i]] : GetMissingOperand();
}

qir::Tensor* Operation::In(uint32_t i) {
  qir::Tensor* tensor = i < NumInputs() ? mapper.tensors[inputs_[i]] : nullptr;
  if (!tensor) {
    Fail("{}: input {} is no constant, no input of the model and no result of an earlier operation",
         name_, i);
  }
  return tensor;
}

llvm::SmallVector<qir::Tensor*, 8> Operation::In(uint32_t first, uint32_t end) {
  llvm::SmallVector<qir::Tensor*, 8> tensors;
  for (uint32_t i = first; i < end; ++i) tensors.push_back(In(i));
  return tensors;
}

template <typename T>
T Operation::Scalar(uint32_t i) {
  const OperandRecord& operand = Operand(i);
  T value{};
  if (operand.valuePointer && operand.valueLength >= sizeof(T)) {
    std::memcpy(&value, operand.valuePointer, sizeof(T));
  } else {
    Decline(": input {} is no constant of {} bytes", i, sizeof(T));
  }
  return value;
}

bool Operation::NeedType(uint32_t i, std::initializer_list<DataType> types) {
  const OperandTypeInfo* info = FindOperandType(Operand(i).type);
  const DataType type = info ? info->dataType : DataType::Invalid;
  // What is missing has no type.
  if (Operand(i).lifetime == OperandLifetime::kNoValue || std::ranges::count(types, type)) {
    return true;
  }
  Fail("{}: input {} holds {}, expected {}", name_, i, type, *types.begin());
  return false;
}

int32_t Operation::Int(uint32_t i) {
  return NeedType(i, {DataType::Int32, DataType::UInt32}) ? Scalar<int32_t>(i) : 0;
}

uint32_t Operation::Count(uint32_t i, int32_t least) {
  const int32_t value = Int(i);
  if (value >= least || IsRefused()) return static_cast<uint32_t>(value);
  Fail("{}: input {} is {}, expected {} or more", name_, i, value, least);
  return static_cast<uint32_t>(least);
}

QuirenFuseCode Operation::FuseCode(uint32_t i) {
  const int32_t code = Int(i);
  if (code >= QUIREN_FUSED_NONE && code <= QUIREN_FUSED_RELU6) {
    return static_cast<QuirenFuseCode>(code);
  }
  Fail("{}: input {} is {}, which is no fuse code", name_, i, code);
  return QUIREN_FUSED_NONE;
}

// Some callers give a number.
bool Operation::Flag(uint32_t i) {
  return NeedType(i, {DataType::Boolean, DataType::Int32}) && Scalar<uint8_t>(i) != 0;
}

float Operation::Float(uint32_t i) {
  if (!NeedType(i, {DataType::Float32, DataType::Float16})) return 0;
  // The parameters of half-precision operations are halves, too.
  if (Operand(i).valueLength == sizeof(uint16_t)) {
    return static_cast<float>(Float16::FromBits(Scalar<uint16_t>(i)));
  }
  return Scalar<float>(i);
}

llvm::ArrayRef<int32_t> Operation::Ints(uint32_t i, uint32_t count) {
  const auto values = qir::GetConstantValues<int32_t>(In(i));
  if (NeedType(i, {DataType::Int32}) && values.size() >= count) return values.take_front(count);
  Decline(": input {} is no constant of {} values", i, count);
  return context.CopyArray<int32_t>(std::vector<int32_t>(count));
}

qir::Shape Operation::Out(uint32_t i, std::string_view name) {
  const qir::Shape type = ConvertOperandType(context, Output(i));
  if (type.type == qir::DataType::Invalid) {
    if (Refuse(MapResult::kNotTaken)) {
      LogInfo("{} does not support invalid shape.", name.empty() ? name_ : name);
    }
  }
  return type;
}

llvm::SmallVector<qir::Shape, 4> Operation::OutTypes() const {
  llvm::SmallVector<qir::Shape, 4> types;
  for (uint32_t i = 0; i < NumOutputs(); ++i) {
    types.push_back(ConvertOperandType(context, Output(i)));
  }
  return types;
}

qir::Tensor* Operation::Constant(const qir::Dimensions& dims, llvm::ArrayRef<int32_t> values) {
  return context.CreateConstant(qir::Shape(qir::DataType::Int32, dims), values);
}

void Operation::Activate(QuirenFuseCode fuseCode) {
  if (IsRefused()) return;
  qir::OpResult* result = last_->GetOutput();
  const auto add = [&]<typename T>(std::type_identity<T>) { Create<T>(result->shape, {result}); };
  switch (fuseCode) {
    case QUIREN_FUSED_NONE:
      return;
    case QUIREN_FUSED_RELU:
      return add(std::type_identity<qir::ReLULayer>());
    case QUIREN_FUSED_RELU1:
      return add(std::type_identity<qir::ReLU1Layer>());
    case QUIREN_FUSED_RELU6:
      return add(std::type_identity<qir::ReLU6Layer>());
  }
}

MapResult Operation::Finish() {
  if (IsRefused()) return result_;
  for (uint32_t i = 0; i < std::min(NumOutputs(), last_->GetNumOutputs()); ++i) {
    if (!mapper.SetResult(outputs_[i], last_->GetOutput(i))) return MapResult::kFailed;
  }
  return result_;
}

}  // namespace quiren
