#pragma once

#include <functional>

#include "qir/Layers.h"

namespace quiren {
struct CompilerOptions;
}

namespace quiren::zuna {

// Functions by which rewrites find out what the accelerator can compute. `fitsBuffers` searches for
// tiles on ZUNA 1.5 to 2.1, and tries to compile the layer on ZUNA 3.0.
struct BufferQuestions {
  // Returns whether the buffers have room for the commands that compute this layer. Also returns
  // false if the accelerator has no commands for that.
  std::function<bool(const qir::Layer&)> fitsBuffers;
  // Returns whether the accelerator has a command for this layer.
  std::function<bool(const qir::DepthToSpaceLayer&)> supportsDepthToSpace;
  // Returns whether an element-wise command can take a second operand with the extents `second`,
  // and repeat it to the extents `first` by itself. Empty if the accelerator never does that.
  std::function<bool(const qir::Dimensions& first, const qir::Dimensions& second)> broadcasts = {};
};

}  // namespace quiren::zuna
