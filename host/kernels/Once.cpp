#include "host/kernels/Once.h"

#include <algorithm>
#include <array>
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

// XNNPACK reads a few bytes past the end of operands. Where that could end the process, this lets
// the operand point to a longer copy of its data, which is added to `copies`.
void MakeReadablePastEnd(std::vector<Tensor>& operands, std::vector<std::vector<uint8_t>>& copies) {
  for (Tensor& operand : operands) {
    if (XnnOperator::CanReadPastEnd(operand)) continue;
    auto& copy = copies.emplace_back(operand.Bytes() + XNN_EXTRA_BYTES);
    std::memcpy(copy.data(), operand.data, operand.Bytes());
    operand.data = copy.data();
  }
}

// Computes the operation by XNNPACK. Returns false if there is no XNNPACK operator for it, or if
// that fails.
bool RunOnXnnpack(const Operation& operation, Operands inputs, Operands outputs) {
  if (std::ranges::count(inputs, nullptr) != 0) return false;

  // Describe the inputs and the result anew, so that their data can be replaced by copies.
  std::vector<Tensor> operands;
  for (const Tensor* input : inputs) operands.push_back(*input);
  operands.push_back(*outputs[0]);
  const Tensor& result = operands.back();
  std::vector<const Tensor*> newInputs;
  for (size_t i = 0; i < inputs.size(); ++i) newInputs.push_back(&operands[i]);
  const std::array newOutputs = {&result};

  // XNNPACK reads a filter when the operator is created, so copies must be made before.
  std::vector<std::vector<uint8_t>> copies;
  const bool hasFilter = XnnOperator::PacksFilter(operation.op);
  if (hasFilter) MakeReadablePastEnd(operands, copies);
  const auto xnnOperator = XnnOperator::Create(operation, newInputs, newOutputs);
  if (!xnnOperator) return false;

  // Without a filter, copies are only made now, since most operations have no operator.
  if (!hasFilter) MakeReadablePastEnd(operands, copies);

  if (!xnnOperator->SetUp(/*pool=*/nullptr) || !xnnOperator->Run()) return false;
  const bool isCopy = result.data != outputs[0]->data;
  if (isCopy) std::memcpy(outputs[0]->data, result.data, result.Bytes());
  return true;
}

// Returns the elements of a tensor in half precision as 32-bit floats.
std::vector<float> ToFloats(const Tensor& tensor) {
  std::vector<float> floats(tensor.Count());
  Float16::ToFloats(tensor.As<uint16_t>(), floats.data(), floats.size());
  return floats;
}

// Returns the description of a tensor of the same shape whose elements are these floats.
Tensor WithFloats(Tensor tensor, std::vector<float>& floats) {
  tensor.type = Type::kFloat32;
  tensor.data = floats.data();
  return tensor;
}

// Computes an operation with a filter on half-precision operands by XNNPACK: converts the inputs to
// 32-bit floats, and the result back. Returns false for operations without a filter, for other
// types, and if XNNPACK doesn't compute the operation.
bool RunHalfPrecisionOnXnnpack(const Operation& operation, Operands inputs, Operands outputs) {
  if (!XnnOperator::PacksFilter(operation.op) || inputs[0]->type != Type::kFloat16) return false;

  std::vector<float> inputElements = ToFloats(*inputs[0]);
  std::vector<float> filterElements = ToFloats(*inputs[kFilter]);
  std::vector<float> biasElements = ToFloats(*inputs[kBias]);
  std::vector<float> resultElements(outputs[0]->Count());

  const Tensor input = WithFloats(*inputs[0], inputElements);
  const Tensor filter = WithFloats(*inputs[kFilter], filterElements);
  const Tensor bias = WithFloats(*inputs[kBias], biasElements);
  const Tensor result = WithFloats(*outputs[0], resultElements);
  const std::array floatInputs = {&input, &filter, &bias};
  const std::array floatOutputs = {&result};
  if (!RunOnXnnpack(operation, floatInputs, floatOutputs)) return false;

  Float16::FromFloats(resultElements.data(), outputs[0]->As<uint16_t>(), resultElements.size());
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
  bool isComputed = false;
  if (triesXnnpack) {
    isComputed = RunHalfPrecisionOnXnnpack(operation, inputs, outputs) ||
                 RunOnXnnpack(operation, inputs, outputs);
  }
  if (!isComputed) Compute(operation, inputs, outputs);
  return nullptr;
}

}  // namespace quiren::kernels
