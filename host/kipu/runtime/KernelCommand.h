// The function by which the KIPU's libraries of operations record kernels in a batch of commands.
#pragma once

#include "host/kernels/Once.h"
#include "quiren/proprietary/kipu/Runtime.h"

namespace quiren::host::kipu {

// An input or output of a kernel. It can be a part of a buffer, such as a tile of an image.
// `extents` and `begin` have as many dimensions as the tensor, at most four.
struct KernelOperand {
  kernels::Tensor tensor;  // without data
  quiren::kipu::Buffer buffer;
  kernels::Shape extents;  // the extents of the whole buffer, in elements
  kernels::Shape begin;    // where the tensor begins in the buffer, along each dimension
};

struct KernelCommand {
  kernels::Operation operation;
  kernels::Way way = kernels::Way::kByWork;
  std::vector<KernelOperand> inputs = {}, outputs = {};
  std::string name = {};  // "<what>_L<layer>_T<tile>"
};

// Records a kernel that runs after the events in `waits`. Returns an event for commands that have
// to wait for this one. Returns nullptr, and logs an error, if the kernel couldn't be recorded.
__attribute__((visibility("default"))) quiren::kipu::BatchEvent RecordKernel(
    quiren::kipu::ClBatch* batch, const KernelCommand& command,
    const std::vector<quiren::kipu::BatchEvent>& waits);

}  // namespace quiren::host::kipu
