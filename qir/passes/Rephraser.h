#pragma once

#include "qir/GraphBuilder.h"
#include "qir/LayerVisitor.h"

namespace quiren::qir {

// Targets differ in the forms that they take an operation in: rows but no pictures, slices but no
// splits. A visit says one kind of layer in other words, if it can.
class Rephraser : public LayerVisitor {
 public:
  // The new layers go into `graph`. `hasComputedWeights`: folding won't make them constant.
  // `isSecondTry`: no target takes what changes less, such as a slice of five axes.
  Rephraser(Graph& graph, bool hasComputedWeights, bool isSecondTry)
      : builder_(graph), hasComputedWeights_(hasComputedWeights), isSecondTry_(isSecondTry) {}

  llvm::SmallVector<Tensor*, 1> results;  // one for each of the layer's, maybe in other extents

  void VisitLayer(const Layer&) override {}
  void VisitCastLayer(const CastLayer& layer) override;
  void VisitInstanceNormLayer(const InstanceNormLayer& layer) override;
  void VisitRequantizeLayer(const RequantizeLayer& layer) override;
  void VisitSoftMaxLayer(const SoftMaxLayer& layer) override;

  // RephraseAxes.cpp: what only moves elements
  void VisitConcatLayer(const ConcatLayer& layer) override;
  void VisitReverseLayer(const ReverseLayer& layer) override;
  void VisitSliceLayer(const SliceLayer& layer) override;
  void VisitSplitLayer(const SplitLayer& layer) override;
  void VisitStridedSliceLayer(const StridedSliceLayer& layer) override;
  void VisitTransposeLayer(const TransposeLayer& layer) override;
  void VisitUnpackLayer(const UnpackLayer& layer) override;

  // RephraseFullyConnected.cpp
  void VisitFullyConnectedLayer(const FullyConnectedLayer& layer) override;

  // RephraseReductions.cpp
  void VisitMeanLayer(const MeanLayer& layer) override;
  void VisitReduceMaxLayer(const ReduceMaxLayer& layer) override;
  void VisitSumLayer(const SumLayer& layer) override;

  // RephraseResize.cpp
  void VisitResizeLayer(const ResizeLayer& layer) override;

 private:
  using Ints = llvm::SmallVector<int32_t, 4>;

  static constexpr uint32_t kPictureRank = 4;  // all targets take as many axes

  Tensor* MakeVector(llvm::ArrayRef<int32_t> values);
  // Looks through the network's own reshapes, as these may have more axes than any target takes.
  Tensor* ReadAs(Tensor* operand, const Dimensions& dims);
  void Finish(Layer* last) { results.push_back(last->GetOutput()); }

  void Slice(const Layer& layer, llvm::ArrayRef<int32_t> begin, llvm::ArrayRef<int32_t> steps,
             const Shape& piece);
  void SlicePieces(const Layer& layer, uint32_t axis);

  void FillRows(const FullyConnectedLayer& layer);
  void AddUpProducts(const FullyConnectedLayer& layer);

  template <typename T>
  void PoolRows(const ReduceBase& layer);

  void RepeatPixels(const ResizeLayer& layer);
  void AverageNeighbours(const ResizeLayer& layer);

  GraphBuilder builder_;
  bool hasComputedWeights_, isSecondTry_;
};

}  // namespace quiren::qir
