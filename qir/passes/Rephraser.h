#pragma once

#include "qir/GraphBuilder.h"
#include "qir/LayerVisitor.h"
#include "qir/passes/SupportQuery.h"

namespace quiren::qir {

// Makes layers that compute the same as the visited one. RephraseLayersPass can then replace a
// layer that no target supports. Many targets support an operation only in some form: slices but no
// splits, or a soft-max of rows but not of images. Each visit handles one kind of layer, and leaves
// `results` empty if it knows no other form.
class Rephraser : public LayerVisitor {
 public:
  // The visits add the new layers to `graph`.
  //
  // `hasComputedWeights` tells whether the layer is a FullyConnectedLayer whose weights depend on
  // an input of the network, so that constant folding can't make them constant.
  //
  // `isSecondTry` is false at first, and the new layers then differ as little as possible from the
  // old one. If that gives no layers that a target supports, another Rephraser visits the old layer
  // with `isSecondTry` as true. It can find a different replacement, such as a slice of fewer axes.
  //
  // `supportQuery` must exist as long as this visitor.
  Rephraser(Graph& graph, bool hasComputedWeights, bool isSecondTry,
            const SupportQuery& supportQuery)
      : graph_(graph),
        builder_(graph),
        hasComputedWeights_(hasComputedWeights),
        isSecondTry_(isSecondTry),
        isSupported_(supportQuery) {}

  // The tensors that replace the results of the layer. They can have other shapes with the same
  // elements. Empty if the visit found no replacement.
  llvm::SmallVector<Tensor*, 1> results;

  void VisitLayer(const Layer&) override {}
  void VisitCastLayer(const CastLayer& layer) override;
  void VisitInstanceNormLayer(const InstanceNormLayer& layer) override;
  void VisitRequantizeLayer(const RequantizeLayer& layer) override;
  void VisitSoftMaxLayer(const SoftMaxLayer& layer) override;

  // Layers that only move elements, in RephraseAxes.cpp:
  void VisitConcatLayer(const ConcatLayer& layer) override;
  void VisitReverseLayer(const ReverseLayer& layer) override;
  void VisitSliceLayer(const SliceLayer& layer) override;
  void VisitSplitLayer(const SplitLayer& layer) override;
  void VisitStridedSliceLayer(const StridedSliceLayer& layer) override;
  void VisitTransposeLayer(const TransposeLayer& layer) override;
  void VisitUnpackLayer(const UnpackLayer& layer) override;

  // In RephraseFullyConnected.cpp:
  void VisitFullyConnectedLayer(const FullyConnectedLayer& layer) override;

  // In RephraseReductions.cpp:
  void VisitMeanLayer(const MeanLayer& layer) override;
  void VisitReduceMaxLayer(const ReduceMaxLayer& layer) override;
  void VisitSumLayer(const SumLayer& layer) override;

  // In RephraseResize.cpp:
  void VisitResizeLayer(const ResizeLayer& layer) override;

 private:
  using Ints = llvm::SmallVector<int32_t, 4>;

  static constexpr uint32_t kMaxRank = 4;  // all targets support so many axes, and many no more

  // Creates a constant with these values.
  Tensor* MakeVector(llvm::ArrayRef<int32_t> values);
  // Reshapes `operand` to the extents `dims`, if it has others, and returns the result. If
  // `operand` is itself the result of a ReshapeLayer, reshapes the input of that layer instead,
  // since `operand` can have more axes than any target supports.
  Tensor* ReshapeOperand(Tensor* operand, const Dimensions& dims);
  // Adds the result of the last new layer to `results`.
  void Finish(Layer* last) { results.push_back(last->GetOutput()); }

  void Slice(const Layer& layer, llvm::ArrayRef<int32_t> begin, llvm::ArrayRef<int32_t> steps,
             const Shape& piece);
  void SlicePieces(const Layer& layer, uint32_t axis);

  Tensor* PadWeights(const FullyConnectedLayer& layer);
  Tensor* AddUpProducts(const FullyConnectedLayer& layer);

  template <typename T>
  void PoolRows(const ReduceBase& layer);

  void RepeatPixels(const ResizeLayer& layer);
  void AverageNeighbours(const ResizeLayer& layer);

  Graph& graph_;  // has the new layers
  GraphBuilder builder_;
  bool hasComputedWeights_, isSecondTry_;
  const SupportQuery& isSupported_;
};

}  // namespace quiren::qir
