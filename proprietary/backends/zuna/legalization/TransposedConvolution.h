#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

// A plain convolution can compute the same as a transposed one if zeros are inserted between the
// pixels of the input, and the filter is turned by 180 degrees. The layer TransposeConv2DVariant
// stands for both steps and the plain convolution. Its `deconvRate` is the number of zeros between
// two pixels. Its operands are those of the transposed convolution, so its filter isn't turned yet.

namespace quiren::zuna {

// Adds the TransposeConv2DVariant that computes the same as `layer`, which must have no dilation,
// and a padding smaller than its window.
qir::TransposeConv2DVariant* CreateTransposeConv2DVariant(qir::GraphBuilder& builder,
                                                          const qir::TransposeConv2DLayer& layer);

// Decompose the layer into several small convolutions that skip the zeros between the pixels. For
// each output, some weights of the filter are multiplied by pixels, and the others by zeros. All
// outputs for which the same weights meet pixels are called a phase, and one small convolution with
// these weights computes them. It can still be too large for the accelerator's buffers.
//
// Decompose... returns the new layers, or none if a phase reads no pixel of the input. Only call it
// if CanDecompose... returns true.
bool CanDecomposeTransposeConv2DVariant(const qir::TransposeConv2DVariant& layer);
qir::LayerList DecomposeTransposeConv2DVariant(qir::Context& context,
                                               const qir::TransposeConv2DVariant& layer);

void RewriteTransposeConv2D(Rewriter& rewriter, const qir::TransposeConv2DLayer& layer);
void RewriteTransposeConv2DVariant(Rewriter& rewriter, const qir::TransposeConv2DVariant& layer);

}  // namespace quiren::zuna
