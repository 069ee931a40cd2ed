#include "host/kernels/Once.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "host/kernels/XnnOperator.h"
#include "qir/Float16.h"

namespace quiren::kernels {
namespace {

// The largest operation that is accepted. Plain loops take minutes for it.
constexpr int64_t kMaxIterations = int64_t{1} << 37;

// The smallest operation that Way::kByWork gives to XNNPACK, which takes time to prepare each one.
constexpr int64_t kMinIterationsForXnnpack = 1000;

// Computes the operation by XNNPACK. Returns false if there is no XNNPACK operator for it, or if
// that fails.
bool RunOnXnnpack(const Operation& operation, Operands inputs, Operands outputs) {
  if (std::ranges::count(inputs, nullptr) != 0) return false;

  // Describe the inputs and the result anew, so that their data can be replaced by copies.
  std::vector<Tensor> operands;
  for (const Tensor* input : inputs) operands.push_back(*input);
  operands.push_back(*outputs[0]);
  std::vector<const Tensor*> pointers;
  for (const Tensor& operand : operands) pointers.push_back(&operand);

  // XNNPACK reads a few bytes past the end of operands. Where that could end the process, it gets a
  // longer copy.
  std::vector<std::vector<uint8_t>> copies;
  const auto copyWhereNeeded = [&] {
    for (Tensor& operand : operands) {
      if (XnnOperator::CanReadPastEnd(operand)) continue;
      auto& copy = copies.emplace_back(operand.Bytes() + XNN_EXTRA_BYTES);
      std::memcpy(copy.data(), operand.data, operand.Bytes());
      operand.data = copy.data();
    }
  };

  // An operator with a filter reads it when it is created, so its operands must be copied before.
  // For all others, wait until there is an operator: XNNPACK has none for most operations, and
  // copying would be wasted time.
  const bool hasFilter = XnnOperator::PacksFilter(operation.op);
  if (hasFilter) copyWhereNeeded();

  const Operands all(pointers);
  const auto xnnOperator = XnnOperator::Create(operation, all.first(inputs.size()), all.last(1));
  if (!xnnOperator) return false;

  if (!hasFilter) copyWhereNeeded();
  if (!xnnOperator->SetUp(/*pool=*/nullptr) || !xnnOperator->Run()) return false;

  const Tensor& result = operands.back();
  if (result.data != outputs[0]->data) {
    std::memcpy(outputs[0]->data, result.data, result.Bytes());
  }
  return true;
}

// Computes an operation with a filter on half-precision operands by XNNPACK: converts the inputs to
// 32-bit floats, and the result back. Returns false for operations without a filter, for other
// types, and if XNNPACK doesn't compute the operation.
bool RunHalfPrecisionOnXnnpack(const Operation& operation, Operands inputs, Operands outputs) {
  if (!XnnOperator::PacksFilter(operation.op) || inputs[0]->type != Type::kFloat16) return false;

  // Make a tensor of floats for each operand, and fill those of the inputs.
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

// Checks the operation, and computes it by XNNPACK if that is wanted and possible, or otherwise by
// the plain loop.
const char* RunOnce(const Operation& operation, Operands inputs, Operands outputs, Way way) {
  if (const char* problem = Check(operation, inputs, outputs)) return problem;
  const int64_t iterations = EstimateIterations(operation, inputs, outputs);
  if (iterations > kMaxIterations) return "it asks for too much work";

  const bool triesXnnpack =
      way == Way::kFast || (way == Way::kByWork && iterations >= kMinIterationsForXnnpack);
  if (!triesXnnpack || (!RunHalfPrecisionOnXnnpack(operation, inputs, outputs) &&
                        !RunOnXnnpack(operation, inputs, outputs))) {
    Compute(operation, inputs, outputs);
  }
  return nullptr;
}

}  // namespace quiren::kernels
