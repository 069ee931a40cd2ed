#include "host/kernels/XnnOperator.h"

#include <algorithm>

#include "host/kernels/XnnBuilder.h"

namespace quiren::kernels {

// Creates the operator of XNNPACK, and remembers which operands its runs need.
std::unique_ptr<XnnOperator> XnnOperator::Create(const Operation& operation, Operands inputs,
                                                 Operands outputs) {
  if (inputs.empty()) return nullptr;
  static const bool initialised = xnn_initialize(nullptr) == xnn_status_success;
  if (!initialised) return nullptr;

  BuiltOperator built = BuildXnnOperator({operation.op, operation.attributes, inputs, outputs});
  if (built.op == nullptr) return nullptr;
  std::vector<const Tensor*> operands(inputs.begin(), inputs.end());
  if (PacksFilter(operation.op)) operands.resize(1);  // the filter and the bias aren't needed again
  operands.push_back(outputs[0]);
  return std::make_unique<XnnOperator>(built.op, std::move(built.setup), std::move(operands));
}

bool XnnOperator::CanReadPastEnd(const Tensor& operand) {
  constexpr uintptr_t kPageSize = 4096;  // the smallest page of common machines
  const uintptr_t last = reinterpret_cast<uintptr_t>(operand.data) + operand.Bytes() - 1;
  return last / kPageSize == (last + XNN_EXTRA_BYTES) / kPageSize;
}

bool XnnOperator::PacksFilter(Op op) {
  return op == Op::kConv2D || op == Op::kDepthwiseConv2D || op == Op::kTransposeConv2D ||
         op == Op::kFullyConnected;
}

XnnOperator::XnnOperator(xnn_operator_t op, Setup setup, std::vector<const Tensor*> operands)
    : op_(op, xnn_delete_operator),
      setup_(std::move(setup)),
      operands_(std::move(operands)),
      addresses_(operands_.size()) {}

bool XnnOperator::SetUp(pthreadpool_t pool) {
  for (size_t i = 0; i < operands_.size(); ++i) addresses_[i] = operands_[i]->data;
  pool_ = pool;
  return setup_(op_.get(), operands_.front(), operands_.back(), pool) == xnn_status_success;
}

// Computes the operation. If XNNPACK may have outdated addresses of the operands, first tells it
// the current ones.
bool XnnOperator::Run() {
  // XNNPACK's operator `op_` holds the addresses of the operands. They are outdated if an operand
  // has moved since the last run. If another XnnOperator shares `op_`, it may have replaced them by
  // the addresses of its own operands.
  const bool haveMoved = !std::equal(
      operands_.begin(), operands_.end(), addresses_.begin(),
      [](const Tensor* operand, const void* address) { return operand->data == address; });
  const bool isShared = op_.use_count() > 1;
  if ((haveMoved || isShared) && !SetUp(pool_)) return false;
  return xnn_run_operator(op_.get(), pool_) == xnn_status_success;
}

}  // namespace quiren::kernels
