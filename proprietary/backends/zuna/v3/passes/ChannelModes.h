#pragma once

#include <mlir/IR/Operation.h>

// The channel mode of a buffer in memory, its note "BufferCMode", says to a multiple of how many
// channels each pixel is filled up. The blocks in which engines take a tensor have a channel mode,
// too. See proprietary/backends/zuna/v3/dialect/BufferPitch.h.

namespace quiren::zuna::V3_0 {

// Tensors of at most 4 channels have this mode. Most others have kDefaultCMode, which is 16.
inline constexpr uint32_t kNarrowCMode = 4;

// The operand of a loader that is the tensor which it loads. Operand 0 is its configuration.
inline constexpr unsigned kLoaderInput = 1;

// Returns the channel mode that the buffer of a loader's tensor has for the loader. It can differ
// from the buffer's own mode if the loader reads the buffer through a view.
uint32_t GetBufferCModeForLoaderView(mlir::Operation* loader);

}  // namespace quiren::zuna::V3_0
