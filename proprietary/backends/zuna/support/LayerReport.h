#pragma once

#include <initializer_list>

#include "proprietary/backends/zuna/Generations.h"
#include "proprietary/backends/zuna/legalization/Legalize.h"
#include "qir/SupportChecker.h"

namespace quiren::zuna {

// The verdict on a layer, with the rules that generations and many kinds have in common. Those that
// answer something say whether the layer keeps them.
class LayerReport : public SupportChecker::Report {
 public:
  LayerReport(SupportChecker& checker, const CompilerOptions& compilerOptions,
              const qir::Layer& layer);

  const qir::Layer& layer;
  const qir::Shape& in;   // the first operand
  const qir::Shape& out;  // the first result
  const CompilerOptions& options;

  void NeedRank();
  void NeedSoundQuantisation();
  // A caller may claim any extents for a result. Those that follow must be the stated ones.
  void NeedStatedExtents();

  void NeedSameBitWidth();
  // On each side less than a command's field holds.
  void NeedSmallPadding(const NNPadding& padding);
  // But for symmetric against asymmetric quantisation.
  void NeedSameElementType();
  // Of the first operand, as rows of whole channels.
  void NeedCountableRows();

  // What the layer becomes: no layers when it stays as it is, nothing when it can't run.
  const std::optional<qir::Expansion>& GetExpansion();

 protected:
  ~LayerReport() = default;
  virtual std::optional<qir::Expansion> Expand(qir::Context& context,
                                               qir::Layer& expanded) const = 0;

 private:
  qir::Context context_;                                    // of the expansion
  std::optional<std::optional<qir::Expansion>> expansion_;  // once somebody asks
};

namespace V1_X {

// What layers are compiled for.
struct CompileSettings {
  Generation generation;
  const CompilerOptions& options;
  BufferQuestions questions;
  bool isBatchOpen;  // that of the network
};

// For ZUNA 1.5 to 2.1.
class LayerReport final : public zuna::LayerReport {
 public:
  LayerReport(SupportChecker& checker, const CompileSettings& settings, const qir::Layer& layer);

  const Generation& generation;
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

}  // namespace V1_X
}  // namespace quiren::zuna
