#pragma once

#include "proprietary/backends/zuna/legalization/BufferQuestions.h"
#include "proprietary/backends/zuna/support/LayerReport.h"

namespace quiren::zuna::V1_X {

// What a network would be compiled for.
struct CompileSettings {
  compiler::TargetId::Kind target;
  const CompilerOptions& options;
  BufferQuestions questions;
  bool isBatchDynamic;  // whether the batch of the network is known only when it runs
};

// Collects the reasons why ZUNA 1.5 to 2.1 don't support a layer. Each function checks one or more
// rules, and adds a reason for each rule that the layer breaks.
class LayerReport final : public zuna::LayerReport {
 public:
  LayerReport(SupportChecker& checker, const CompileSettings& settings, const qir::Layer& layer);

  const compiler::TargetId::Kind target;
  const BufferQuestions& questions;

  // Check the first rules for every layer. CheckOperands checks element types, ranks and
  // quantisation, and CheckExtents then checks the extents.
  void CheckOperands();
  void CheckExtents();

  // Reject the layer unless all results, and all tensors in `others`, have a batch of less than
  // 256, or of exactly 1. Layers whose result has a dynamic extent pass.
  void NeedBatchBelow256(llvm::ArrayRef<const qir::Tensor*> others);
  void NeedBatchOfOne(llvm::ArrayRef<const qir::Tensor*> others);

  // Rejects the layer if its result has a single channel and a convolution reads it. Convolutions
  // can't read the layout that such a layer writes.
  void NeedNoConvolutionBehindOneChannel();
  // Rejects convolutions with too many input channels.
  void CheckMaxInputChannels(const qir::Conv2DBase& convolution);

  // Rejects the layer if legalising it adds a reshape that the accelerator can't run, see
  // IsReshapeDimensionSupported. `name` is the layer's name in the text of the reason.
  void NeedReshapes(std::string_view name, uint32_t batchLimit);

  // The last rules for every layer: legalises it, and checks that the accelerator can run all
  // resulting layers, for example that they fit its buffers.
  void CheckFit();

 private:
  std::optional<qir::Expansion> Expand(qir::Context& context, qir::Layer& expanded) const override;
  void CheckType(const qir::Tensor& tensor, std::string_view role);
  void NeedStaticExtents();
  void NeedOnlyBatchDynamic();
  void CheckSizesOfNewLayers(const qir::LayerList& newLayers);
  template <typename F>
  void NeedBatch(llvm::ArrayRef<const qir::Tensor*> others, F isValid, const char* reason);

  const bool isBatchDynamic_;
};

}  // namespace quiren::zuna::V1_X
