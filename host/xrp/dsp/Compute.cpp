/*
 * Runs a kernel once and turns any problem it reports into an exception.
 */
#include "host/xrp/dsp/Compute.h"

#include "host/kernels/Once.h"

namespace quiren::host::xrp {

void ComputeAll(const kernels::Operation& operation, kernels::Operands inputs,
                kernels::Operands outputs) {
  // A null pointer means that the kernel succeeded.
  if (const char* problem = kernels::RunOnce(operation, inputs, outputs)) {
    throw Failure(Code::kInvalidArgument, problem);
  }
}

}  // namespace quiren::host::xrp
