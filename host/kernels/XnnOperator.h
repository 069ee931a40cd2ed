#pragma once

#include <pthreadpool.h>
#include <xnnpack.h>

#include <functional>
#include <memory>
#include <vector>

#include "host/kernels/Kernels.h"

namespace quiren::kernels {

// An operation that XNNPACK computes. It follows its operands: their data may move between runs.
// Filters and biases are packed when it is made and not read again.
class XnnOperator {
 public:
  // Null for what XNNPACK doesn't compute as the plain kernel does, rounding aside. The operands
  // have passed Check.
  static std::unique_ptr<XnnOperator> Create(const Operation& operation, Operands inputs,
                                             Operands outputs);

  // Whether there is something behind the tensor's data, which is certain only as long as its page
  // goes on. XNNPACK reads XNN_EXTRA_BYTES there, also behind filters and results. Whatever they
  // are, they change no result, though valgrind takes the last pixels of some convolutions for
  // undefined.
  static bool IsReadable(const Tensor& operand);

  // Whether the operation packs its filter and bias; only constant ones can be.
  static bool Packs(Op op);

  // Allocates what it needs for operands of these extents; afterwards Run allocates nothing. The
  // work is cut up for the threads of this pool, or with null for the calling thread alone.
  bool SetUp(pthreadpool_t pool);
  bool Run();

  // Hands the addresses of x, y and other operands to XNNPACK. Only Create calls it, with what it
  // found out.
  using Setup =
      std::function<xnn_status(xnn_operator_t, const Tensor* x, const Tensor* y, pthreadpool_t)>;

  XnnOperator(xnn_operator_t op, Setup setup, std::vector<const Tensor*> operands);
  // What packs, on other operands of the same extents. Both use one packed filter, in turns.
  XnnOperator(const XnnOperator& same, const Tensor* x, const Tensor* y) : XnnOperator(same) {
    operands_ = {x, y};
  }

 private:
  std::shared_ptr<xnn_operator> op_;
  Setup setup_;
  std::vector<const Tensor*> operands_;
  std::vector<const void*> addresses_;  // with which setup_ last ran
  pthreadpool_t pool_ = nullptr;        // and on which
};

}  // namespace quiren::kernels
