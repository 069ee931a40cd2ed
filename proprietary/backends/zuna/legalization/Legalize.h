#pragma once

#include <functional>
#include <optional>

#include "common/TargetId.h"
#include "qir/Rewrite.h"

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

// What the layer becomes on ZUNA 1.5 to 2.1: no layers when it runs as it is, nothing when it can't
// run. New layers, tensors and constants belong to `context`; the layer itself isn't touched.
std::optional<qir::Expansion> Legalize(qir::Context& context, qir::Layer& layer,
                                       compiler::TargetId::Kind target,
                                       const CompilerOptions& options,
                                       const BufferQuestions& questions);

}  // namespace quiren::zuna
