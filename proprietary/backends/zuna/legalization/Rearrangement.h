#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

// Rewrites of layers that only move elements. Most of them become loads, which can read every n-th
// row and column, and stores or concatenations of what was loaded.

namespace quiren::zuna {

// Returns the concatenation of the tensors along `axis`, or the tensor itself if there is only one.
qir::Tensor* Concat(qir::GraphBuilder& builder, llvm::ArrayRef<qir::Tensor*> tensors,
                    uint32_t axis);
// Returns the tensor repeated `count` times along `axis`. Doubles it again and again, which takes
// few concatenations.
qir::Tensor* TileAlongAxis(qir::GraphBuilder& builder, qir::Tensor* tensor, uint32_t axis,
                           uint32_t count);

// Returns the offset of a load that begins at element `index` along `axis`. The offset always has
// the axes n, h, w and c. A tensor with fewer axes has the last of these: with a `rank` of 2, for
// example, axis 0 is w.
NNTesseract GetPositionOnAxis(uint32_t axis, uint32_t rank, uint32_t index);

void RewriteBatchToSpace(Rewriter& rewriter, const qir::BatchToSpaceLayer& layer);
void RewriteDepthToSpace(Rewriter& rewriter, const qir::DepthToSpaceLayer& layer);
void RewritePack(Rewriter& rewriter, const qir::PackLayer& layer);
void RewriteReverse(Rewriter& rewriter, const qir::ReverseLayer& layer);
void RewriteSlice(Rewriter& rewriter, const qir::SliceLayer& layer);
void RewriteSpaceToBatch(Rewriter& rewriter, const qir::SpaceToBatchLayer& layer);
void RewriteSpaceToDepth(Rewriter& rewriter, const qir::SpaceToDepthLayer& layer);
void RewriteSplit(Rewriter& rewriter, const qir::SplitLayer& layer);
void RewriteStridedSlice(Rewriter& rewriter, const qir::StridedSliceLayer& layer);
void RewriteTile(Rewriter& rewriter, const qir::TileLayer& layer);
void RewriteTranspose(Rewriter& rewriter, const qir::TransposeLayer& layer);
void RewriteUnpack(Rewriter& rewriter, const qir::UnpackLayer& layer);

}  // namespace quiren::zuna
