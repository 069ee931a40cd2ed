#include "proprietary/backends/vpu/engines/Operands.h"

namespace quiren::vpu {

// Lets the command read a tensor of the network through one of its input slots. The slot needs the
// number of a buffer, which isn't known yet. So this function declares the tensor's data, and
// remembers where in the commands the number has to be written. Does nothing if an optional operand
// is left out.
void Operands::BindInput(uint32_t slot, const qir::Tensor* tensor) {
  if (!tensor || tensor->IsInvalid()) return;
  if (const qir::Constant* constant = AsConstant(tensor)) {
    objects_.AddConstant(*constant, constant->size);
  } else {
    objects_.Add(*tensor, tensor->shape.GetByteSize());
  }

  // If the tensor is the result of another command, that command has to run first.
  if (tensor->IsOpResult()) dependencies_.push_back(tensor->GetId());
  bindings_.Add(position_ + offsetof(CommandRecord, inputIndexes) + slot * sizeof(uint16_t),
                tensor->GetId(), dla::Binding::k16Bits);
}

void Operands::BindInput(uint32_t slot, uint64_t size, dla::ObjectFiller fill) {
  const qir::Dimensions dims{static_cast<uint32_t>(size)};
  const qir::Tensor* tensor = context_.CreateTensor({qir::DataType::UInt8, dims});
  objects_.AddConstant(*tensor, size, std::move(fill));
  bindings_.Add(position_ + offsetof(CommandRecord, inputIndexes) + slot * sizeof(uint16_t),
                tensor->GetId(), dla::Binding::k16Bits);
}

void Operands::BindOutput(uint32_t slot, const qir::Tensor& tensor) {
  objects_.Add(tensor, tensor.shape.GetByteSize());
  bindings_.Add(position_ + offsetof(CommandRecord, outputIndexes) + slot * sizeof(uint16_t),
                tensor.GetId(), dla::Binding::k16Bits);
}

void Operands::BindScratch(uint32_t slot, uint64_t size) {
  const qir::Dimensions dims{static_cast<uint32_t>(size)};
  const qir::Tensor* tensor = context_.CreateTensor({qir::DataType::UInt8, dims});
  objects_.AddConstant(
      *tensor, size, [](uint8_t* memory, uint64_t capacity) { std::memset(memory, 0, capacity); });
  bindings_.Add(position_ + offsetof(CommandRecord, outputIndexes) + slot * sizeof(uint16_t),
                tensor->GetId(), dla::Binding::k16Bits);
}

void BindAllInputs(const Job& job, const CommandRecord&, Operands& operands) {
  for (uint32_t i = 0; i < job.layer.GetNumInputs(); ++i) {
    operands.BindInput(i, job.layer.GetInput(i));
  }
}

void BindTwoOperands(const Job& job, const CommandRecord&, Operands& operands) {
  const auto& layer = static_cast<const qir::TwoOperandLayer&>(job.layer);
  operands.BindInput(0, layer.GetFirstInput());
  operands.BindInput(1, layer.GetSecondInput());
}

// The layer has the condition last, the command has it first.
void BindSelect(const Job& job, const CommandRecord&, Operands& operands) {
  enum SelectOperand : uint32_t { kFirst, kSecond, kCondition };
  operands.BindInput(0, job.layer.GetInput(kCondition));
  operands.BindInput(1, job.layer.GetInput(kFirst));
  operands.BindInput(2, job.layer.GetInput(kSecond));
}

}  // namespace quiren::vpu
