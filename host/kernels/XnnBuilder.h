// Creates the XNNPACK operator that computes an operation.
#pragma once

#include "host/kernels/Call.h"
#include "host/kernels/XnnOperator.h"

namespace quiren::kernels {

struct BuiltOperator {
  xnn_operator_t op = nullptr;  // owned by the caller
  XnnOperator::Setup setup;
};

// Returns a nullptr in `op` if XNNPACK has no operator that computes the same as the plain kernel,
// or if that is as fast. XNNPACK must be initialised.
BuiltOperator BuildXnnOperator(const Call& call);

}  // namespace quiren::kernels
