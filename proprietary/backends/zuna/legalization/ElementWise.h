#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

namespace quiren::zuna {

// Whether the accelerator has a command for this operation of a picture and `values`, one for each
// channel or one for all.
bool HasChannelWiseCommand(compiler::TargetId::Kind target, const qir::ElementWiseBase& layer,
                           const qir::Tensor& values);

// Operands whose extents differ: as one value for each channel, in pieces, or repeated.
void RewriteElementWise(Rewriter& rewriter, const qir::ElementWiseBase& layer);

// A layer that cuts off at these bounds. They are rounded to the steps of its operand, and those of
// its result can be finer.
void RewriteClamp(Rewriter& rewriter, const qir::Layer& layer, float low, float high);

}  // namespace quiren::zuna
