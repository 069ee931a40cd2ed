#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

// Functions of whole rows: in halves, with the rows as pictures of one column for each.

namespace quiren::zuna {

void RewriteInstanceNorm(Rewriter& rewriter, const qir::InstanceNormLayer& layer);
void RewriteLayerNorm(Rewriter& rewriter, const qir::LayerNormLayer& layer);
void RewriteSoftMax(Rewriter& rewriter, const qir::SoftMaxLayer& layer);

}  // namespace quiren::zuna
