#include "qir/LayerQueries.h"
#include "qir/Rewrite.h"
#include "qir/passes/Rephraser.h"

namespace quiren::qir {
namespace {

// Groups axes into the four of a picture. `places` says where a transposition puts each. Those that
// stay neighbours can move as one, which leaves most with four. Of more, all before the last three
// move as one for now, and another transposition parts them. Missing axes go in front. Each block
// begins with its last axis, by which it is sorted: by the first, some orders of six find no end.
llvm::SmallVector<llvm::SmallVector<int32_t, 4>, 4> FindBlocks(llvm::ArrayRef<int32_t> places,
                                                               bool merges) {
  llvm::SmallVector<llvm::SmallVector<int32_t, 4>, 4> blocks(4);
  auto* block = &blocks.back();
  for (const int32_t place : llvm::reverse(places)) {
    const bool isNext = block->empty() || (merges && place == block->back() - 1);
    if (!isNext && block != blocks.begin()) --block;
    block->push_back(place);
  }
  return blocks;
}

}  // namespace

// Axes before and behind the joined one count as one each.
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
  Finish(builder_.Create<ConcatLayer>(WithDims(result, merge(result)), parts, 1u));
}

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
    if (uint64_t{result[i]} + begin[i] > input[i]) return;  // the caller's mistake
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

void Rephraser::VisitTransposeLayer(const TransposeLayer& layer) {
  const Shape& input = layer.GetInput(0)->shape;
  if (input.GetRank() == kPictureRank) return;
  const bool merges = input.GetRank() > kPictureRank;
  Ints order(GetConstantValues<int32_t>(layer.GetInput(1))), places;  // where each axis goes
  if (merges) llvm::erase_if(order, [&](int32_t axis) { return input[axis] == 1; });
  for (size_t axis = 0; axis < input.size(); ++axis) {
    const auto* place = llvm::find(order, axis);
    if (place != order.end()) places.push_back(place - order.begin());
  }
  Tensor* tensor = layer.GetInput(0);
  do {
    const auto blocks = FindBlocks(places, merges);
    if (llvm::is_sorted(blocks) && !llvm::is_sorted(places)) return;  // seven axes can be too many
    Ints permutation{0, 1, 2, 3};
    llvm::stable_sort(permutation, [&](int32_t a, int32_t b) { return blocks[a] < blocks[b]; });
    Dimensions picture, turned;
    for (const Ints& block : blocks) {
      picture.push_back(1);
      for (int32_t place : block) picture[picture.size() - 1] *= input[order[place]];
    }
    places.clear();
    for (int32_t axis : permutation) {
      turned.push_back(picture[axis]);
      llvm::append_range(places, llvm::reverse(blocks[axis]));
    }
    tensor = builder_
                 .Create<TransposeLayer>(WithDims(input, turned),
                                         {ReadAs(tensor, picture), MakeVector(permutation)})
                 ->GetOutput();
  } while (!llvm::is_sorted(places));
  results.push_back(tensor);
}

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

// Of more than four axes, neighbours become one where that still has a single step. Three, a
// picture's without a batch, can stay apart: accelerators don't take large ones.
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
