#include "proprietary/backends/zuna/v3/dialect/Queries.h"

// Patterns for MLIR's canonicaliser. They remove views that change nothing, let loaders and stores
// do what views describe, and make sure that a tensor has one owner.
//
// The owner is the operation in whose buffer the tensor lies. Some operations can own a tensor that
// they read or write, but needn't: they own it if they have the attribute `DelegateActualTensor`.

namespace mlir::zuna::V3_0 {
namespace {

using quiren::NNTesseract;
using quiren::qir::Dimensions;

constexpr quiren::NNMultiplier kNoScaling = {1, 1, 1};

// Returns whether the view shows all elements of its input, not only a window.
template <typename View>
bool ShowsWhole(View view) {
  return view.getMultiplier() == kNoScaling && view.getOffsets() == NNTesseract();
}

// Returns whether the view changes nothing.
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

// Replaces a load view that exchanges rows and columns by a store view: then the producer of the
// tensor writes it transposed.
LogicalResult TransposeWhileStoring(TensorLoadViewOp view, PatternRewriter& rewriter) {
  if (!view.getHWTnps() || !ShowsWhole(view)) return failure();

  // No other view may need the tensor as it is. Views that DropIdentity will remove count as well:
  // their users will read the tensor itself.
  const auto isIdentity = [](Operation* user) {
    auto other = dyn_cast<TensorLoadViewOp>(user);
    return other && IsIdentity(other);
  };
  if (CountTensorViews(view.getInput(), 1) != 0 ||
      llvm::any_of(view.getInput().getUsers(), isIdentity)) {
    return failure();
  }
  // An interleaving store needs rows that begin at a multiple of 16 bytes.
  if (view.getInput().getDefiningOp<TnpsConvInterleaveOp>()) return failure();

  rewriter.replaceOpWithNewOp<TensorStoreViewOp>(view, view->getResultTypes(), view.getInput(),
                                                 view->getAttrs());
  return success();
}

// Returns whether the view reshapes a window of a larger tensor in a way that needs a copy. There
// are gaps between the rows of a window, so it can only be reshaped in place if its rows stay as
// they are. Views with the attribute `DelegateActualTensor` get a copy.
bool NeedsCopy(ReshapeLoadViewOp view) {
  if (!view.getInput().getDefiningOp<TensorLoadViewOp>()) return false;
  const Dimensions from = NormalizeTo4D(qir::GetValueShape(view.getInput()));
  const Dimensions to = NormalizeTo4D(qir::GetValueShape(view.getResult()));
  return from[Dimensions::N] != 1 || from[Dimensions::W] != to[Dimensions::W] ||
         from[Dimensions::C] != to[Dimensions::C];
}

// Lets the view no longer own its tensor, because one of its readers is about to read the view's
// input instead. The view stays the owner if other readers still need its copy.
void StopOwning(ReshapeLoadViewOp view, PatternRewriter& rewriter) {
  if (NeedsCopy(view) && !view->hasOneUse()) return;
  rewriter.modifyOpInPlace(view, [&] { view.removeDelegateActualTensorAttr(); });
}

// Merges two reshapes in a row, since only the last shape counts. Otherwise lets the view no longer
// own its tensor if another operation does.
LogicalResult SimplifyReshape(ReshapeLoadViewOp view, PatternRewriter& rewriter) {
  if (auto inner = view.getInput().getDefiningOp<ReshapeLoadViewOp>()) {
    StopOwning(inner, rewriter);
    const Location location = rewriter.getFusedLoc({view.getLoc(), inner.getLoc()});
    // The merged view begins as an owner. This pattern sees it again, and decides.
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

// Lets the view no longer own its result if another operation does.
LogicalResult ReleaseDepthToSpace(D2sSingleReshapeStoreViewOp view, PatternRewriter& rewriter) {
  if (!view.getDelegateActualTensor() || CountTensorHolders(view.getResult(), 2) < 2)
    return failure();
  rewriter.modifyOpInPlace(view, [&] { view.removeDelegateActualTensorAttr(); });
  return success();
}

// Makes the loader the owner of a filter that no other operation owns, such as one that the network
// computes.
LogicalResult DelegateFilter(CbldWtOp loader, PatternRewriter& rewriter) {
  if (CountTensorHolders(loader.getInput(), 1) != 0 ||
      loader.getInput().getDefiningOp<ReshapeLoadViewOp>()) {
    return failure();
  }
  rewriter.modifyOpInPlace(loader,
                           [&] { loader.setDelegateActualTensorAttr(rewriter.getUnitAttr()); });
  return success();
}

// Lets the loader read a window of a tensor by itself, without a view: its notes tell how much to
// leave out on both sides of the window.
LogicalResult SliceWhileLoading(SbldAct2Op loader, PatternRewriter& rewriter) {
  auto view = loader.getInput().getDefiningOp<TensorLoadViewOp>();
  if (!view || loader.getEnableCBroadcast() || view.getMultiplier() != kNoScaling ||
      view.getHWTnps()) {
    return failure();
  }

  // How much the view leaves out before the window, and behind it.
  const Dimensions& whole = qir::GetValueShape(view.getInput()).dims();
  const Dimensions& window = qir::GetValueShape(view.getResult()).dims();
  const NNTesseract before = view.getOffsets();
  const auto getRest = [&](Dimensions::Index axis, uint32_t offset) {
    return whole[axis] - window[axis] - offset;
  };
  const NNTesseract behind = {getRest(Dimensions::N, before.n), getRest(Dimensions::H, before.h),
                              getRest(Dimensions::W, before.w), getRest(Dimensions::C, before.c)};

  // The loader may leave out something already, because of an earlier view.
  const auto addToNote = [&](const Note& note, const NNTesseract& more) {
    auto attribute = loader->getAttrOfType<qir::NNTesseractAttr>(note);
    const NNTesseract old = attribute ? attribute.getRecord() : NNTesseract();
    const NNTesseract sum = {old.n + more.n, old.h + more.h, old.w + more.w, old.c + more.c};
    loader->setAttr(note, qir::NNTesseractAttr::get(loader.getContext(), sum));
  };
  rewriter.modifyOpInPlace(loader, [&] {
    addToNote(notes::SliceBeginSizes, before);
    addToNote(notes::SliceEndSizes, behind);
    loader.getInputMutable().assign(view.getInput());
  });
  return success();
}

// Removes a reshape in front of an output of the network, since the caller gets the same bytes
// whatever their shape.
LogicalResult SkipReshapeBeforeOutput(OutputTensorOp output, PatternRewriter& rewriter) {
  auto view = output.getInput().getDefiningOp<ReshapeLoadViewOp>();
  if (!view) return failure();
  StopOwning(view, rewriter);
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
  patterns.add(SimplifyReshape);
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
