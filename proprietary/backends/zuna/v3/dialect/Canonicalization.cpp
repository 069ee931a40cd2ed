#include "proprietary/backends/zuna/v3/dialect/Queries.h"

// Patterns for MLIR's canonicaliser, which simplify views. A view is an operation that tells where
// a tensor lies in the memory of another one. The patterns remove views that change nothing, merge
// reshapes, and let loaders and stores do what some views describe: for example, a loader can read
// only a window of a tensor.
//
// The owner of a tensor is the operation in whose buffer the tensor lies. Some operations only own
// a tensor if they have the attribute `DelegateActualTensor`. The patterns add and remove this
// attribute, so that each tensor normally has one owner.

namespace mlir::zuna::V3_0 {
namespace {

using quiren::NNTesseract;
using quiren::qir::Dimensions;

constexpr quiren::NNMultiplier kNoScaling = {1, 1, 1};

// Returns whether the view begins at the tensor's first element, and doesn't leave out every second
// row, for example. Doesn't check the extents: the view can still end early, e.g. after 10 of 20
// rows.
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

// Returns whether an operation already decides where in memory the tensor lies. For example, it can
// be an output of the network, or a part of a larger tensor. A TensorLoadViewOp that reads the
// tensor doesn't count: it selects a part of the tensor, wherever the tensor lies.
bool HasFixedPlace(Value tensor) { return CountTensorViews(tensor, /*most=*/1) != 0; }

// Returns whether the operation that computes a tensor can write it with rows and columns
// exchanged.
bool CanStoreTransposed(Value tensor) {
  if (HasFixedPlace(tensor)) return false;
  // The result of a transposed or dilated convolution is already rearranged while it is stored.
  if (tensor.getDefiningOp<TnpsConvInterleaveOp>()) return false;
  // HasFixedPlace doesn't see operations that read the tensor through a load view, e.g. an output
  // of the network. If the view changes nothing, return false: DropIdentity will remove the view,
  // and then the canonicaliser will try again.
  return llvm::none_of(tensor.getUsers(), [](Operation* user) {
    auto view = dyn_cast<TensorLoadViewOp>(user);
    return view && IsIdentity(view);
  });
}

// If `view` exchanges the rows and columns of a tensor in memory, tries to replace `view` by a
// store view. Then the tensor is already written to memory with rows and columns exchanged.
LogicalResult TransposeWhileStoring(TensorLoadViewOp view, PatternRewriter& rewriter) {
  if (!view.getHWTnps() || !SelectsAll(view)) return failure();
  if (!CanStoreTransposed(view.getInput())) return failure();
  rewriter.replaceOpWithNewOp<TensorStoreViewOp>(view, view->getResultTypes(), view.getInput(),
                                                 view->getAttrs());
  return success();
}

// Returns whether the input of `view` must be copied before it can get its new shape. Only the
// result of a TensorLoadViewOp can need a copy: a window of a larger tensor, for example, can have
// gaps between its rows. A single image needs no copy if the reshape keeps its width and its
// channels.
bool NeedsCopy(ReshapeLoadViewOp view) {
  if (!view.getInput().getDefiningOp<TensorLoadViewOp>()) return false;
  const Dimensions from = NormalizeTo4D(qir::GetValueShape(view.getInput()));
  const Dimensions to = NormalizeTo4D(qir::GetValueShape(view.getResult()));
  return from[Dimensions::N] != 1 || from[Dimensions::W] != to[Dimensions::W] ||
         from[Dimensions::C] != to[Dimensions::C];
}

// Call this when an operation that reads the result of `view` is about to read the input of `view`
// instead. Removes the attribute `DelegateActualTensor`, so that `view` no longer owns the buffer
// of its input. Keeps the attribute if other operations read the result, too, and the input must be
// copied for them: BufferMaterializationPass only inserts this copy if it finds the attribute.
void StopOwning(ReshapeLoadViewOp view, PatternRewriter& rewriter) {
  if (NeedsCopy(view) && !view->hasOneUse()) return;
  rewriter.modifyOpInPlace(view, [&] { view.removeDelegateActualTensorAttr(); });
}

// Replaces `second`, which reshapes the result of `first`, by a reshape of the input of `first`,
// since only the last shape counts. `first` stays for its other readers.
void MergeReshapes(ReshapeLoadViewOp first, ReshapeLoadViewOp second, PatternRewriter& rewriter) {
  StopOwning(first, rewriter);
  const Location location = rewriter.getFusedLoc({second.getLoc(), first.getLoc()});
  // This builder gives `merged` the attribute `DelegateActualTensor`, which makes `merged` an owner
  // of its input. If the input has another owner, too, ReleaseInput can remove the attribute later.
  auto merged = rewriter.create<ReshapeLoadViewOp>(location, second.getType(), first.getInput());
  rewriter.replaceOp(second, merged.getResult());
}

// Returns whether several operations own the tensor, that is, hold it in their buffers.
bool HasSeveralOwners(Value tensor) { return CountTensorHolders(tensor, /*most=*/2) == 2; }

// The attribute `DelegateActualTensor` means that `view` owns the buffer of its input. Removes the
// attribute if another operation owns a buffer for this input, too, e.g. an output of the network.
// Keeps the attribute if the input must be copied.
LogicalResult ReleaseInput(ReshapeLoadViewOp view, PatternRewriter& rewriter) {
  const bool ownsInput = view.getDelegateActualTensor().has_value();
  if (!ownsInput || !HasSeveralOwners(view.getInput())) return failure();
  // If the input must be copied, keep the attribute `DelegateActualTensor`: because of it,
  // BufferMaterializationPass will insert the copy.
  if (NeedsCopy(view)) return failure();
  rewriter.replaceOpWithNewOp<ReshapeLoadViewOp>(view, view.getType(), view.getInput(),
                                                 /*DelegateActualTensor=*/nullptr);
  return success();
}

// If the input of `view` is the result of another reshape, merges both reshapes into one.
// Otherwise, lets ReleaseInput remove the view's attribute `DelegateActualTensor` where possible.
LogicalResult SimplifyReshape(ReshapeLoadViewOp view, PatternRewriter& rewriter) {
  auto previous = view.getInput().getDefiningOp<ReshapeLoadViewOp>();
  if (!previous) return ReleaseInput(view, rewriter);
  MergeReshapes(previous, view, rewriter);
  return success();
}

// The attribute `DelegateActualTensor` means that `view` owns the buffer of its result. Removes the
// attribute if another operation owns a buffer for this result, too, e.g. an output of the network.
LogicalResult ReleaseDepthToSpace(D2sSingleReshapeStoreViewOp view, PatternRewriter& rewriter) {
  const bool ownsResult = view.getDelegateActualTensor().has_value();
  if (!ownsResult || !HasSeveralOwners(view.getResult())) return failure();
  rewriter.modifyOpInPlace(view, [&] { view.removeDelegateActualTensorAttr(); });
  return success();
}

// Makes the loader the owner of a filter that no other operation owns, such as one that the network
// computes. Doesn't do so if the filter is the result of a reshape.
LogicalResult DelegateFilter(CbldWtOp loader, PatternRewriter& rewriter) {
  const bool hasOwner = CountTensorHolders(loader.getInput(), /*most=*/1) != 0;
  if (hasOwner || loader.getInput().getDefiningOp<ReshapeLoadViewOp>()) return failure();
  rewriter.modifyOpInPlace(loader,
                           [&] { loader.setDelegateActualTensorAttr(rewriter.getUnitAttr()); });
  return success();
}

// Returns how many elements the view leaves out behind its window, along each axis.
NNTesseract CountElementsBehind(TensorLoadViewOp view) {
  const Dimensions& whole = qir::GetValueShape(view.getInput()).dims();
  const Dimensions& window = qir::GetValueShape(view.getResult()).dims();
  const NNTesseract before = view.getOffsets();
  return {.n = whole[Dimensions::N] - window[Dimensions::N] - before.n,
          .h = whole[Dimensions::H] - window[Dimensions::H] - before.h,
          .w = whole[Dimensions::W] - window[Dimensions::W] - before.w,
          .c = whole[Dimensions::C] - window[Dimensions::C] - before.c};
}

// Lets a loader skip more elements along each axis. `annotation` says whether these lie before or
// behind the part that it loads.
void AddSkippedElements(SbldAct2Op loader, const Annotation& annotation, const NNTesseract& more) {
  const auto attribute = loader->getAttrOfType<qir::NNTesseractAttr>(annotation);
  const NNTesseract old = attribute ? attribute.getRecord() : NNTesseract();
  const NNTesseract sum = {old.n + more.n, old.h + more.h, old.w + more.w, old.c + more.c};
  loader->setAttr(annotation, qir::NNTesseractAttr::get(loader.getContext(), sum));
}

// Returns whether the view selects a window without leaving out every second pixel, for example,
// and without exchanging rows and columns.
bool OnlySelectsWindow(TensorLoadViewOp view) {
  return view.getMultiplier() == kNoScaling && !view.getHWTnps();
}

// If a loader reads a window of a tensor through a view, lets it read the tensor itself and skip
// what lies around the window. Leaves loaders alone that repeat a single channel.
LogicalResult SliceWhileLoading(SbldAct2Op loader, PatternRewriter& rewriter) {
  auto view = loader.getInput().getDefiningOp<TensorLoadViewOp>();
  if (!view || !OnlySelectsWindow(view)) return failure();
  const bool repeatsSingleChannel = loader.getEnableCBroadcast().has_value();
  if (repeatsSingleChannel) return failure();

  rewriter.modifyOpInPlace(loader, [&] {
    AddSkippedElements(loader, annotations::SliceBeginSizes, view.getOffsets());
    AddSkippedElements(loader, annotations::SliceEndSizes, CountElementsBehind(view));
    loader.getInputMutable().assign(view.getInput());
  });
  return success();
}

// Lets an output of the network skip the reshape in front of it, since the caller gets the same
// bytes whatever their shape.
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
