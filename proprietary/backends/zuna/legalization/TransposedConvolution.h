#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

// A transposed convolution is the same as a plain one over a spread input, which has zeros between
// its pixels. The accelerator has a command for this form, the layer TransposeConv2DVariant. Its
// `deconvRate` is the number of zeros between two pixels.

namespace quiren::zuna {

// Adds the TransposeConv2DVariant that computes the same as `layer`.
qir::TransposeConv2DVariant* CreateTransposeConv2DVariant(qir::GraphBuilder& builder,
                                                          const qir::TransposeConv2DLayer& layer);

// Replace the layer by several small convolutions that skip the zeros. To compute an output, only
// those weights matter that don't fall on zeros. The outputs for which these are the same weights
// are called a phase, and are the result of a small convolution with these weights. The small
// convolutions can still be too large for the accelerator's buffers.
//
// CanDecompose... returns whether that is possible. Decompose... returns the new layers, or none if
// a phase reads no pixel of the input.
bool CanDecomposeTransposeConv2DVariant(const qir::TransposeConv2DVariant& layer);
qir::LayerList DecomposeTransposeConv2DVariant(qir::Context& context,
                                               const qir::TransposeConv2DVariant& layer);

void RewriteTransposeConv2D(Rewriter& rewriter, const qir::TransposeConv2DLayer& layer);
void RewriteTransposeConv2DVariant(Rewriter& rewriter, const qir::TransposeConv2DVariant& layer);

}  // namespace quiren::zuna
