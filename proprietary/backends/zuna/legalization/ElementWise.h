#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

namespace quiren::zuna {

// Returns whether the accelerator has a channel-wise command for this operation. Such a command
// takes one value of `values` for each channel of the other operand, or a single one for all
// channels. From ZUNA 2.0 on, also returns true for divisions and squared differences, since the
// operations that replace them have such commands.
bool HasChannelWiseCommand(compiler::TargetId::Kind target, const qir::ElementWiseBase& layer,
                           const qir::Tensor& values);

// Rewrites an operation whose operands have different extents. Normally, this function makes it a
// channel-wise operation, cuts the larger operand into pieces, or repeats the smaller one. Also
// rewrites divisions and squared differences, for which there is no command. Can also exchange the
// operands.
void RewriteElementWise(Rewriter& rewriter, const qir::ElementWiseBase& layer);

// Rewrites a layer that clamps its operand to the range from `low` to `high`. The accelerator
// rounds these bounds to the scale of the operand. If that would be visible in the result, because
// it has a finer scale, the operand is usually converted to the type of the result first.
void RewriteClamp(Rewriter& rewriter, const qir::Layer& layer, float low, float high);

}  // namespace quiren::zuna
