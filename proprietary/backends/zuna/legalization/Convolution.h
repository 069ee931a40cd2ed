#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

// Rewrites of convolutions and fully connected layers that have no command of their own, or don't
// fit the accelerator's buffers.

namespace quiren::zuna {

void RewriteConv2D(Rewriter& rewriter, const qir::Conv2DLayer& layer);
void RewriteDepthwiseConv2D(Rewriter& rewriter, const qir::DepthwiseConv2DLayer& layer);
void RewriteFullyConnected(Rewriter& rewriter, const qir::FullyConnectedLayer& layer);
void RewriteGroupConv2D(Rewriter& rewriter, const qir::GroupConv2DLayer& layer);

// RewriteConv2D and RewriteDepthwiseConv2D try the following functions, among others, one after
// another. ZUNA 3.0 chooses among them by rules of its own. Those that return a bool return false,
// and change nothing, if they don't apply to the layer.

// Replaces a dilated convolution by plain ones, one for each phase, and interleaves their results.
// See DilatedConvolution.h.
bool SplitDilated(Rewriter& rewriter, const qir::Conv2DBase& layer);
// If the stride of a 1x1 convolution isn't 1, the convolution only reads some of the pixels.
// Replaces it by a load, which copies these pixels, and a convolution with stride 1, which reads
// the copy.
bool SkipPixelsBeforehand(Rewriter& rewriter, const qir::Conv2DLayer& layer);
// Replaces a depthwise convolution by a plain one, which computes the same, if it has a single
// input channel, several outputs and a constant filter.
bool ReplaceByPlainConvolution(Rewriter& rewriter, const qir::DepthwiseConv2DLayer& layer);
// Replaces a convolution by several that read up to `channels` input channels each, and adds up
// their results.
void SplitInputChannels(Rewriter& rewriter, const qir::Conv2DLayer& layer, uint32_t channels);
// Replaces a depthwise convolution by several that compute up to `channels` channels each, and
// concatenates their results. The layer must have one output for each input channel.
void SplitChannels(Rewriter& rewriter, const qir::DepthwiseConv2DLayer& layer, uint32_t channels);

// Returns whether SkipPixelsBeforehand applies: whether the layer is a 1x1 convolution with a
// stride, and without padding or dilation.
bool IsStrided1x1Conv(const qir::Conv2DBase& layer);

}  // namespace quiren::zuna
