#include "host/kernels/Once.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "host/kernels/XnnOperator.h"
#include "qir/Float16.h"

namespace quiren::kernels {
namespace {

// Minutes, even for plain loops.
constexpr int64_t kMostSteps = int64_t{1} << 37;

// With fewer steps, a plain loop is done before an operator is packed.
constexpr int64_t kWorthPacking = 1000;

bool RunFast(const Operation& operation, Operands inputs, Operands outputs) {
  if (std::ranges::count(inputs, nullptr) != 0) return false;
  std::vector<Tensor> operands;
  for (const Tensor* input : inputs) operands.push_back(*input);
  operands.push_back(*outputs[0]);
  std::vector<const Tensor*> pointers;
  for (const Tensor& operand : operands) pointers.push_back(&operand);
  std::vector<std::vector<uint8_t>> copies;
  const auto copyUnreadable = [&] {
    for (Tensor& operand : operands) {
      if (XnnOperator::IsReadable(operand)) continue;
      auto& copy = copies.emplace_back(operand.Bytes() + XNN_EXTRA_BYTES);
      std::memcpy(copy.data(), operand.data, operand.Bytes());
      operand.data = copy.data();
    }
  };
  // Filters are read when the operator is made. Of other operations XNNPACK computes but a few, and
  // the rest shall not be copied in vain.
  const bool packs = XnnOperator::Packs(operation.op);
  if (packs) copyUnreadable();
  const Operands all(pointers);
  const auto fast = XnnOperator::Create(operation, all.first(inputs.size()), all.last(1));
  if (!fast) return false;
  if (!packs) copyUnreadable();
  if (!fast->SetUp(nullptr) || !fast->Run()) return false;
  const Tensor& result = operands.back();
  if (result.data != outputs[0]->data) {
    std::memcpy(outputs[0]->data, result.data, result.Bytes());
  }
  return true;
}

// XNNPACK doesn't compute with halves. What has a filter is worth the way there and back.
bool RunAsFloats(const Operation& operation, Operands inputs, Operands outputs) {
  if (!XnnOperator::Packs(operation.op) || inputs[0]->type != Type::kFloat16) return false;
  std::vector<std::vector<float>> memory;
  std::vector<Tensor> tensors;
  for (const Operands operands : {inputs, outputs}) {
    for (const Tensor* operand : operands) {
      Tensor& wide = tensors.emplace_back(*operand);
      wide.type = Type::kFloat32;
      wide.data = memory.emplace_back(operand->Count()).data();
    }
  }
  for (size_t i = 0; i < inputs.size(); ++i) {
    Float16::ToFloats(inputs[i]->As<uint16_t>(), memory[i].data(), inputs[i]->Count());
  }
  std::vector<const Tensor*> pointers;
  for (const Tensor& tensor : tensors) pointers.push_back(&tensor);
  const Operands all(pointers);
  if (!RunFast(operation, all.first(inputs.size()), all.subspan(inputs.size()))) return false;
  Float16::FromFloats(memory.back().data(), outputs[0]->As<uint16_t>(), outputs[0]->Count());
  return true;
}

}  // namespace

const char* RunOnce(const Operation& operation, Operands inputs, Operands outputs, Way way) {
  if (const char* problem = Check(operation, inputs, outputs)) return problem;
  const int64_t work = Work(operation, inputs, outputs);
  if (work > kMostSteps) return "it asks for too much work";
  const bool isWorth = way == Way::kFast || (way == Way::kByWork && work >= kWorthPacking);
  if (!isWorth ||
      (!RunAsFloats(operation, inputs, outputs) && !RunFast(operation, inputs, outputs))) {
    Compute(operation, inputs, outputs);
  }
  return nullptr;
}

}  // namespace quiren::kernels
