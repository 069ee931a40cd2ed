#pragma once

#include "proprietary/backends/zuna/support/SharedRules.h"
#include "proprietary/backends/zuna/v3/legalization/Legalize.h"

namespace quiren::zuna::V3_0 {

// Returns whether the extents of all operands and results fit into the fields of commands. Calls
// `reject` with a message for each one that doesn't.
bool CountsExtents(
    const qir::Layer& layer,
    llvm::function_ref<void(const std::string&)> reject = [](const auto&) {});

// Collects the reasons why ZUNA 3.0 can't run a layer.
class LayerReport final : public zuna::LayerReport {
 public:
  LayerReport(quiren::SupportChecker& checker, const CompilerOptions& compilerOptions,
              const LayerFit& layerFit, const BufferQuestions& bufferQuestions,
              const qir::Layer& checked)
      : zuna::LayerReport(checker, compilerOptions, checked),
        fit_(layerFit),
        questions_(bufferQuestions) {}

  // Checks what all layers must keep, whatever their kind: types, ranks and extents. Comes before
  // the rules in Rules.h.
  void CheckOperands();
  // Tries to convert the layers that this one becomes. Comes last, since it takes long.
  void CheckFit();

  // Rejects the layer if the element-wise engine can't rescale a sum or a product by this factor.
  void NeedFactor(float factor, bool isProduct = false);
  // Rejects the layer if the input has more channels than the convolution engine can read.
  void NeedInputChannels(const qir::ConvolutionBase& convolution);

 private:
  // Returns the layers that the compiler replaces `expanded` by, see Legalize.
  std::optional<qir::Expansion> Expand(qir::Context& context, qir::Layer& expanded) const override;
  void CheckTypes();

  const LayerFit& fit_;
  const BufferQuestions& questions_;
};

}  // namespace quiren::zuna::V3_0
