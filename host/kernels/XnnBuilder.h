// Finds the operator of XNNPACK that computes an operation, and its arguments.
#pragma once

#include "host/kernels/Call.h"
#include "host/kernels/XnnOperator.h"

namespace quiren::kernels {

struct BuiltOperator {
  xnn_operator_t op = nullptr;  // the caller's to delete
  XnnOperator::Setup setup;
};

// Without an operator for what XNNPACK doesn't compute as the plain kernel does. XNNPACK is
// initialised.
BuiltOperator BuildXnnOperator(const Call& call);

}  // namespace quiren::kernels
