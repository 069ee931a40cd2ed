/*
 * Gives a mapping checked access to the operands of one operation, and publishes what its last
 * layer computes. A position leads to an operand index, and this to the caller's record or to a
 * tensor in the mapper's table. RequireType checks a type and ReadScalar copies the bytes;
 * ReadInt, ReadFlag and ReadFloat combine both. The first failure stays in `result_`, and layers
 * are no longer created after it. Finish has to come last: it enters the outputs of `lastLayer_`
 * into the table, where later operations find them.
 */
#include "api/mapping/Operation.h"

#include <cstring>
#include <limits>

#include "api/ModelTypes.h"
#include "api/mapping/OperandTensor.h"
#include "qir/Float16.h"

namespace quiren {

using qir::DataType;

namespace {

// Returns the record that stands for an input or output that isn't there.
const OperandRecord& GetMissingOperand() {
  // Never destroyed, since other threads may still compile while the process ends.
  static const OperandRecord& missing = *new auto([] {
    // Runs once, at the first call, even if several threads make it at the same time.
    OperandRecord operand;
    operand.lifetime = OperandLifetime::kNoValue;
    return operand;
  }());
  return missing;
}

}  // namespace

void Operation::RequireConstants(std::initializer_list<uint32_t> inputs, std::string_view reason) {
  const auto isConstant = [this](uint32_t i) { return InputRecord(i).IsConstant(); };
  if (!std::ranges::all_of(inputs, isConstant)) MarkUnsupported(": {}", reason);
}

// The count is checked first because the flag is optional: without it, the operation passes.
void Operation::MarkUnsupportedIfNchw(uint32_t i) {
  if (i < NumInputs() && ReadFlag(i)) MarkUnsupported(": NCHW format not supported");
}

void Operation::MarkUnsupportedIfDynamicVolume() {
  constexpr size_t kVolumeRank = 5;  // N, D, H, W, C
  const auto isVolume = [this](uint32_t operand) {
    return mapper.operands[operand].dimensions.size() >= kVolumeRank;
  };
  const bool hasVolume = llvm::any_of(inputs_, isVolume) || llvm::any_of(outputs_, isVolume);
  if (hasVolume && HasUnknownDimension()) MarkUnsupported(" not support [5D + dynamic shape] case");
}

// Looks for 0 because these are the caller's records. Only ConvertOperandType turns a 0 into
// kDynamic.
bool Operation::HasUnknownDimension() const {
  const auto isDynamic = [](const OperandRecord& operand) {
    return std::ranges::count(operand.dimensions, 0u) != 0;
  };
  return isDynamic(InputRecord(0)) || isDynamic(OutputRecord(0));
}

// `inputs_[i]` needs no check of its own, since MapOperation has compared the indexes with the
// number of operands.
const OperandRecord& Operation::InputRecord(uint32_t i) const {
  return i < NumInputs() ? mapper.operands[inputs_[i]] : GetMissingOperand();
}

const OperandRecord& Operation::OutputRecord(uint32_t i) const {
  return i < NumOutputs() ? mapper.operands[outputs_[i]] : GetMissingOperand();
}

qir::Tensor* Operation::Input(uint32_t i) {
  qir::Tensor* tensor = i < NumInputs() ? mapper.tensors[inputs_[i]] : nullptr;
  if (!tensor) {
    MarkInvalid(
        "{}: input {} is no constant, no input of the model and no result of an earlier operation",
        name_, i);
  }
  return tensor;
}

llvm::SmallVector<qir::Tensor*, 8> Operation::Inputs(uint32_t first, uint32_t end) {
  llvm::SmallVector<qir::Tensor*, 8> tensors;
  // A missing tensor stays in the list as nullptr, so that the others keep their positions. Input
  // has refused the operation by then, so Create doesn't use the list.
  for (uint32_t i = first; i < end; ++i) tensors.push_back(Input(i));
  return tensors;
}

template <typename T>
T Operation::ReadScalar(uint32_t i) {
  const OperandRecord& operand = InputRecord(i);
  T value{};
  if (operand.valuePointer && operand.valueLength >= sizeof(T)) {
    // Copies the bytes because the caller's value needn't be aligned for T. A longer value is
    // accepted, and only its first bytes are read.
    std::memcpy(&value, operand.valuePointer, sizeof(T));
  } else {
    MarkUnsupported(": input {} is no constant of {} bytes", i, sizeof(T));
  }
  return value;
}

bool Operation::RequireType(uint32_t i, std::initializer_list<DataType> types) {
  const OperandTypeInfo* info = FindOperandType(InputRecord(i).type);
  // Unlike in ConvertOperandType, a type that isn't in the table counts as Invalid here, not as
  // UInt32, so it doesn't pass as an integer.
  const DataType type = info ? info->dataType : DataType::Invalid;
  // A missing input has no type that could be wrong.
  if (InputRecord(i).lifetime == OperandLifetime::kNoValue || std::ranges::count(types, type)) {
    return true;
  }
  MarkInvalid("{}: input {} holds {}, expected {}", name_, i, type, *types.begin());
  return false;
}

void Operation::CheckIndexes(uint32_t i, uint32_t tensor, uint32_t axis) {
  const qir::Tensor *indexes = Input(i), *indexed = Input(tensor);
  // Also keeps the code below from using a nullptr that Input returned.
  if (IsRefused()) return;
  if (indexes->shape.type != DataType::Int32) return;  // refused when the graph is verified

  // The length isn't known if it is dynamic, or if the tensor has no such axis.
  const qir::Dimensions& dims = indexed->shape;
  const bool isLengthKnown = axis < dims.GetRank() && dims[axis] != qir::kDynamic;
  constexpr uint32_t kNoLimit = std::numeric_limits<uint32_t>::max();
  const uint32_t limit = isLengthKnown ? dims[axis] : kNoLimit;

  for (const int32_t index : qir::GetConstantValues<int32_t>(indexes)) {
    // For an axis of length 4, the indexes 0 to 3 pass, while 4 and -1 are refused. Without a
    // known length, the limit is above the largest int32_t, so only the first condition can hold.
    if (index < 0 || static_cast<uint32_t>(index) >= limit) {
      MarkInvalid("{}: index {} lies outside of its axis, which has {}", name_, index, limit);
    }
  }
}

// A UInt32 above 2147483647 comes out negative: 3000000000 is read as -1294967296, which ReadCount
// then refuses if `least` is 0 or more.
int32_t Operation::ReadInt(uint32_t i) {
  return RequireType(i, {DataType::Int32, DataType::UInt32}) ? ReadScalar<int32_t>(i) : 0;
}

uint32_t Operation::ReadCount(uint32_t i, int32_t least) {
  const int32_t value = ReadInt(i);
  // After a refusal the value can be 0, even if `least` is 1, so a mapping must not divide by it
  // unchecked.
  if (value >= least || IsRefused()) return static_cast<uint32_t>(value);
  MarkInvalid("{}: input {} is {}, expected {} or more", name_, i, value, least);
  return static_cast<uint32_t>(least);
}

QuirenFuseCode Operation::ReadFuseCode(uint32_t i) {
  const int32_t code = ReadInt(i);
  // The range has to match the cases in AppendActivation, which creates nothing for other codes.
  if (code >= QUIREN_FUSED_NONE && code <= QUIREN_FUSED_RELU6) {
    return static_cast<QuirenFuseCode>(code);
  }
  MarkInvalid("{}: input {} is {}, which is no fuse code", name_, i, code);
  return QUIREN_FUSED_NONE;
}

// Returns the value of a Boolean input. Also accepts an Int32, but reads only its lowest byte.
bool Operation::ReadFlag(uint32_t i) {
  return RequireType(i, {DataType::Boolean, DataType::Int32}) && ReadScalar<uint8_t>(i) != 0;
}

// The length decides how the bits are read, not the type. In half precision, 0x3C00 gives 1.0.
float Operation::ReadFloat(uint32_t i) {
  if (!RequireType(i, {DataType::Float32, DataType::Float16})) return 0;
  // A value of two bytes is in half precision.
  if (InputRecord(i).valueLength == sizeof(uint16_t)) {
    return static_cast<float>(Float16::FromBits(ReadScalar<uint16_t>(i)));
  }
  return ReadScalar<float>(i);
}

llvm::ArrayRef<int32_t> Operation::ReadInts(uint32_t i, uint32_t count) {
  const auto values = qir::GetConstantValues<int32_t>(Input(i));
  if (RequireType(i, {DataType::Int32}) && values.size() >= count) return values.take_front(count);
  MarkUnsupported(": input {} is no constant of {} values", i, count);
  // The vector ends with this statement, so the zeros have to be copied into the context. There
  // are `count` of them, so the mapping can still index the result.
  return context.CopyArray<int32_t>(std::vector<int32_t>(count));
}

qir::Shape Operation::ResultShape(uint32_t i, std::string_view name) {
  const qir::Shape shape = ConvertOperandType(context, OutputRecord(i));
  if (shape.type == qir::DataType::Invalid) {
    if (Refuse(MapResult::kNotTaken)) {
      LogInfo("{} does not support invalid shape.", name.empty() ? name_ : name);
    }
  }
  return shape;
}

llvm::SmallVector<qir::Shape, 4> Operation::ResultShapes() const {
  llvm::SmallVector<qir::Shape, 4> shapes;
  for (uint32_t i = 0; i < NumOutputs(); ++i) {
    shapes.push_back(ConvertOperandType(context, OutputRecord(i)));
  }
  return shapes;
}

qir::Tensor* Operation::CreateInt32Constant(const qir::Dimensions& dims,
                                            llvm::ArrayRef<int32_t> values) {
  return context.CreateConstant(qir::Shape(qir::DataType::Int32, dims), values);
}

// Creates a layer that applies an activation function, if there is one, to the result of the layer
// that was created last. The operation has an input that names the function, its fuse code.
void Operation::AppendActivation(QuirenFuseCode fuseCode) {
  // Has to come before the use of `lastLayer_`, which is nullptr if Create failed. The mapping
  // must have created a layer before this call.
  if (IsRefused()) return;
  qir::OpResult* result = lastLayer_->GetOutput();
  switch (fuseCode) {
    case QUIREN_FUSED_NONE:
      break;
    case QUIREN_FUSED_RELU:
      // This layer becomes `lastLayer_`, so Finish publishes the activated result and not the one
      // before it.
      Create<qir::ReLULayer>(result->shape, {result});
      break;
    case QUIREN_FUSED_RELU1:
      Create<qir::ReLU1Layer>(result->shape, {result});
      break;
    case QUIREN_FUSED_RELU6:
      Create<qir::ReLU6Layer>(result->shape, {result});
      break;
  }
}

MapResult Operation::Finish() {
  if (IsRefused()) return result_;
  // If the operation has 3 outputs and the layer 2, the third gets no tensor here, and Input
  // refuses a later operation that reads it.
  for (uint32_t i = 0; i < std::min(NumOutputs(), lastLayer_->GetNumOutputs()); ++i) {
    if (!mapper.SetResult(outputs_[i], lastLayer_->GetOutput(i))) return MapResult::kFailed;
  }
  return result_;
}

}  // namespace quiren
