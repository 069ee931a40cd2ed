#pragma once

#include "proprietary/backends/zuna/support/SharedRules.h"
#include "proprietary/backends/zuna/v3/legalization/Legalize.h"

namespace quiren::zuna::V3_0 {

// Returns whether the extents of all operands and results are small enough for ZUNA 3.0. Doesn't
// check dynamic extents.
bool HasSupportedExtents(const qir::Layer& layer);

// Collects the reasons why ZUNA 3.0 can't run a layer.
class LayerReport final : public zuna::LayerReport {
 public:
  LayerReport(quiren::SupportChecker& checker, const CompilerOptions& compilerOptions,
              const LayerFit& tryToCompile, const qir::Layer& checked)
      : zuna::LayerReport(checker, compilerOptions, checked), tryToCompile_(tryToCompile) {}

  // Checks the rules for all kinds of layers: those for types, ranks, quantization and extents.
  // Must be called before the rules of Rules.h.
  void CheckCommonRules();
  // Tries to compile the layer, or the layers by which the compiler replaces it. Call this last,
  // since it takes long.
  void TryToCompile();

  // Rejects the layer if the element-wise engine can't multiply its result by `factor`. `isProduct`
  // tells whether the result is a product of two tensors or a square.
  void NeedFactor(float factor, bool isProduct = false);
  // Rejects the layer if the input of `convolution` has more channels than the engine can read.
  void NeedInputChannels(const qir::ConvolutionBase& convolution);

 private:
  // Returns the layers by which the compiler replaces `expanded`, see Legalize.
  std::optional<qir::Expansion> Expand(qir::Context& context, qir::Layer& expanded) const override;
  void CheckTypes();
  void TryToCompilePart(const qir::Layer& part);

  const LayerFit& tryToCompile_;
};

}  // namespace quiren::zuna::V3_0
