#pragma once

#include <initializer_list>

#include "proprietary/backends/zuna/Generations.h"
#include "proprietary/backends/zuna/legalization/Legalize.h"
#include "qir/SupportChecker.h"

namespace quiren::zuna::V1_X {

// What layers are compiled for.
struct CompileSettings {
  Generation generation;
  const CompilerOptions& options;
  BufferQuestions questions;
  bool isBatchOpen;  // that of the network
};

// The verdict on a layer, with the rules that many kinds have in common. Those that answer
// something say whether the layer keeps them.
class LayerReport : public SupportChecker::Report {
 public:
  LayerReport(SupportChecker& checker, const CompileSettings& settings, const qir::Layer& layer);

  const qir::Layer& layer;
  const qir::Shape& in;   // the first operand
  const qir::Shape& out;  // the first result
  const Generation& generation;
  const compiler::TargetId::Kind target;
  const CompilerOptions& options;
  const BufferQuestions& questions;

  // What every layer goes through first.
  void CheckOperands();
  void CheckExtents();

  // Both look at all results, then at `others`.
  void NeedBatchBelow256(llvm::ArrayRef<const qir::Tensor*> others);
  void NeedBatchOfOne(llvm::ArrayRef<const qir::Tensor*> others);

  void NeedSameBitWidth();
  // On each side less than a command's field holds.
  void NeedSmallPadding(const NNPadding& padding);
  // One channel is written in a layout that no convolution reads.
  void NeedNoConvolutionBehindOneChannel();
  void NeedChannelsForConvolution(const qir::Conv2DBase& convolution);

  // What the layer becomes: no layers when it stays as it is, nothing when it can't run.
  const std::optional<qir::Expansion>& GetExpansion();

  // The reshapes among it must fit; see IsReshapeDimensionSupported.
  void NeedReshapes(std::string_view name, uint32_t batchLimit);

  // What every layer goes through last: a command that fits, for all that it becomes.
  void CheckFit();

 private:
  void CheckType(const qir::Tensor& tensor, std::string_view role);
  void CheckFixedExtents();
  void CheckOpenBatch();
  template <typename F>
  void NeedBatch(llvm::ArrayRef<const qir::Tensor*> others, F isValid, const char* reason);

  const bool isBatchOpen_;
  qir::Context context_;                                    // of the expansion
  std::optional<std::optional<qir::Expansion>> expansion_;  // once somebody asks
};

}  // namespace quiren::zuna::V1_X
