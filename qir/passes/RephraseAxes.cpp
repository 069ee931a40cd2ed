#include "qir/LayerQueries.h"
#include "qir/Rewrite.h"
#include "qir/passes/Rephraser.h"

namespace quiren::qir {
namespace {

// The place of an axis is its position in the result of a transpose, where VisitTransposeLayer may
// leave out axes with the extent 1. A block holds the places of axes that the transpose moves
// together.
using Block = llvm::SmallVector<int32_t, 4>;

// Splits `places`, which has the place of each axis of the input, into blocks. Places that follow
// each other form a block: {2, 3, 4, 0, 1} gives {2, 3, 4} and {0, 1}.
llvm::SmallVector<Block, 4> GroupConsecutivePlaces(llvm::ArrayRef<int32_t> places) {
  llvm::SmallVector<Block, 4> blocks;
  for (const int32_t place : places) {
    const bool continuesBlock = !blocks.empty() && place == blocks.back().back() + 1;
    if (!continuesBlock) blocks.emplace_back();
    blocks.back().push_back(place);
  }
  return blocks;
}

// Returns a block for each of `places`, the positions that the axes of a tensor get in the result
// of a transpose. This is for tensors with fewer than four axes: these needn't be grouped, since a
// transpose can move four blocks.
llvm::SmallVector<Block, 4> SeparatePlaces(llvm::ArrayRef<int32_t> places) {
  llvm::SmallVector<Block, 4> blocks;
  for (const int32_t place : places) blocks.push_back({place});
  return blocks;
}

// Changes the number of blocks to four, because many targets can only transpose four axes.
void MakeFourBlocks(llvm::SmallVector<Block, 4>& blocks) {
  // If there are more, join the first ones. The transpose then moves all of their axes together,
  // and the caller needs at least one more transpose to bring these axes into their order.
  while (blocks.size() > 4) {
    blocks[0].append(blocks[1]);
    blocks.erase(blocks.begin() + 1);
  }

  // If there are fewer, put empty blocks in front. They stand for axes with the extent 1.
  while (blocks.size() < 4) blocks.insert(blocks.begin(), Block());
}

// What a slice takes along one axis: `resultExtent` of `inputExtent` elements, `step` apart, from
// `begin` on.
struct AxisSlice {
  uint32_t inputExtent, resultExtent;
  int32_t begin, step;
};

// Returns true if a slice along two neighbouring axes is still a slice if these are merged into
// one: all elements that it takes must then have the same distance. Some slices of a single row or
// column aren't recognised, although they could be merged, too.
//
// For example, a slice takes the elements 0, 2 and 4 of each row of 6 elements. One more step would
// lead to element 6, and that is element 0 of the next row.
bool CanMergeAxes(const AxisSlice& outer, const AxisSlice& inner) {
  const uint32_t distanceOfNextRow = outer.step * inner.inputExtent;
  const uint32_t distanceOfNextStep = inner.step * inner.resultExtent;
  return distanceOfNextRow == distanceOfNextStep;
}

// Returns the slice along the axis that two neighbouring axes become when they are merged.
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
// moves four blocks of axes, see MakeFourBlocks, until all axes are in their places.
void Rephraser::VisitTransposeLayer(const TransposeLayer& layer) {
  const Shape& input = layer.GetInput(0)->shape;
  if (input.GetRank() == kMaxRank) return;
  const bool merges = input.GetRank() > kMaxRank;

  // `order` has the input's axis for each axis of the result. `places` has the position in `order`
  // for each axis of the input. If there are more than four axes, those with the extent 1 are left
  // out.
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

    // Sort the blocks by their first axes. Some transposes of six or more axes come to a point
    // where these are sorted, although not all axes are in their places. Sorting by the last axes
    // normally helps then.
    bool usesLastAxis = false;
    const auto comesFirst = [&](const Ints& a, const Ints& b) {
      if (a.empty() || b.empty()) return a.size() < b.size();
      return usesLastAxis ? a.back() < b.back() : a.front() < b.front();
    };
    usesLastAxis = llvm::is_sorted(blocks, comesFirst);
    // Give up if the blocks are sorted both by their first and by their last axes, although not all
    // axes are where the result needs them. Another transpose would leave all blocks where they
    // are. That happens only with seven axes or more.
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
    const auto* transpose = builder_.Create<TransposeLayer>(
        WithDims(input, transposedDims),
        {ReshapeOperand(tensor, blockDims), MakeVector(permutation)});
    tensor = transpose->GetOutput();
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

  // If no target supports the new slice, this function is called once more, with `isSecondTry_` as
  // true. Many targets support only kMaxRank axes. So if there are more, merge neighbouring ones
  // where possible, until three are left, as many as an image without a batch has.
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
