#pragma once

#include <mlir/IR/Operation.h>

// Each buffer in memory has a channel mode, which tells how much room a pixel takes there (see
// proprietary/backends/zuna/v3/dialect/BufferPitch.h). The annotation "BufferCMode" tells it. The
// blocks in which engines read and write tensors have a channel mode, too.

namespace quiren::zuna::V3_0 {

// A channel mode for tensors of at most 4 channels. Tensors with more channels mostly have the
// mode kDefaultCMode, which is 16.
inline constexpr uint32_t kNarrowCMode = 4;
// A channel mode for tensors with a single channel. Not all loaders can read tensors with this
// mode.
inline constexpr uint32_t kSingleCMode = 1;

// The index of the operand that is the tensor which a loader loads. Operand 0 is its configuration.
inline constexpr unsigned kLoaderInput = 1;

// Returns the channel mode of the tensor that a loader reads. If this tensor is a view of a buffer,
// its mode can differ from that of the buffer.
uint32_t GetBufferCModeForLoaderView(mlir::Operation* loader);

}  // namespace quiren::zuna::V3_0
