#include "host/kernels/Once.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "host/kernels/XnnOperator.h"
#include "qir/Float16.h"

namespace quiren::kernels {
namespace {

// The greatest work, as counted by Work, that is accepted. Plain loops take minutes for it.
constexpr int64_t kMaxWork = int64_t{1} << 37;

// The least work that is given to XNNPACK. For less, a plain loop is done before XNNPACK has made
// an operator.
constexpr int64_t kMinWorkForXnnpack = 1000;

// Computes the operation with XNNPACK. Returns false if XNNPACK can't compute it.
bool RunOnXnnpack(const Operation& operation, Operands inputs, Operands outputs) {
  if (std::ranges::count(inputs, nullptr) != 0) return false;
  std::vector<Tensor> operands;  // the inputs and the result
  for (const Tensor* input : inputs) operands.push_back(*input);
  operands.push_back(*outputs[0]);
  std::vector<const Tensor*> pointers;
  for (const Tensor& operand : operands) pointers.push_back(&operand);

  // XNNPACK reads past the end of operands. Those where this could fail get a longer copy.
  std::vector<std::vector<uint8_t>> copies;
  const auto copyUnreadable = [&] {
    for (Tensor& operand : operands) {
      if (XnnOperator::CanReadPastEnd(operand)) continue;
      auto& copy = copies.emplace_back(operand.Bytes() + XNN_EXTRA_BYTES);
      std::memcpy(copy.data(), operand.data, operand.Bytes());
      operand.data = copy.data();
    }
  };

  // Filters are read as soon as the operator is created. Operands of other operations are copied
  // later: XNNPACK has operators for few of them, and without one the copies would be wasted.
  const bool hasFilter = XnnOperator::PacksFilter(operation.op);
  if (hasFilter) copyUnreadable();
  const Operands all(pointers);
  const auto xnnOperator = XnnOperator::Create(operation, all.first(inputs.size()), all.last(1));
  if (!xnnOperator) return false;
  if (!hasFilter) copyUnreadable();
  if (!xnnOperator->SetUp(/*pool=*/nullptr) || !xnnOperator->Run()) return false;

  const Tensor& result = operands.back();
  if (result.data != outputs[0]->data) {
    std::memcpy(outputs[0]->data, result.data, result.Bytes());
  }
  return true;
}

// Computes an operation on halves with XNNPACK, which only takes floats. Converting all operands is
// worth the time if the operation has a filter. Returns false for any other operation.
bool RunHalvesAsFloats(const Operation& operation, Operands inputs, Operands outputs) {
  if (!XnnOperator::PacksFilter(operation.op) || inputs[0]->type != Type::kFloat16) return false;
  std::vector<std::vector<float>> memory;
  std::vector<Tensor> tensors;
  for (const Operands operands : {inputs, outputs}) {
    for (const Tensor* operand : operands) {
      Tensor& floats = tensors.emplace_back(*operand);
      floats.type = Type::kFloat32;
      floats.data = memory.emplace_back(operand->Count()).data();
    }
  }
  for (size_t i = 0; i < inputs.size(); ++i) {
    Float16::ToFloats(inputs[i]->As<uint16_t>(), memory[i].data(), inputs[i]->Count());
  }

  std::vector<const Tensor*> pointers;
  for (const Tensor& tensor : tensors) pointers.push_back(&tensor);
  const Operands all(pointers);
  if (!RunOnXnnpack(operation, all.first(inputs.size()), all.subspan(inputs.size()))) return false;
  Float16::FromFloats(memory.back().data(), outputs[0]->As<uint16_t>(), outputs[0]->Count());
  return true;
}

}  // namespace

const char* RunOnce(const Operation& operation, Operands inputs, Operands outputs, Way way) {
  if (const char* problem = Check(operation, inputs, outputs)) return problem;
  const int64_t work = Work(operation, inputs, outputs);
  if (work > kMaxWork) return "it asks for too much work";
  const bool triesXnnpack =
      way == Way::kFast || (way == Way::kByWork && work >= kMinWorkForXnnpack);
  if (!triesXnnpack || (!RunHalvesAsFloats(operation, inputs, outputs) &&
                        !RunOnXnnpack(operation, inputs, outputs))) {
    Compute(operation, inputs, outputs);
  }
  return nullptr;
}

}  // namespace quiren::kernels
