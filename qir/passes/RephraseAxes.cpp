#include <numeric>

#include "qir/LayerQueries.h"
#include "qir/Rewrite.h"
#include "qir/passes/Rephraser.h"

namespace quiren::qir {

void Rephraser::VisitReverseLayer(const ReverseLayer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  Ints begin(result.GetRank()), steps(begin.size(), 1);
  for (int32_t axis : CountAxesFromFirst(layer)) {
    begin[axis] = static_cast<int32_t>(result[axis]) - 1;
    steps[axis] = -1;
  }
  Slice(layer, begin, steps, result, result);
}

void Rephraser::VisitSliceLayer(const SliceLayer& layer) {
  const Dimensions& input = layer.GetInput(0)->shape;
  const Shape& result = layer.GetOutput()->shape;
  const auto begin = GetConstantValues<int32_t>(layer.GetInput(1));
  for (size_t i = 0; i < begin.size(); ++i) {
    if (uint64_t{result[i]} + begin[i] > input[i]) return;  // the caller's mistake
  }
  Slice(layer, begin, Ints(begin.size(), 1), result, result);
}

void Rephraser::VisitSplitLayer(const SplitLayer& layer) { SlicePieces(layer, layer.axis); }
void Rephraser::VisitUnpackLayer(const UnpackLayer& layer) { SlicePieces(layer, layer.axis); }

// Pictures have four axes: those that are missing go in front.
void Rephraser::VisitTransposeLayer(const TransposeLayer& layer) {
  Tensor* input = layer.GetInput(0);
  const Shape& result = layer.GetOutput()->shape;
  if (result.GetRank() >= 4) return;
  const auto missing = static_cast<int32_t>(4 - result.GetRank());
  Ints permutation(missing);
  std::iota(permutation.begin(), permutation.end(), 0);
  for (int32_t axis : GetConstantValues<int32_t>(layer.GetInput(1))) {
    permutation.push_back(axis + missing);
  }
  Tensor* picture = Reshape(builder_, input, NormalizeTo4D(input->shape));
  Finish(builder_.Create<TransposeLayer>(NormalizeTypeTo4D(result),
                                         {picture, MakeVector(permutation)}),
         result);
}

void Rephraser::SlicePieces(const Layer& layer, uint32_t axis) {
  Dimensions piece = layer.GetInput(0)->shape;
  Ints begin(piece.GetRank());
  const Ints steps(begin.size(), 1);
  for (const OpResult& result : layer.GetOutputs()) {
    piece[axis] = layer.Is<SplitLayer>() ? result.shape[axis] : 1;
    Slice(layer, begin, steps, WithDims(result.shape, piece), result.shape);
    begin[axis] += piece[axis];
  }
}

void Rephraser::Slice(const Layer& layer, llvm::ArrayRef<int32_t> begin,
                      llvm::ArrayRef<int32_t> steps, const Shape& piece, const Dimensions& result) {
  Finish(builder_.Create<StridedSliceLayer>(
             piece, {layer.GetInput(0), MakeVector(begin), MakeVector(steps)}),
         result);
}

}  // namespace quiren::qir
