#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

// Layers that only move elements: loads and stores with steps do that.

namespace quiren::zuna {

// Pixel (y, x) of every part goes to (y * rows + i, x * columns + j) of the result, where i and j
// count the parts row by row.
qir::Tensor* Interleave(qir::GraphBuilder& builder, const qir::Shape& result,
                        llvm::ArrayRef<qir::Tensor*> parts, uint32_t rows, uint32_t columns);

void RewriteBatchToSpace(Rewriter& rewriter, const qir::BatchToSpaceLayer& layer);
void RewriteDepthToSpace(Rewriter& rewriter, const qir::DepthToSpaceLayer& layer);
void RewriteSlice(Rewriter& rewriter, const qir::SliceLayer& layer);
void RewriteSpaceToBatch(Rewriter& rewriter, const qir::SpaceToBatchLayer& layer);
void RewriteSpaceToDepth(Rewriter& rewriter, const qir::SpaceToDepthLayer& layer);
void RewriteStridedSlice(Rewriter& rewriter, const qir::StridedSliceLayer& layer);
void RewriteTranspose(Rewriter& rewriter, const qir::TransposeLayer& layer);

}  // namespace quiren::zuna
