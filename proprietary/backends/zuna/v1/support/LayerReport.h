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

// Collects the reasons why ZUNA 1.5 to 2.1 don't support a layer. Each function checks one rule,
// and adds a reason if the layer doesn't keep it.
class LayerReport final : public zuna::LayerReport {
 public:
  LayerReport(SupportChecker& checker, const CompileSettings& settings, const qir::Layer& layer);

  const compiler::TargetId::Kind target;
  const BufferQuestions& questions;

  // The first rules for every layer: element types, ranks and quantisation, then extents.
  void CheckOperands();
  void CheckExtents();

  // Check the batch of all results and of the tensors in `others`.
  void NeedBatchBelow256(llvm::ArrayRef<const qir::Tensor*> others);
  void NeedBatchOfOne(llvm::ArrayRef<const qir::Tensor*> others);

  // Convolutions can't read a result of one channel in the layout that this layer writes.
  void NeedNoConvolutionBehindOneChannel();
  // Rejects convolutions with too many input channels.
  void NeedChannelsForConvolution(const qir::Conv2DBase& convolution);

  // Checks all reshapes that legalising the layer adds, see IsReshapeDimensionSupported. `name` is
  // that of the layer, for the reason.
  void NeedReshapes(std::string_view name, uint32_t batchLimit);

  // The last rule for every layer: legalises it, and checks that all resulting commands fit the
  // accelerator's buffers.
  void CheckFit();

 private:
  std::optional<qir::Expansion> Expand(qir::Context& context, qir::Layer& expanded) const override;
  void CheckType(const qir::Tensor& tensor, std::string_view role);
  void NeedStaticExtents();
  void NeedOnlyBatchDynamic();
  template <typename F>
  void NeedBatch(llvm::ArrayRef<const qir::Tensor*> others, F isValid, const char* reason);

  const bool isBatchDynamic_;
};

}  // namespace quiren::zuna::V1_X
