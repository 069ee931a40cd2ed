#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

namespace quiren::zuna {

// Returns whether the accelerator has a channel-wise command for this operation. Such a command
// takes one value of `values` for each channel of the other operand, or a single one for all
// channels.
bool HasChannelWiseCommand(compiler::TargetId::Kind target, const qir::ElementWiseBase& layer,
                           const qir::Tensor& values);

// Rewrites operations whose operands have different extents. They become channel-wise operations,
// are cut into pieces, or the smaller operand is repeated. Also rewrites divisions and squared
// differences, for which there is no command.
void RewriteElementWise(Rewriter& rewriter, const qir::ElementWiseBase& layer);

// Rewrites a layer that clamps its operand to the range from `low` to `high`. The accelerator
// rounds these bounds to the scale of the operand. If the result has a finer scale, that would be
// visible, so the operand is usually converted to the type of the result first.
void RewriteClamp(Rewriter& rewriter, const qir::Layer& layer, float low, float high);

}  // namespace quiren::zuna
