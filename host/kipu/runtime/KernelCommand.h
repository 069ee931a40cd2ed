// How the operation libraries record their kernels.
#pragma once

#include "host/kernels/Once.h"
#include "quiren/proprietary/kipu/Runtime.h"

namespace quiren::host::kipu {

// An operand as a part of a buffer with these extents, of elements of the operand's type.
struct KernelOperand {
  kernels::Tensor tensor;  // without data
  quiren::kipu::ClBuffer* buffer = nullptr;
  kernels::Shape extents;  // as many as the tensor has; at most four
  kernels::Shape begin;
};

struct KernelCommand {
  kernels::Operation operation;
  kernels::Way way = kernels::Way::kByWork;
  std::vector<KernelOperand> inputs, outputs;
  std::string name;  // "<what>_L<layer>_T<tile>"
};

// As clBatchCopyBufferAdvanceVYK, for kernels.
__attribute__((visibility("default"))) quiren::kipu::Status RecordKernel(
    quiren::kipu::ClBatch* batch, const KernelCommand& command, uint32_t waitCount,
    quiren::kipu::ClBatchEvent* const* waits, quiren::kipu::ClBatchEvent** event);

}  // namespace quiren::host::kipu
