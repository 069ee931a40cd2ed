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

// Returns the operand's data, or a longer copy of them, which is kept in `copy`. XNNPACK reads a
// few bytes past the end of the data, and without a copy, that could end the process.
void* GetDataForXnnpack(const Tensor& operand, std::vector<uint8_t>& copy) {
  if (XnnOperator::CanReadPastEnd(operand)) return operand.data;
  copy.resize(operand.Bytes() + XNN_EXTRA_BYTES);
  std::memcpy(copy.data(), operand.data, operand.Bytes());
  return copy.data();
}

// Creates the XNNPACK operator for an operation on these operands. Returns nullptr if there is
// none. Only the data of a filter and its bias are read here. The operator reads the others when it
// runs.
std::unique_ptr<XnnOperator> CreateOperator(const Operation& operation,
                                            const std::vector<Tensor>& inputs,
                                            const Tensor& result) {
  std::vector<const Tensor*> inputPointers;
  for (const Tensor& input : inputs) inputPointers.push_back(&input);
  const std::array outputPointers = {&result};
  if (!XnnOperator::PacksFilter(operation.op)) {
    return XnnOperator::Create(operation, inputPointers, outputPointers);
  }

  // Make sure that XNNPACK can read the filter and the bias, which it does only once, in Create.
  Tensor filter = inputs[kFilter], bias = inputs[kBias];
  std::vector<uint8_t> filterCopy, biasCopy;
  filter.data = GetDataForXnnpack(filter, filterCopy);
  bias.data = GetDataForXnnpack(bias, biasCopy);
  inputPointers[kFilter] = &filter;
  inputPointers[kBias] = &bias;
  return XnnOperator::Create(operation, inputPointers, outputPointers);
}

// Computes the operation by XNNPACK. Returns false if XNNPACK has no operator for it, or if XNNPACK
// fails.
bool RunOnXnnpack(const Operation& operation, Operands inputs, Operands outputs) {
  if (std::ranges::count(inputs, nullptr) != 0) return false;

  // Copy the description of each operand, but not its data. XNNPACK gets these copies, whose `data`
  // can then point to other memory than the caller's.
  std::vector<Tensor> xnnInputs;
  for (const Tensor* input : inputs) xnnInputs.push_back(*input);
  Tensor xnnResult = *outputs[0];
  const auto xnnOperator = CreateOperator(operation, xnnInputs, xnnResult);
  if (!xnnOperator) return false;

  // XNNPACK reads a few bytes past the end of each input. If these bytes might not be readable,
  // GetDataForXnnpack makes a longer copy of the input. An operator with a filter has already read
  // the filter and the bias, so it only needs the first input.
  const size_t inputsToRead = XnnOperator::PacksFilter(operation.op) ? 1 : inputs.size();
  std::vector<std::vector<uint8_t>> inputCopies(inputsToRead);
  for (size_t i = 0; i < inputsToRead; ++i) {
    xnnInputs[i].data = GetDataForXnnpack(*inputs[i], inputCopies[i]);
  }
  std::vector<uint8_t> resultCopy;
  xnnResult.data = GetDataForXnnpack(*outputs[0], resultCopy);

  if (!xnnOperator->SetUp(/*pool=*/nullptr) || !xnnOperator->Run()) return false;
  if (!resultCopy.empty()) std::memcpy(outputs[0]->data, resultCopy.data(), xnnResult.Bytes());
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
