#pragma once

#include <pthreadpool.h>
#include <xnnpack.h>

#include <functional>
#include <memory>
#include <vector>

#include "host/kernels/Kernels.h"

namespace quiren::kernels {

// An operation that XNNPACK computes. It points to the operands, whose data may move between runs.
// Only filters and biases are copied, when the operator is created: XNNPACK packs them, that is,
// brings them into the order in which it reads them.
class XnnOperator {
 public:
  // Returns nullptr if XNNPACK can't compute the operation, wouldn't be faster than the plain
  // kernel, or would give wrong results. Two differences from the plain kernel are accepted:
  // results may be rounded differently, and the sigmoid of huge numbers can be NaN. The operands
  // must have passed Check.
  static std::unique_ptr<XnnOperator> Create(const Operation& operation, Operands inputs,
                                             Operands outputs);

  // Returns whether the XNN_EXTRA_BYTES behind the tensor's data can certainly be read, because
  // they lie in the same page of memory. XNNPACK may read them behind any operand, even filters and
  // results. Their values change no result, though valgrind reports the last pixels of some
  // convolutions as undefined.
  static bool CanReadPastEnd(const Tensor& operand);

  // Returns whether the operation has a filter and a bias. These are packed when the operator is
  // created, so they must be constant.
  static bool PacksFilter(Op op);

  // Prepares runs. The operands must still have the shapes that they had in Create. The work is
  // divided among the threads of `pool`. If that is nullptr, the calling thread does it all.
  // Returns false if XNNPACK refuses.
  bool SetUp(pthreadpool_t pool);
  // Computes the operation. Returns false if XNNPACK fails.
  bool Run();

  // A function that tells XNNPACK the shapes and addresses of the operands: the first input `x` and
  // the result `y`. For operations such as kAdd, the function object also holds a pointer to the
  // second input.
  using Setup =
      std::function<xnn_status(xnn_operator_t, const Tensor* x, const Tensor* y, pthreadpool_t)>;

  // This constructor is only public because Create calls it through std::make_unique.
  XnnOperator(xnn_operator_t op, Setup setup, std::vector<const Tensor*> operands);

  // Creates an operator that does the same as `other`, which must have a filter, with another input
  // and result of the same shapes. Both use one packed filter, so they can't run at the same time.
  XnnOperator(const XnnOperator& other, const Tensor* x, const Tensor* y) : XnnOperator(other) {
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
