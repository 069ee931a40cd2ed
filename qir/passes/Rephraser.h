#pragma once

#include "qir/GraphBuilder.h"
#include "qir/LayerVisitor.h"

namespace quiren::qir {

// Targets differ in the forms that they take an operation in: rows but no pictures, slices but no
// splits. A visit says one kind of layer in other words, if it can.
class Rephraser : public LayerVisitor {
 public:
  explicit Rephraser(Graph& graph) : builder_(graph) {}

  llvm::SmallVector<Tensor*, 1> results;  // one for each of the layer's

  void VisitLayer(const Layer&) override {}
  void VisitRequantizeLayer(const RequantizeLayer& layer) override;
  void VisitSoftMaxLayer(const SoftMaxLayer& layer) override;

  // RephraseAxes.cpp: what only moves elements
  void VisitReverseLayer(const ReverseLayer& layer) override;
  void VisitSliceLayer(const SliceLayer& layer) override;
  void VisitSplitLayer(const SplitLayer& layer) override;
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

  Tensor* MakeVector(llvm::ArrayRef<int32_t> values);
  void Finish(Layer* last, const Dimensions& dims);

  void Slice(const Layer& layer, llvm::ArrayRef<int32_t> begin, llvm::ArrayRef<int32_t> steps,
             const Shape& piece, const Dimensions& result);
  void SlicePieces(const Layer& layer, uint32_t axis);

  template <typename T>
  void PoolRows(const ReduceBase& layer);

  void RepeatPixels(const ResizeLayer& layer);
  void AverageNeighbours(const ResizeLayer& layer);

  GraphBuilder builder_;
};

}  // namespace quiren::qir
