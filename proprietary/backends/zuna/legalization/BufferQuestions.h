#pragma once

#include <functional>

#include "qir/Layers.h"

namespace quiren {
struct CompilerOptions;
}

namespace quiren::zuna {

// What rewrites need to know about the accelerator. Each generation answers `fitsBuffers` with its
// tile search; tests answer whatever they need.
struct BufferQuestions {
  // Returns whether the buffers have room for a command that computes this layer.
  std::function<bool(const qir::Layer&)> fitsBuffers;
  // Returns whether the accelerator has a command for this layer.
  std::function<bool(const qir::DepthToSpaceLayer&)> supportsDepthToSpace;
  // Returns whether an element-wise command can take a second operand with the extents `second`,
  // and repeat it to the extents `first` by itself. Empty if the accelerator never does that.
  std::function<bool(const qir::Dimensions& first, const qir::Dimensions& second)> broadcasts = {};
};

}  // namespace quiren::zuna
