#include "proprietary/backends/zuna/v3/support/SupportChecker.h"

#include "proprietary/backends/zuna/support/SupportedTypes.h"
#include "proprietary/backends/zuna/v3/support/Rules.h"

namespace quiren::zuna::V3_0 {

SupportChecker::SupportChecker(const CompilerOptions& compilerOptions,
                               const qir::Graph& checkedGraph, LayerFit layerFit)
    : quiren::SupportChecker("ZUNA", compilerOptions, checkedGraph),
      tryToCompile_(std::move(layerFit)) {}

// Returns whether ZUNA 3.0 can run layers of this kind at all, with some type of elements.
static bool IsSupportedKind(const qir::Layer& layer) {
  const auto& table = GetOperationSupportTable(compiler::TargetId::ZUNA_3_0);
  return table.typeMasks[static_cast<size_t>(layer.GetKind())] != 0;
}

// Checks the rules for the layer's own kind. Some kinds have none.
static void CheckRulesOfKind(const qir::Layer& layer, LayerReport& report) {
  qir::Dispatch(layer, [&](const auto& concrete) { Check(concrete, report); });
}

// Rejects a layer that dequantizes or requantizes a tensor if each channel of this operand has a
// quantization of its own.
static void RejectPerChannelConversion(const qir::Layer& layer, LayerReport& report) {
  if (!layer.Is<qir::DequantizeLayer, qir::RequantizeLayer>()) return;
  report.Need(!report.input.IsPerChannelQuantized(), "Per channel quantization is unsupported");
}

// Checks whether ZUNA 3.0 can run the layer, and records the reasons if it can't.
void SupportChecker::VisitLayer(const qir::Layer& layer) {
  if (!IsSupportedKind(layer)) return quiren::SupportChecker::VisitLayer(layer);  // rejects it

  LayerReport report(*this, options, tryToCompile_, layer);
  report.CheckCommonRules();
  if (report.IsSupported()) CheckRulesOfKind(layer, report);
  RejectPerChannelConversion(layer, report);        // even if there are other reasons already
  if (report.IsSupported()) report.TryToCompile();  // takes long, so it comes last
}

}  // namespace quiren::zuna::V3_0
