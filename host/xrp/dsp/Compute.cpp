#include "host/xrp/dsp/Compute.h"

#include <cstring>
#include <vector>

#include "host/kernels/XnnOperator.h"

namespace quiren::host::xrp {
namespace {

// A record that has been changed may ask for days of work. This is minutes, even for plain loops.
constexpr int64_t kMostSteps = int64_t{1} << 37;

// XNNPACK reads a little past the end of its operands, where there is something for sure only as
// long as the page goes on.
bool IsReadable(const Tensor& tensor) {
  constexpr uintptr_t kPage = 4096;
  const uintptr_t last = reinterpret_cast<uintptr_t>(tensor.data) + tensor.Bytes() - 1;
  return last / kPage == (last + XNN_EXTRA_BYTES) / kPage;
}

bool ComputeFast(const kernels::Operation& operation, kernels::Operands inputs,
                 kernels::Operands outputs) {
  if (std::ranges::count(inputs, nullptr) != 0) return false;
  std::vector<Tensor> operands;
  for (const Tensor* input : inputs) operands.push_back(*input);
  std::vector<const Tensor*> pointers;
  for (const Tensor& operand : operands) pointers.push_back(&operand);
  const auto fast = kernels::XnnOperator::Create(operation, pointers, outputs);
  if (!fast) return false;
  if (kernels::XnnOperator::Packs(operation.op)) operands.resize(1);
  std::vector<std::vector<uint8_t>> copies;
  for (Tensor& operand : operands) {
    if (IsReadable(operand)) continue;
    auto& copy = copies.emplace_back(operand.Bytes() + XNN_EXTRA_BYTES);
    std::memcpy(copy.data(), operand.data, operand.Bytes());
    operand.data = copy.data();
  }
  return fast->SetUp(nullptr) && fast->Run(nullptr);
}

}  // namespace

void ComputeAll(const kernels::Operation& operation, kernels::Operands inputs,
                kernels::Operands outputs) {
  if (const char* problem = kernels::Check(operation, inputs, outputs)) {
    throw Failure(Code::kInvalidArgument, problem);
  }
  Require(kernels::Work(operation, inputs, outputs) <= kMostSteps, "it asks for too much work");
  if (!ComputeFast(operation, inputs, outputs)) kernels::Compute(operation, inputs, outputs);
}

}  // namespace quiren::host::xrp
