#include "qir/LayerQueries.h"
#include "qir/Rewrite.h"
#include "qir/passes/Rephraser.h"

namespace quiren::qir {
namespace {

// A group of neighbouring axes that a transpose moves together. A block has a number for each of
// its axes: the place of this axis in the final result. For example, if <2 x 3 x 5> should become
// <5 x 2 x 3>, the axes have the places 1, 2 and 0. If a tensor has more than four axes, those with
// the extent 1 are left out and not counted.
using Block = llvm::SmallVector<int32_t, 4>;

// Splits a list of places into blocks of consecutive numbers. For example, {2, 3, 4, 0, 1} gives
// the blocks {2, 3, 4} and {0, 1}.
llvm::SmallVector<Block, 4> GroupConsecutivePlaces(llvm::ArrayRef<int32_t> places) {
  llvm::SmallVector<Block, 4> blocks;
  for (const int32_t place : places) {
    const bool continuesBlock = !blocks.empty() && place == blocks.back().back() + 1;
    if (!continuesBlock) blocks.emplace_back();
    blocks.back().push_back(place);
  }
  return blocks;
}

// Makes a block of each place: {1, 2, 0} gives the blocks {1}, {2} and {0}. This is for tensors
// with up to three axes. Their axes needn't be grouped, since a transpose can move four blocks.
llvm::SmallVector<Block, 4> SeparatePlaces(llvm::ArrayRef<int32_t> places) {
  llvm::SmallVector<Block, 4> blocks;
  for (const int32_t place : places) blocks.push_back({place});
  return blocks;
}

// Joins blocks, or adds empty ones, until there are four. A transpose then moves each block as if
// it were a single axis, and many targets can only transpose four axes.
void MakeFourBlocks(llvm::SmallVector<Block, 4>& blocks) {
  // If there are more than four blocks, join the first ones: {4} and {1} become {4, 1}, for
  // example. The next transpose then moves these two axes together. But they must end in the places
  // 4 and 1, which aren't next to each other. So the caller needs at least one more transpose to
  // separate them.
  while (blocks.size() > 4) {
    blocks[0].append(blocks[1]);
    blocks.erase(blocks.begin() + 1);
  }

  // If there are fewer than four blocks, put empty ones in front. An empty block stands for an axis
  // with the extent 1.
  while (blocks.size() < 4) blocks.insert(blocks.begin(), Block());
}

// What a slice takes along one axis: `resultExtent` of `inputExtent` elements, `step` apart, from
// `begin` on.
struct AxisSlice {
  uint32_t inputExtent, resultExtent;
  int32_t begin, step;
};

// Returns true if two neighbouring axes of a slice can be merged into one. The slice must then take
// elements at equal distances along the merged axis, also from one row to the next.
//
// For example, a slice takes the elements 0, 2 and 4 of each row of 6 elements. One more step would
// lead to element 6, and that is element 0 of the next row. So these axes can be merged.
//
// Returns false for some slices of a single row or column, although their axes could be merged.
bool CanMergeAxes(const AxisSlice& outer, const AxisSlice& inner) {
  const uint32_t distanceOfNextRow = outer.step * inner.inputExtent;
  const uint32_t distanceOfNextStep = inner.step * inner.resultExtent;
  return distanceOfNextRow == distanceOfNextStep;
}

// Merges two neighbouring axes into one. `outer` and `inner` tell what a slice takes along these
// axes. Returns what the slice takes along the merged axis. CanMergeAxes must have returned true.
AxisSlice MergeAxes(const AxisSlice& outer, const AxisSlice& inner) {
  const uint32_t firstRow = outer.begin * inner.inputExtent;
  return {.inputExtent = outer.inputExtent * inner.inputExtent,
          .resultExtent = outer.resultExtent * inner.resultExtent,
          .begin = static_cast<int32_t>(firstRow + inner.begin),
          .step = inner.step};
}

// Merges neighbouring axes of a slice where that is possible, until three axes are left, those of
// an image without a batch. Merging more could give extents that are too large for accelerators.
llvm::SmallVector<AxisSlice, 4> MergeUntilThreeAreLeft(llvm::ArrayRef<AxisSlice> axes) {
  llvm::SmallVector<AxisSlice, 4> merged;
  size_t numAxes = axes.size();
  for (const AxisSlice& axis : axes) {
    if (numAxes > 3 && !merged.empty() && CanMergeAxes(merged.back(), axis)) {
      merged.back() = MergeAxes(merged.back(), axis);
      --numAxes;
    } else {
      merged.push_back(axis);
    }
  }
  return merged;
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
    parts.push_back(ReshapeOperand(input, merge(input->shape)));
  }
  const auto* merged =
      builder_.Create<ConcatLayer>(WithDims(result, merge(result)), parts, /*axis=*/1u);
  // The pass that calls this visitor reshapes the new result to the extents of the old one.
  results.push_back(merged->GetOutput());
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
// new transpose moves four blocks of neighbouring axes, see MakeFourBlocks. If some axes are still
// in the wrong place after that, this function adds another transpose.
void Rephraser::VisitTransposeLayer(const TransposeLayer& layer) {
  const Shape& input = layer.GetInput(0)->shape;
  if (input.GetRank() == kMaxRank) return;
  const bool merges = input.GetRank() > kMaxRank;

  // `order` lists the axes of the input in the order in which the result has them. `places` lists
  // for each axis of the input where it is in the result. For example, if `order` is {2, 0, 1},
  // axis 0 of the input becomes axis 1 of the result, and `places` is {1, 2, 0}. If there are more
  // than four axes, both lists leave out axes with the extent 1.
  Ints order(GetConstantValues<int32_t>(layer.GetInput(1))), places;
  if (merges) llvm::erase_if(order, [&](int32_t axis) { return input[axis] == 1; });
  for (size_t axis = 0; axis < input.size(); ++axis) {
    const auto* place = llvm::find(order, axis);
    if (place != order.end()) places.push_back(place - order.begin());
  }

  Tensor* tensor = layer.GetInput(0);
  do {
    auto blocks = merges ? GroupConsecutivePlaces(places) : SeparatePlaces(places);
    MakeFourBlocks(blocks);

    // Each block is a list of axes, and each number in it is the place where an axis must be in the
    // end. The new transpose sorts the blocks by their first numbers. If they are sorted like this
    // already, such as {0, 2, 4} {1} {3} {5}, it sorts them by their last numbers instead.
    bool usesLastAxis = false;
    const auto comesFirst = [&](const Ints& a, const Ints& b) {
      if (a.empty() || b.empty()) return a.size() < b.size();
      return usesLastAxis ? a.back() < b.back() : a.front() < b.front();
    };
    usesLastAxis = llvm::is_sorted(blocks, comesFirst);
    // If the blocks are sorted by their last numbers, too, the transpose would move none of them.
    // Give up then if some axes are still in the wrong place. For example, in {1, 3, 5, 0} {2} {4}
    // {6}, the first numbers 1, 2, 4, 6 are sorted, and so are the last numbers 0, 2, 4, 6.
    if (llvm::is_sorted(blocks, comesFirst) && !llvm::is_sorted(places)) return;
    Ints permutation{0, 1, 2, 3};
    llvm::stable_sort(permutation,
                      [&](int32_t a, int32_t b) { return comesFirst(blocks[a], blocks[b]); });

    // Merge the axes of each block into a single axis. Its extent is the product of their extents.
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
    const auto* transpose = builder_.Create<TransposeLayer>(
        WithDims(input, transposedDims),
        {ReshapeOperand(tensor, blockDims), MakeVector(permutation)});
    tensor = transpose->GetOutput();
  } while (!llvm::is_sorted(places));
  results.push_back(tensor);
}

// Replaces a SplitLayer or UnpackLayer, which cuts its input into pieces along `axis`, with a slice
// for each piece.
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
void Rephraser::Slice(const Layer& layer, llvm::ArrayRef<int32_t> begin,
                      llvm::ArrayRef<int32_t> steps, const Shape& piece) {
  Tensor* input = layer.GetInput(0);
  llvm::SmallVector<AxisSlice, 4> axes;
  for (size_t i = 0; i < begin.size(); ++i) {
    axes.push_back({.inputExtent = input->shape[i],
                    .resultExtent = piece[i],
                    .begin = begin[i],
                    .step = steps[i]});
  }

  // In the first try, the new slice has as many axes as the layer's input. If no target supports
  // this slice, a second try follows. If there are more than kMaxRank axes, which many targets
  // don't support, the second try merges neighbouring axes where possible.
  if (isSecondTry_ && axes.size() > kMaxRank) axes = MergeUntilThreeAreLeft(axes);

  // A StridedSliceLayer gets the parameters of all axes as lists.
  Dimensions inputDims, resultDims;
  Ints newBegin, newSteps;
  for (const AxisSlice& axis : axes) {
    inputDims.push_back(axis.inputExtent);
    resultDims.push_back(axis.resultExtent);
    newBegin.push_back(axis.begin);
    newSteps.push_back(axis.step);
  }
  Finish(builder_.Create<StridedSliceLayer>(
      WithDims(piece, resultDims),
      {ReshapeOperand(input, inputDims), MakeVector(newBegin), MakeVector(newSteps)}));
}

}  // namespace quiren::qir
