// What a command does with its tensors, one function a stage. Each reads its own fields, and its
// tables through the command; all throw CommandError.
//
//   input -> Convolve -> Pool -> Combine <-> Activate -> Pool -> Rearrange -> output
#pragma once

#include "host/zuna/Command.h"

namespace quiren::host::zuna {

Tensor Convolve(const Command& command, const Tensor& input);

// Also resizes. What comes out has so many rows and columns.
Tensor Pool(const Command& command, const Tensor& input, uint32_t rows, uint32_t columns);

// The element-wise operation. The second operand, where there is one, is as large as the first or
// has a value for each channel.
Tensor Combine(const Command& command, const Tensor& input, const Tensor* second, Type result);

Tensor Activate(const Command& command, const Tensor& input, Type result);

// Input and output have extents that belong together, as the next function tells.
Tensor Rearrange(const Command& command, const Tensor& input, const Extents& output);

// Those of the input that becomes `output`, given its batches and channels.
Extents GetExtentsToRearrange(const Command& command, uint32_t batches, uint32_t channels,
                              const Extents& output);

}  // namespace quiren::host::zuna
