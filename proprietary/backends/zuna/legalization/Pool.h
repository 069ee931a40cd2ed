#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

namespace quiren::zuna {

void RewriteAvgPool2D(Rewriter& rewriter, const qir::AvgPool2DLayer& layer);
void RewriteL2Pool2D(Rewriter& rewriter, const qir::L2Pool2DLayer& layer);
void RewriteMaxPool2D(Rewriter& rewriter, const qir::MaxPool2DLayer& layer);
void RewriteMinPool2D(Rewriter& rewriter, const qir::MinPool2DLayer& layer);

// Pools of volumes become two 2-D pools: one over height and width, and one over the depth.
void RewriteAvgPool3D(Rewriter& rewriter, const qir::AvgPool3DLayer& layer);
void RewriteL2Pool3D(Rewriter& rewriter, const qir::L2Pool3DLayer& layer);
void RewriteMaxPool3D(Rewriter& rewriter, const qir::MaxPool3DLayer& layer);
void RewriteMinPool3D(Rewriter& rewriter, const qir::MinPool3DLayer& layer);

}  // namespace quiren::zuna
