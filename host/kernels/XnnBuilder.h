// Creates the XNNPACK operator that computes an operation.
#pragma once

#include "host/kernels/Call.h"
#include "host/kernels/XnnOperator.h"

namespace quiren::kernels {

// An operator of XNNPACK, and the function that tells it its operands.
struct BuiltOperator {
  xnn_operator_t op = nullptr;  // owned by the caller
  XnnOperator::Setup setup;
};

// Creates the operator for a call. Leaves `op` as nullptr if the plain kernel should compute the
// call, for the reasons that XnnOperator::Create lists. XNNPACK must be initialised.
BuiltOperator BuildXnnOperator(const Call& call);

}  // namespace quiren::kernels
