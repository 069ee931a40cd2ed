#pragma once

#include <functional>

#include "qir/Layers.h"

namespace quiren {
struct CompilerOptions;
}

namespace quiren::zuna {

// What rewrites ask of the tile search, and tests answer as they need.
struct BufferQuestions {
  // Does a command for this layer fit the accelerator's buffers?
  std::function<bool(const qir::Layer&)> fitsBuffers;
  // Does the accelerator rearrange this layer's blocks itself?
  std::function<bool(const qir::DepthToSpaceLayer&)> supportsDepthToSpace;
  // Does it repeat the second operand of an element-wise layer itself? None when it never does.
  std::function<bool(const qir::Dimensions& first, const qir::Dimensions& second)> broadcasts = {};
};

}  // namespace quiren::zuna
