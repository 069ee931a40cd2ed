#pragma once

#include "proprietary/backends/zuna/legalization/BufferQuestions.h"
#include "proprietary/backends/zuna/support/LayerReport.h"

namespace quiren::zuna::V1_X {

// What layers are compiled for.
struct CompileSettings {
  compiler::TargetId::Kind target;
  const CompilerOptions& options;
  BufferQuestions questions;
  bool isBatchOpen;  // that of the network
};

// For ZUNA 1.5 to 2.1.
class LayerReport final : public zuna::LayerReport {
 public:
  LayerReport(SupportChecker& checker, const CompileSettings& settings, const qir::Layer& layer);

  const compiler::TargetId::Kind target;
  const BufferQuestions& questions;

  // What every layer goes through first.
  void CheckOperands();
  void CheckExtents();

  // Both look at all results, then at `others`.
  void NeedBatchBelow256(llvm::ArrayRef<const qir::Tensor*> others);
  void NeedBatchOfOne(llvm::ArrayRef<const qir::Tensor*> others);

  // One channel is written in a layout that no convolution reads.
  void NeedNoConvolutionBehindOneChannel();
  void NeedChannelsForConvolution(const qir::Conv2DBase& convolution);

  // The reshapes among what it becomes must fit; see IsReshapeDimensionSupported.
  void NeedReshapes(std::string_view name, uint32_t batchLimit);

  // What every layer goes through last: a command that fits, for all that it becomes.
  void CheckFit();

 private:
  std::optional<qir::Expansion> Expand(qir::Context& context, qir::Layer& expanded) const override;
  void CheckType(const qir::Tensor& tensor, std::string_view role);
  void CheckFixedExtents();
  void CheckOpenBatch();
  template <typename F>
  void NeedBatch(llvm::ArrayRef<const qir::Tensor*> others, F isValid, const char* reason);

  const bool isBatchOpen_;
};

}  // namespace quiren::zuna::V1_X
