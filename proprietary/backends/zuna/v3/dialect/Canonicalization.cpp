#include "proprietary/backends/zuna/v3/dialect/Queries.h"

// Patterns for MLIR's canonicaliser: views that change nothing go, loaders take over what they can
// do themselves, and one operation alone answers for the memory of a tensor.

namespace mlir::zuna::V3_0 {
namespace {

using quiren::NNTesseract;
using quiren::qir::Dimensions;

constexpr quiren::NNMultiplier kNoScaling = {1, 1, 1};

template <typename View>
bool ShowsWhole(View view) {
  return view.getMultiplier() == kNoScaling && view.getOffsets() == NNTesseract();
}

// Whether the view shows its input as it is.
template <typename View>
bool IsIdentity(View view) {
  return view.getType() == view.getInput().getType() && ShowsWhole(view) && !view.getHWTnps();
}

template <typename View>
LogicalResult DropIdentity(View view, PatternRewriter& rewriter) {
  if (!IsIdentity(view)) return failure();
  rewriter.replaceOp(view, view.getInput());
  return success();
}

// The producer of a tensor can write it transposed, where nothing else looks at the tensor, now or
// once views are dropped. One that spreads pixels wants rows to begin in units of their own.
LogicalResult TransposeWhileStoring(TensorLoadViewOp view, PatternRewriter& rewriter) {
  const auto isIdentity = [](Operation* user) {
    auto other = dyn_cast<TensorLoadViewOp>(user);
    return other && IsIdentity(other);
  };
  if (!view.getHWTnps() || !ShowsWhole(view) || CountTensorViews(view.getInput(), 1) != 0 ||
      llvm::any_of(view.getInput().getUsers(), isIdentity) ||
      view.getInput().getDefiningOp<TnpsConvInterleaveOp>()) {
    return failure();
  }
  rewriter.replaceOpWithNewOp<TensorStoreViewOp>(view, view->getResultTypes(), view.getInput(),
                                                 view->getAttrs());
  return success();
}

// Whether the view shows a window whose rows, with gaps between them, can't be those of the result.
// Such a window is copied, which is done for views that answer for their tensor.
bool NeedsCopy(ReshapeLoadViewOp view) {
  if (!view.getInput().getDefiningOp<TensorLoadViewOp>()) return false;
  const Dimensions from = NormalizeTo4D(qir::GetValueShape(view.getInput()));
  const Dimensions to = NormalizeTo4D(qir::GetValueShape(view.getResult()));
  return from[Dimensions::N] != 1 || from[Dimensions::W] != to[Dimensions::W] ||
         from[Dimensions::C] != to[Dimensions::C];
}

// For a view whose reader looks through it from now on.
void StopAnswering(ReshapeLoadViewOp view, PatternRewriter& rewriter) {
  if (NeedsCopy(view) && !view->hasOneUse()) return;
  rewriter.modifyOpInPlace(view, [&] { view.removeDelegateActualTensorAttr(); });
}

// Of two reshapes the last one counts. One that only answers for a tensor needn't, where others do.
LogicalResult TidyReshape(ReshapeLoadViewOp view, PatternRewriter& rewriter) {
  if (auto inner = view.getInput().getDefiningOp<ReshapeLoadViewOp>()) {
    StopAnswering(inner, rewriter);
    const Location location = rewriter.getFusedLoc({view.getLoc(), inner.getLoc()});
    // It answers for the tensor until it turns out that it needn't.
    auto merged = rewriter.create<ReshapeLoadViewOp>(location, view.getType(), inner.getInput());
    rewriter.replaceOp(view, merged.getResult());
    return success();
  }
  if (!view.getDelegateActualTensor() || CountTensorHolders(view.getInput(), 2) < 2 ||
      NeedsCopy(view)) {
    return failure();
  }
  rewriter.replaceOpWithNewOp<ReshapeLoadViewOp>(view, view.getType(), view.getInput(), nullptr);
  return success();
}

LogicalResult ReleaseDepthToSpace(D2sSingleReshapeStoreViewOp view, PatternRewriter& rewriter) {
  if (!view.getDelegateActualTensor() || CountTensorHolders(view.getResult(), 2) < 2)
    return failure();
  rewriter.modifyOpInPlace(view, [&] { view.removeDelegateActualTensorAttr(); });
  return success();
}

// Filters that an engine has just stored belong to nobody yet.
LogicalResult DelegateFilter(CbldWtOp loader, PatternRewriter& rewriter) {
  if (CountTensorHolders(loader.getInput(), 1) != 0 ||
      loader.getInput().getDefiningOp<ReshapeLoadViewOp>()) {
    return failure();
  }
  rewriter.modifyOpInPlace(loader,
                           [&] { loader.setDelegateActualTensorAttr(rewriter.getUnitAttr()); });
  return success();
}

// The loader can begin and end inside of a tensor by itself.
LogicalResult SliceWhileLoading(SbldAct2Op loader, PatternRewriter& rewriter) {
  auto view = loader.getInput().getDefiningOp<TensorLoadViewOp>();
  if (!view || loader.getEnableCBroadcast() || view.getMultiplier() != kNoScaling ||
      view.getHWTnps()) {
    return failure();
  }
  const auto getCut = [&](const Note& note) {
    auto cut = loader->getAttrOfType<qir::NNTesseractAttr>(note);
    return cut ? cut.getRecord() : NNTesseract();
  };
  const Dimensions& whole = qir::GetValueShape(view.getInput()).dims();
  const Dimensions& part = qir::GetValueShape(view.getResult()).dims();
  const NNTesseract offset = view.getOffsets();
  // What is cut off behind the window.
  const auto behind = [&](Dimensions::Index i, uint32_t begin) {
    return whole[i] - part[i] - begin;
  };
  // What an earlier window has cut off the part stays.
  const auto add = [](const NNTesseract& a, const NNTesseract& b) {
    return NNTesseract{a.n + b.n, a.h + b.h, a.w + b.w, a.c + b.c};
  };
  const NNTesseract end = {behind(Dimensions::N, offset.n), behind(Dimensions::H, offset.h),
                           behind(Dimensions::W, offset.w), behind(Dimensions::C, offset.c)};
  const auto setCut = [&](const Note& note, const NNTesseract& cut) {
    loader->setAttr(note, qir::NNTesseractAttr::get(loader.getContext(), add(getCut(note), cut)));
  };
  rewriter.modifyOpInPlace(loader, [&] {
    setCut(notes::SliceBeginSizes, offset);
    setCut(notes::SliceEndSizes, end);
    loader.getInputMutable().assign(view.getInput());
  });
  return success();
}

// The caller sees bytes, whatever their extents.
LogicalResult SkipReshapeBeforeOutput(OutputTensorOp output, PatternRewriter& rewriter) {
  auto view = output.getInput().getDefiningOp<ReshapeLoadViewOp>();
  if (!view) return failure();
  StopAnswering(view, rewriter);
  rewriter.modifyOpInPlace(output, [&] { output.getInputMutable().assign(view.getInput()); });
  return success();
}

}  // namespace

void TensorStoreViewOp::getCanonicalizationPatterns(RewritePatternSet& patterns, MLIRContext*) {
  patterns.add(DropIdentity<TensorStoreViewOp>);
}
void TensorLoadViewOp::getCanonicalizationPatterns(RewritePatternSet& patterns, MLIRContext*) {
  patterns.add(DropIdentity<TensorLoadViewOp>).add(TransposeWhileStoring);
}
void ReshapeLoadViewOp::getCanonicalizationPatterns(RewritePatternSet& patterns, MLIRContext*) {
  patterns.add(TidyReshape);
}
void D2sSingleReshapeStoreViewOp::getCanonicalizationPatterns(RewritePatternSet& patterns,
                                                              MLIRContext*) {
  patterns.add(ReleaseDepthToSpace);
}
void CbldWtOp::getCanonicalizationPatterns(RewritePatternSet& patterns, MLIRContext*) {
  patterns.add(DelegateFilter);
}
void SbldAct2Op::getCanonicalizationPatterns(RewritePatternSet& patterns, MLIRContext*) {
  patterns.add(SliceWhileLoading);
}
void OutputTensorOp::getCanonicalizationPatterns(RewritePatternSet& patterns, MLIRContext*) {
  patterns.add(SkipReshapeBeforeOutput);
}

}  // namespace mlir::zuna::V3_0
