#pragma once

#include "proprietary/backends/zuna/support/SharedRules.h"
#include "proprietary/backends/zuna/v3/legalization/Legalize.h"

namespace quiren::zuna::V3_0 {

// Whether commands can count the elements along each axis of all operands and results. `reject`
// gets a text for each that they can't.
bool CountsExtents(
    const qir::Layer& layer,
    llvm::function_ref<void(const std::string&)> reject = [](const auto&) {});

class LayerReport final : public zuna::LayerReport {
 public:
  LayerReport(quiren::SupportChecker& checker, const CompilerOptions& compilerOptions,
              const LayerFit& layerFit, const BufferQuestions& bufferQuestions,
              const qir::Layer& checked)
      : zuna::LayerReport(checker, compilerOptions, checked),
        fit_(layerFit),
        questions_(bufferQuestions) {}

  // What every layer goes through first.
  void CheckOperands();
  // And last: trials of all that it becomes.
  void CheckFit();

  // Whether the element-wise stage holds this factor, for a sum or a product.
  void NeedFactor(float factor, bool isProduct = false);
  void NeedInputChannels(const qir::ConvolutionBase& convolution);

 private:
  std::optional<qir::Expansion> Expand(qir::Context& context, qir::Layer& expanded) const override;
  void CheckTypes();

  const LayerFit& fit_;
  const BufferQuestions& questions_;
};

}  // namespace quiren::zuna::V3_0
