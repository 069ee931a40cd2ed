// How the operation libraries record their kernels.
#pragma once

#include "host/kernels/Once.h"
#include "quiren/proprietary/kipu/Runtime.h"

namespace quiren::host::kipu {

// An operand as a part of a buffer with these extents, of elements of the operand's type.
struct KernelOperand {
  kernels::Tensor tensor;  // without data
  quiren::kipu::Buffer buffer;
  kernels::Shape extents;  // as many as the tensor has; at most four
  kernels::Shape begin;
};

struct KernelCommand {
  kernels::Operation operation;
  kernels::Way way = kernels::Way::kByWork;
  std::vector<KernelOperand> inputs = {}, outputs = {};
  std::string name = {};  // "<what>_L<layer>_T<tile>"
};

// The event that is done when the kernel is. Null, and a line in the log: nothing was recorded.
__attribute__((visibility("default"))) quiren::kipu::BatchEvent RecordKernel(
    quiren::kipu::ClBatch* batch, const KernelCommand& command,
    const std::vector<quiren::kipu::BatchEvent>& waits);

}  // namespace quiren::host::kipu
