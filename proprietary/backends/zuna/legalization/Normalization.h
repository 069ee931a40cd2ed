#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

// Rewrites of layers that normalise rows, or the channels of each image. Their steps are computed
// in 16-bit floats.

namespace quiren::zuna {

void RewriteInstanceNorm(Rewriter& rewriter, const qir::InstanceNormLayer& layer);
void RewriteLayerNorm(Rewriter& rewriter, const qir::LayerNormLayer& layer);
void RewriteSoftMax(Rewriter& rewriter, const qir::SoftMaxLayer& layer);

}  // namespace quiren::zuna
