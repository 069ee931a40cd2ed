#include "qir/LayerQueries.h"
#include "qir/Rewrite.h"
#include "qir/passes/Rephraser.h"

namespace quiren::qir {
namespace {

// Groups the axes of a transpose into four blocks that move as a whole, because many targets can
// only transpose four axes. `places` holds, for each axis of the input, its position in the result.
// Each block holds these positions for its axes.
//
// If `merges` is true, axes that are still next to each other in the result form one block: the
// places {2, 3, 4, 0, 1} give the blocks {}, {}, {2, 3, 4} and {0, 1}. Four blocks are enough for
// most transposes. If they aren't, the first block gets all axes that are left over, and the caller
// puts these in order by further transposes.
llvm::SmallVector<llvm::SmallVector<int32_t, 4>, 4> FindBlocks(llvm::ArrayRef<int32_t> places,
                                                               bool merges) {
  llvm::SmallVector<llvm::SmallVector<int32_t, 4>, 4> blocks(4);

  // Go from the last axis to the first one, and fill the last block first. So blocks that aren't
  // needed are the first ones, and stay empty.
  auto* block = &blocks.back();
  for (const int32_t place : llvm::reverse(places)) {
    const bool staysWithBlock = merges && !block->empty() && place == block->front() - 1;
    const bool needsNewBlock = !block->empty() && !staysWithBlock;
    const bool isBlockLeft = block != blocks.begin();
    if (needsNewBlock && isBlockLeft) --block;
    block->insert(block->begin(), place);
  }
  return blocks;
}

}  // namespace

// Replaces a concatenation of tensors with more than four axes, which many targets don't support,
// with one of tensors that have three axes at most: all axes before the concatenated one are merged
// into one, and so are all axes behind it.
void Rephraser::VisitConcatLayer(const ConcatLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  if (result.GetRank() <= kMaxRank) return;

  // Returns the extents of the result, or of an operand, with merged axes.
  const auto merge = [&](const Dimensions& dims) {
    const auto extents = dims.extents();
    const Dimensions outer(extents.take_front(layer.axis));
    const Dimensions inner(extents.drop_front(layer.axis + 1));
    Dimensions merged{outer.GetNumElements(), dims[layer.axis]};
    if (!inner.empty()) merged.push_back(inner.GetNumElements());
    return merged;
  };

  llvm::SmallVector<Tensor*, 4> parts;
  for (Tensor* input : layer.GetInputTensors()) {
    parts.push_back(ReadAs(input, merge(input->shape)));
  }
  Finish(builder_.Create<ConcatLayer>(WithDims(result, merge(result)), parts, /*axis=*/1u));
}

// Replaces a reversal with a slice, which reverses an axis if it begins at the last element and has
// the step -1.
void Rephraser::VisitReverseLayer(const ReverseLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  Ints begin(result.GetRank()), steps(begin.size(), 1);
  for (int32_t axis : CountAxesFromFirst(layer)) {
    begin[axis] = static_cast<int32_t>(result[axis]) - 1;
    steps[axis] = -1;
  }
  Slice(layer, begin, steps, result);
}

// Replaces a slice with a StridedSliceLayer whose steps are 1.
void Rephraser::VisitSliceLayer(const SliceLayer& layer) {
  const Dimensions& input = layer.GetInput(0)->shape;
  const Shape& result = layer.GetOutput()->shape;
  const auto begin = GetConstantValues<int32_t>(layer.GetInput(1));
  for (size_t i = 0; i < begin.size(); ++i) {
    // The slice would reach beyond the input: a mistake in the caller's model.
    if (uint64_t{result[i]} + begin[i] > input[i]) return;
  }
  Slice(layer, begin, Ints(begin.size(), 1), result);
}

void Rephraser::VisitStridedSliceLayer(const StridedSliceLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  if (result.GetRank() <= kMaxRank) return;
  Slice(layer, GetConstantValues<int32_t>(layer.GetInput(1)),
        GetConstantValues<int32_t>(layer.GetInput(2)), result);
}

void Rephraser::VisitSplitLayer(const SplitLayer& layer) { SlicePieces(layer, layer.axis); }
void Rephraser::VisitUnpackLayer(const UnpackLayer& layer) { SlicePieces(layer, layer.axis); }

// Replaces a transpose with one or more transposes of four axes, which more targets support. Each
// moves four blocks of axes, see FindBlocks, until all axes are in their places.
void Rephraser::VisitTransposeLayer(const TransposeLayer& layer) {
  const Shape& input = layer.GetInput(0)->shape;
  if (input.GetRank() == kMaxRank) return;
  const bool merges = input.GetRank() > kMaxRank;

  // `order` has the input's axis for each axis of the result. `places` has the position in the
  // result for each axis of the input. Axes with the extent 1 can be left out.
  Ints order(GetConstantValues<int32_t>(layer.GetInput(1))), places;
  if (merges) llvm::erase_if(order, [&](int32_t axis) { return input[axis] == 1; });
  for (size_t axis = 0; axis < input.size(); ++axis) {
    const auto* place = llvm::find(order, axis);
    if (place != order.end()) places.push_back(place - order.begin());
  }

  Tensor* tensor = layer.GetInput(0);
  do {
    const auto blocks = FindBlocks(places, merges);
    // Sort the blocks by their first axes. Some transposes of six axes come to a point where these
    // are sorted, although not all axes are in their places. Sorting by the last axes helps then.
    bool usesLastAxis = false;
    const auto comesFirst = [&](const Ints& a, const Ints& b) {
      if (a.empty() || b.empty()) return a.size() < b.size();
      return usesLastAxis ? a.back() < b.back() : a.front() < b.front();
    };
    usesLastAxis = llvm::is_sorted(blocks, comesFirst);
    // Another transpose would change nothing. That happens only with seven axes or more.
    if (llvm::is_sorted(blocks, comesFirst) && !llvm::is_sorted(places)) return;
    Ints permutation{0, 1, 2, 3};
    llvm::stable_sort(permutation,
                      [&](int32_t a, int32_t b) { return comesFirst(blocks[a], blocks[b]); });

    // The tensor has an axis for each block, whose extent is the product of the extents in the
    // block.
    Dimensions blockDims, transposedDims;
    for (const Ints& block : blocks) {
      blockDims.push_back(1);
      for (int32_t place : block) blockDims[blockDims.size() - 1] *= input[order[place]];
    }
    places.clear();
    for (int32_t axis : permutation) {
      transposedDims.push_back(blockDims[axis]);
      llvm::append_range(places, blocks[axis]);
    }
    tensor = builder_
                 .Create<TransposeLayer>(WithDims(input, transposedDims),
                                         {ReadAs(tensor, blockDims), MakeVector(permutation)})
                 ->GetOutput();
  } while (!llvm::is_sorted(places));
  results.push_back(tensor);
}

// The layer cuts its input along `axis`. Replaces it with a slice for each result.
void Rephraser::SlicePieces(const Layer& layer, uint32_t axis) {
  Dimensions piece = layer.GetInput(0)->shape;
  Ints begin(piece.GetRank());
  const Ints steps(begin.size(), 1);
  for (const OpResult& result : layer.GetOutputs()) {
    piece[axis] = layer.Is<SplitLayer>() ? result.shape[axis] : 1;
    Slice(layer, begin, steps, WithDims(result.shape, piece));
    begin[axis] += piece[axis];
  }
}

// Adds a slice of the layer's input, as a part of the layer's replacement. `begin` and `steps` have
// a value for each axis, and `piece` is the type of the result.
//
// If no target supports the slice as it is, the pass tries again, with `isSecondTry_` set. Then, if
// there are more than four axes, neighbouring axes are merged where the merged axis can still be
// sliced with a single step. That stops when three axes are left, those of an image without a
// batch, because the extents of merged axes can be too large for accelerators.
void Rephraser::Slice(const Layer& layer, llvm::ArrayRef<int32_t> begin,
                      llvm::ArrayRef<int32_t> steps, const Shape& piece) {
  const Dimensions& input = layer.GetInput(0)->shape;
  const size_t rank = begin.size();

  // The extents of the input and the result, and the parameters of the slice, with merged axes.
  Dimensions inputDims, resultDims;
  Ints mergedBegin, mergedSteps;
  for (size_t i = 0; i < rank; ++i) {
    // The axes so far, and all that are still to come.
    const size_t axesIfNoneIsMerged = inputDims.size() + rank - i;
    const bool shouldMerge = isSecondTry_ && rank > kMaxRank && axesIfNoneIsMerged > 3;
    // The slice takes piece[i] elements of a row along axis i, steps[i] apart. Its next row begins
    // mergedSteps.back() * input[i] elements further on. If that is just where the next step would
    // lead, one step size is enough for both axes. It is so for whole rows that follow each other.
    const bool canMerge = i != 0 && mergedSteps.back() * input[i] == steps[i] * piece[i];
    if (shouldMerge && canMerge) {
      inputDims[inputDims.size() - 1] *= input[i];
      resultDims[resultDims.size() - 1] *= piece[i];
      // The first element that the slice takes, counted along the merged axis.
      mergedBegin.back() = mergedBegin.back() * input[i] + begin[i];
      mergedSteps.back() = steps[i];
    } else {
      inputDims.push_back(input[i]);
      resultDims.push_back(piece[i]);
      mergedBegin.push_back(begin[i]);
      mergedSteps.push_back(steps[i]);
    }
  }
  Finish(builder_.Create<StridedSliceLayer>(
      WithDims(piece, resultDims),
      {ReadAs(layer.GetInput(0), inputDims), MakeVector(mergedBegin), MakeVector(mergedSteps)}));
}

}  // namespace quiren::qir
