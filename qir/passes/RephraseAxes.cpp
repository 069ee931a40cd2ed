#include "qir/LayerQueries.h"
#include "qir/Rewrite.h"
#include "qir/passes/Rephraser.h"

namespace quiren::qir {
namespace {

// Groups the axes of a transpose into four blocks, as targets transpose four axes. `places` has for
// each axis its position in the result.
//
// Axes that stay next to each other move as one, if `merges` is set. That leaves most transposes
// with four blocks. If there are more, all axes before the last three blocks form the first one,
// and a second transpose separates them. If there are fewer, the first blocks are empty.
llvm::SmallVector<llvm::SmallVector<int32_t, 4>, 4> FindBlocks(llvm::ArrayRef<int32_t> places,
                                                               bool merges) {
  llvm::SmallVector<llvm::SmallVector<int32_t, 4>, 4> blocks(4);
  auto* block = &blocks.back();
  for (const int32_t place : llvm::reverse(places)) {
    const bool isNext = block->empty() || (merges && place == block->front() - 1);
    if (!isNext && block != blocks.begin()) --block;
    block->insert(block->begin(), place);
  }
  return blocks;
}

}  // namespace

// Concatenates tensors of more than four axes with three at most: all axes before the concatenated
// one become one axis, and so do all behind it.
void Rephraser::VisitConcatLayer(const ConcatLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  if (result.GetRank() <= kPictureRank) return;
  const auto merge = [&](const Dimensions& dims) {
    const auto extents = dims.extents();
    const Dimensions outer(extents.take_front(layer.axis)),
        inner(extents.drop_front(layer.axis + 1));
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

// A slice reverses an axis if it begins at the last element and has the step -1.
void Rephraser::VisitReverseLayer(const ReverseLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  Ints begin(result.GetRank()), steps(begin.size(), 1);
  for (int32_t axis : CountAxesFromFirst(layer)) {
    begin[axis] = static_cast<int32_t>(result[axis]) - 1;
    steps[axis] = -1;
  }
  Slice(layer, begin, steps, result);
}

void Rephraser::VisitSliceLayer(const SliceLayer& layer) {
  const Dimensions& input = layer.GetInput(0)->shape;
  const Shape& result = layer.GetOutput()->shape;
  const auto begin = GetConstantValues<int32_t>(layer.GetInput(1));
  for (size_t i = 0; i < begin.size(); ++i) {
    if (uint64_t{result[i]} + begin[i] > input[i]) return;  // a mistake in the caller's model
  }
  Slice(layer, begin, Ints(begin.size(), 1), result);
}

void Rephraser::VisitStridedSliceLayer(const StridedSliceLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  if (result.GetRank() <= kPictureRank) return;
  Slice(layer, GetConstantValues<int32_t>(layer.GetInput(1)),
        GetConstantValues<int32_t>(layer.GetInput(2)), result);
}

void Rephraser::VisitSplitLayer(const SplitLayer& layer) { SlicePieces(layer, layer.axis); }
void Rephraser::VisitUnpackLayer(const UnpackLayer& layer) { SlicePieces(layer, layer.axis); }

// Transposes four axes at a time, as often as it takes, see FindBlocks.
void Rephraser::VisitTransposeLayer(const TransposeLayer& layer) {
  const Shape& input = layer.GetInput(0)->shape;
  if (input.GetRank() == kPictureRank) return;
  const bool merges = input.GetRank() > kPictureRank;
  // `order` has the input's axis for each axis of the result, `places` the reverse.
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
    // Extents of the blocks before and after this transpose.
    Dimensions picture, turned;
    for (const Ints& block : blocks) {
      picture.push_back(1);
      for (int32_t place : block) picture[picture.size() - 1] *= input[order[place]];
    }
    places.clear();
    for (int32_t axis : permutation) {
      turned.push_back(picture[axis]);
      llvm::append_range(places, blocks[axis]);
    }
    tensor = builder_
                 .Create<TransposeLayer>(WithDims(input, turned),
                                         {ReadAs(tensor, picture), MakeVector(permutation)})
                 ->GetOutput();
  } while (!llvm::is_sorted(places));
  results.push_back(tensor);
}

// Replaces a layer that cuts its input along `axis` by a slice for each result.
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

// Adds a slice of the layer's input. `begin` and `steps` have a value for each axis, and `piece` is
// the type of the result.
//
// With more than four axes, the second try merges neighbouring axes if the merged axis can still be
// sliced with a single step. It stops when three are left, the axes of a picture without a batch,
// because accelerators don't support axes of large extents.
void Rephraser::Slice(const Layer& layer, llvm::ArrayRef<int32_t> begin,
                      llvm::ArrayRef<int32_t> steps, const Shape& piece) {
  const Dimensions& input = layer.GetInput(0)->shape;
  const size_t rank = begin.size();
  Dimensions whole, part;
  Ints offsets, strides;
  for (size_t i = 0; i < rank; ++i) {
    const bool areTooMany = isSecondTry_ && rank > kPictureRank && whole.size() + rank - i > 3;
    if (i == 0 || !areTooMany || strides.back() * input[i] != steps[i] * piece[i]) {
      whole.push_back(1);
      part.push_back(1);
      offsets.push_back(0);
      strides.push_back(1);
    }
    whole[whole.size() - 1] *= input[i];
    part[part.size() - 1] *= piece[i];
    offsets.back() = offsets.back() * input[i] + begin[i];
    strides.back() = steps[i];
  }
  Finish(builder_.Create<StridedSliceLayer>(
      WithDims(piece, part),
      {ReadAs(layer.GetInput(0), whole), MakeVector(offsets), MakeVector(strides)}));
}

}  // namespace quiren::qir
