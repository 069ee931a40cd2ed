#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

// Layers that only move elements: loads and stores with steps do that.

namespace quiren::zuna {

// One behind the other; a single tensor stays.
qir::Tensor* Concat(qir::GraphBuilder& builder, llvm::ArrayRef<qir::Tensor*> tensors,
                    uint32_t axis);
// The tensor so many times behind itself, doubled again and again.
qir::Tensor* TileAlongAxis(qir::GraphBuilder& builder, qir::Tensor* tensor, uint32_t axis,
                           uint32_t count);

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
