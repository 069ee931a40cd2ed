#pragma once

#include <pthreadpool.h>
#include <xnnpack.h>

#include <functional>
#include <memory>
#include <vector>

#include "host/kernels/Kernels.h"

namespace quiren::kernels {

// An operation that XNNPACK computes. It keeps pointers to its operands and reads their addresses
// again for each run, so their data may move between runs. Only filters and biases are copied, in a
// packed form, when it is created.
class XnnOperator {
 public:
  // Returns nullptr if XNNPACK can't compute the operation, would compute something else than the
  // plain kernel, rounding aside, or wouldn't be faster. The operands must have passed Check.
  static std::unique_ptr<XnnOperator> Create(const Operation& operation, Operands inputs,
                                             Operands outputs);

  // Returns whether the XNN_EXTRA_BYTES behind the tensor's data can certainly be read, because
  // they lie in the same page of memory. XNNPACK reads them behind all operands, even filters and
  // results. Their values change no result, though valgrind reports the last pixels of some
  // convolutions as undefined.
  static bool CanReadPastEnd(const Tensor& operand);

  // Returns whether the operation has a filter and a bias, which are packed. They must be constant.
  static bool PacksFilter(Op op);

  // Prepares runs with operands of their present shapes, so that Run allocates no memory. The work
  // is divided among the threads of `pool`. If that is nullptr, the calling thread does it all.
  bool SetUp(pthreadpool_t pool);
  bool Run();

  // Tells XNNPACK the shapes and addresses of the operands: the first input `x`, the result `y`,
  // and others that the function holds.
  using Setup =
      std::function<xnn_status(xnn_operator_t, const Tensor* x, const Tensor* y, pthreadpool_t)>;

  // For Create and std::make_unique only.
  XnnOperator(xnn_operator_t op, Setup setup, std::vector<const Tensor*> operands);

  // Creates a copy of `same`, whose operation has a filter, for another input and result of the
  // same shapes. Both use one packed filter, so they can't run at the same time.
  XnnOperator(const XnnOperator& same, const Tensor* x, const Tensor* y) : XnnOperator(same) {
    operands_ = {x, y};
  }

 private:
  std::shared_ptr<xnn_operator> op_;
  Setup setup_;
  std::vector<const Tensor*> operands_;
  // The addresses of the operands' data, and the threads, that setup_ was last called with.
  std::vector<const void*> addresses_;
  pthreadpool_t pool_ = nullptr;
};

}  // namespace quiren::kernels
