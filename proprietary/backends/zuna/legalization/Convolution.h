#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

// Convolutions of every kind, made of those that the accelerator has.

namespace quiren::zuna {

void RewriteConv2D(Rewriter& rewriter, const qir::Conv2DLayer& layer);
void RewriteDepthwiseConv2D(Rewriter& rewriter, const qir::DepthwiseConv2DLayer& layer);
void RewriteFullyConnected(Rewriter& rewriter, const qir::FullyConnectedLayer& layer);
void RewriteGroupConv2D(Rewriter& rewriter, const qir::GroupConv2DLayer& layer);

// Single steps of these, for generations that choose among them by other rules. They answer whether
// they apply.

// One plain convolution for each phase of a dilated one; their results are interleaved.
bool SplitDilated(Rewriter& rewriter, const qir::Conv2DBase& layer);
// Takes the pixels that the layer reads, then computes them all.
bool SkipPixelsBeforehand(Rewriter& rewriter, const qir::Conv2DLayer& layer);
// One channel that becomes many, each with a filter of its own, is what plain convolutions do.
bool MakePlain(Rewriter& rewriter, const qir::DepthwiseConv2DLayer& layer);
// Computes so many input channels at a time, and adds up what comes out.
void SplitInputChannels(Rewriter& rewriter, const qir::Conv2DLayer& layer, uint32_t channels);
// So many channels at a time, side by side. Each has a single output.
void SplitChannels(Rewriter& rewriter, const qir::DepthwiseConv2DLayer& layer, uint32_t channels);

// A single tap that skips pixels: these can be skipped beforehand.
bool IsStrided1x1Conv(const qir::Conv2DBase& layer);

}  // namespace quiren::zuna
