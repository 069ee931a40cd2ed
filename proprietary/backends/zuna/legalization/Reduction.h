#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

// Rewrites of layers that reduce whole axes to a single element, such as a sum over all channels.
// Most of them become pools.

namespace quiren::zuna {

// Turns a mean over any axes into pools. For ZUNA 3.0.
void RewriteMeanAsPools(Rewriter& rewriter, const qir::MeanLayer& layer);
// Turns a mean over height and width into pools, for ZUNA 1.5 to 2.1. For ZUNA 2.0 and 2.1, it does
// the same with a mean over the channels.
void RewriteMean(Rewriter& rewriter, const qir::MeanLayer& layer);
void RewriteReduceMax(Rewriter& rewriter, const qir::ReduceMaxLayer& layer);
void RewriteReduceMin(Rewriter& rewriter, const qir::ReduceMinLayer& layer);
void RewriteSum(Rewriter& rewriter, const qir::SumLayer& layer);

}  // namespace quiren::zuna
