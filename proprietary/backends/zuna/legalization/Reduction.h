#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

// One number out of many, made by pools.

namespace quiren::zuna {

// With pools for any axes; single ones for pictures of up to 2^20 pixels. For ZUNA 3.0.
void RewriteMeanAsPools(Rewriter& rewriter, const qir::MeanLayer& layer);
void RewriteMean(Rewriter& rewriter, const qir::MeanLayer& layer);
void RewriteReduceMax(Rewriter& rewriter, const qir::ReduceMaxLayer& layer);
void RewriteReduceMin(Rewriter& rewriter, const qir::ReduceMinLayer& layer);
void RewriteSum(Rewriter& rewriter, const qir::SumLayer& layer);

}  // namespace quiren::zuna
