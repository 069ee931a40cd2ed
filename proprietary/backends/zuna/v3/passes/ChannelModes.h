#pragma once

#include <mlir/IR/Operation.h>

// How many channels of a pixel lie side by side: in a buffer of memory, which has its
// "BufferCMode", and in the blocks in which engines take tensors. See
// proprietary/backends/zuna/v3/dialect/BufferPitch.h.

namespace quiren::zuna::V3_0 {

// What a loader sees of its tensor's buffer. A view can leave some of the channels.
uint32_t GetBufferCModeForLoaderView(mlir::Operation* loader);

}  // namespace quiren::zuna::V3_0
