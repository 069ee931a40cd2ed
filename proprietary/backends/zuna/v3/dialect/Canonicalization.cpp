#include "proprietary/backends/zuna/v3/dialect/Queries.h"

// Patterns for MLIR's canonicaliser, which simplify views. A view is an operation that tells where
// a tensor lies in the memory of another one. The patterns remove views that change nothing, let
// loaders and stores do what views describe, and make sure that each tensor has one owner.
//
// The owner is the operation in whose buffer the tensor lies. Some operations can own a tensor that
// they read or write, but don't have to: they own it if they have the attribute
// `DelegateActualTensor`.

namespace mlir::zuna::V3_0 {
namespace {

using quiren::NNTesseract;
using quiren::qir::Dimensions;

constexpr quiren::NNMultiplier kNoScaling = {1, 1, 1};

// Returns whether the view selects all elements of its input, not only a window of them.
template <typename View>
bool SelectsAll(View view) {
  return view.getMultiplier() == kNoScaling && view.getOffsets() == NNTesseract();
}

// Returns whether the view changes nothing.
template <typename View>
bool IsIdentity(View view) {
  return view.getType() == view.getInput().getType() && SelectsAll(view) && !view.getHWTnps();
}

// Removes a view that changes nothing.
template <typename View>
LogicalResult DropIdentity(View view, PatternRewriter& rewriter) {
  if (!IsIdentity(view)) return failure();
  rewriter.replaceOp(view, view.getInput());
  return success();
}

// Replaces a load view that exchanges rows and columns by a store view. Then the operation that
// computes the tensor writes it transposed, and those that read it find it as they need it.
LogicalResult TransposeWhileStoring(TensorLoadViewOp view, PatternRewriter& rewriter) {
  if (!view.getHWTnps() || !SelectsAll(view)) return failure();

  // This isn't possible if another view needs the tensor as it is. Views that DropIdentity will
  // remove count as well, because their users will read the tensor itself.
  const auto isIdentity = [](Operation* user) {
    auto other = dyn_cast<TensorLoadViewOp>(user);
    return other && IsIdentity(other);
  };
  const bool hasOtherViews = CountTensorViews(view.getInput(), /*most=*/1) != 0 ||
                             llvm::any_of(view.getInput().getUsers(), isIdentity);
  if (hasOtherViews) return failure();
  // Nor is it possible if the store engine already rearranges the tensor: it writes the result of a
  // transposed or dilated convolution in several parts.
  if (view.getInput().getDefiningOp<TnpsConvInterleaveOp>()) return failure();

  rewriter.replaceOpWithNewOp<TensorStoreViewOp>(view, view->getResultTypes(), view.getInput(),
                                                 view->getAttrs());
  return success();
}

// Returns whether the tensor must be copied to get its new shape. That can only be so if it is a
// window of a larger tensor: there are gaps between the rows of a window, so it can't be reshaped
// in place unless it is a single image whose rows stay as they are.
bool NeedsCopy(ReshapeLoadViewOp view) {
  if (!view.getInput().getDefiningOp<TensorLoadViewOp>()) return false;
  const Dimensions from = NormalizeTo4D(qir::GetValueShape(view.getInput()));
  const Dimensions to = NormalizeTo4D(qir::GetValueShape(view.getResult()));
  return from[Dimensions::N] != 1 || from[Dimensions::W] != to[Dimensions::W] ||
         from[Dimensions::C] != to[Dimensions::C];
}

// Removes the view's attribute `DelegateActualTensor`, so that the view no longer owns a tensor.
// Call this when one of its readers is about to read the view's input instead. The view stays the
// owner if other readers still need the copy that it makes.
void StopOwning(ReshapeLoadViewOp view, PatternRewriter& rewriter) {
  if (NeedsCopy(view) && !view->hasOneUse()) return;
  rewriter.modifyOpInPlace(view, [&] { view.removeDelegateActualTensorAttr(); });
}

// Merges two reshapes that follow each other, since only the last shape counts. If there is only
// one, makes sure that it doesn't own its input when another operation does: the owner of a tensor
// is the operation whose buffer holds it, and each tensor must have only one.
LogicalResult SimplifyReshape(ReshapeLoadViewOp view, PatternRewriter& rewriter) {
  // Let the view read the input of the reshape before it.
  if (auto inner = view.getInput().getDefiningOp<ReshapeLoadViewOp>()) {
    StopOwning(inner, rewriter);
    const Location location = rewriter.getFusedLoc({view.getLoc(), inner.getLoc()});
    // The new view owns its input at first. The canonicaliser also applies this pattern to the new
    // view, and then the code below decides whether it stays the owner.
    auto merged = rewriter.create<ReshapeLoadViewOp>(location, view.getType(), inner.getInput());
    rewriter.replaceOp(view, merged.getResult());
    return success();
  }

  if (!view.getDelegateActualTensor()) return failure();  // the view owns nothing

  // The view itself is one owner, so a second one is another operation.
  const bool hasOtherOwner = CountTensorHolders(view.getInput(), /*most=*/2) == 2;
  if (!hasOtherOwner || NeedsCopy(view)) return failure();
  rewriter.replaceOpWithNewOp<ReshapeLoadViewOp>(view, view.getType(), view.getInput(), nullptr);
  return success();
}

// Makes sure that this view doesn't own its result when another operation does.
LogicalResult ReleaseDepthToSpace(D2sSingleReshapeStoreViewOp view, PatternRewriter& rewriter) {
  if (!view.getDelegateActualTensor()) return failure();  // the view owns nothing

  // The view itself is one owner, so a second one is another operation.
  const bool hasOtherOwner = CountTensorHolders(view.getResult(), /*most=*/2) == 2;
  if (!hasOtherOwner) return failure();
  rewriter.modifyOpInPlace(view, [&] { view.removeDelegateActualTensorAttr(); });
  return success();
}

// Makes the loader the owner of a filter that no other operation owns, such as one that the network
// computes.
LogicalResult DelegateFilter(CbldWtOp loader, PatternRewriter& rewriter) {
  const bool hasOwner = CountTensorHolders(loader.getInput(), /*most=*/1) != 0;
  if (hasOwner || loader.getInput().getDefiningOp<ReshapeLoadViewOp>()) return failure();
  rewriter.modifyOpInPlace(loader,
                           [&] { loader.setDelegateActualTensorAttr(rewriter.getUnitAttr()); });
  return success();
}

// Lets the loader of an element-wise operation's second operand cut a window out of a tensor by
// itself, without the view that has selected the window until now. The loader gets annotations that
// tell how many elements to leave out before and behind the window, along each axis.
LogicalResult SliceWhileLoading(SbldAct2Op loader, PatternRewriter& rewriter) {
  auto view = loader.getInput().getDefiningOp<TensorLoadViewOp>();
  if (!view || loader.getEnableCBroadcast()) return failure();

  // The annotations can't describe a view that skips elements or exchanges rows and columns.
  const bool isPlainWindow = view.getMultiplier() == kNoScaling && !view.getHWTnps();
  if (!isPlainWindow) return failure();

  // Find out how much the view leaves out.
  const Dimensions& whole = qir::GetValueShape(view.getInput()).dims();
  const Dimensions& window = qir::GetValueShape(view.getResult()).dims();
  const NNTesseract before = view.getOffsets();
  const auto getBehind = [&](Dimensions::Index axis, uint32_t countBefore) {
    return whole[axis] - window[axis] - countBefore;
  };
  const NNTesseract behind = {
      getBehind(Dimensions::N, before.n), getBehind(Dimensions::H, before.h),
      getBehind(Dimensions::W, before.w), getBehind(Dimensions::C, before.c)};

  // Add that to what the loader already leaves out because of an earlier view.
  const auto addToAnnotation = [&](const Annotation& annotation, const NNTesseract& more) {
    auto attribute = loader->getAttrOfType<qir::NNTesseractAttr>(annotation);
    const NNTesseract old = attribute ? attribute.getRecord() : NNTesseract();
    const NNTesseract sum = {old.n + more.n, old.h + more.h, old.w + more.w, old.c + more.c};
    loader->setAttr(annotation, qir::NNTesseractAttr::get(loader.getContext(), sum));
  };
  rewriter.modifyOpInPlace(loader, [&] {
    addToAnnotation(annotations::SliceBeginSizes, before);
    addToAnnotation(annotations::SliceEndSizes, behind);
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
