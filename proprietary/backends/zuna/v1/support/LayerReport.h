#pragma once

#include "proprietary/backends/zuna/legalization/BufferQuestions.h"
#include "proprietary/backends/zuna/support/LayerReport.h"

namespace quiren::zuna::V1_X {

// The settings for checking a network, which are the same for all of its layers. `questions` has
// functions that tell what the accelerator can compute.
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

  // Check rules for all kinds of layers. CheckOperands comes first, and checks element types, ranks
  // and quantisation. CheckExtents comes second, and checks the extents.
  void CheckOperands();
  void CheckExtents();

  // Rejects the layer unless the batch of each result, and of each tensor in `others`, is below
  // 256. Layers whose result has a dynamic extent always pass.
  void NeedBatchBelow256(llvm::ArrayRef<const qir::Tensor*> others);
  // Rejects the layer unless the batch of each result, and of each tensor in `others`, is exactly
  // 1. Layers whose result has a dynamic extent always pass.
  void NeedBatchOfOne(llvm::ArrayRef<const qir::Tensor*> others);

  // Rejects the layer if its result has a single channel and a convolution reads it. Convolutions
  // can't read the layout that such a layer writes.
  void NeedNoConvolutionBehindOneChannel();
  // Rejects convolutions with too many input channels.
  void CheckMaxInputChannels(const qir::Conv2DBase& convolution);

  // Rejects the layer if legalising it adds a reshape that the accelerator can't run, see
  // IsReshapeDimensionSupported. `name` is the layer's name in the text of the reason.
  void NeedReshapes(std::string_view name, uint32_t batchLimit);

  // Legalises the layer. Rejects it if that fails, or if the accelerator can't run one of the
  // resulting layers, for example because its buffers are too small. This check comes last.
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
