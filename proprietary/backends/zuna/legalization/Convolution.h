#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

// Convolutions of every kind, made of those that the accelerator has.

namespace quiren::zuna {

void RewriteConv2D(Rewriter& rewriter, const qir::Conv2DLayer& layer);
void RewriteDepthwiseConv2D(Rewriter& rewriter, const qir::DepthwiseConv2DLayer& layer);
void RewriteFullyConnected(Rewriter& rewriter, const qir::FullyConnectedLayer& layer);
void RewriteGroupConv2D(Rewriter& rewriter, const qir::GroupConv2DLayer& layer);

// A single tap that skips pixels: these can be skipped beforehand.
bool IsStrided1x1Conv(const qir::Conv2DBase& layer);

}  // namespace quiren::zuna
