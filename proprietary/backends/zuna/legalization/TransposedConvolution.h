#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

// Transposed convolutions: a picture with zeros between its pixels, and a plain window over it.

namespace quiren::zuna {

// The form that the accelerator has a command for.
qir::TransposeConv2DVariant* CreateTransposeConv2DVariant(qir::GraphBuilder& builder,
                                                          const qir::TransposeConv2DLayer& layer);

// Every pixel meets only those taps that don't fall on zeros. Pixels that meet the same ones, a
// phase, are a small convolution of their own, perhaps still too large for the buffers. Answers no
// layers when one meets no pixel.
bool CanDecomposeTransposeConv2DVariant(const qir::TransposeConv2DVariant& layer);
qir::LayerList DecomposeTransposeConv2DVariant(qir::Context& context,
                                               const qir::TransposeConv2DVariant& layer);

void RewriteTransposeConv2D(Rewriter& rewriter, const qir::TransposeConv2DLayer& layer);
void RewriteTransposeConv2DVariant(Rewriter& rewriter, const qir::TransposeConv2DVariant& layer);

}  // namespace quiren::zuna
