#include "proprietary/backends/zuna/v3/support/SupportChecker.h"

#include "proprietary/backends/zuna/support/SupportedTypes.h"
#include "proprietary/backends/zuna/v3/support/Rules.h"

namespace quiren::zuna::V3_0 {

SupportChecker::SupportChecker(const CompilerOptions& compilerOptions,
                               const qir::Graph& checkedGraph, LayerFit layerFit)
    : quiren::SupportChecker("ZUNA", compilerOptions, checkedGraph),
      fit_(std::move(layerFit)),
      questions_(MakeBufferQuestions(fit_)) {}

// Decides whether ZUNA 3.0 can run the layer, so that the compiler may give it to this accelerator.
// Records the reasons if it can't. The quick checks come first, since the last one tries to compile
// the layer.
void SupportChecker::VisitLayer(const qir::Layer& layer) {
  const auto& table = GetOperationSupportTable(compiler::TargetId::ZUNA_3_0);
  // A kind of layer without any supported type can't run on ZUNA 3.0 at all. The base class rejects
  // it.
  if (table.typeMasks[static_cast<size_t>(layer.GetKind())] == 0) {
    return quiren::SupportChecker::VisitLayer(layer);
  }

  // Check the rules for all layers, and then those for this kind of layer.
  LayerReport report(*this, options, fit_, questions_, layer);
  report.CheckOperands();
  qir::Dispatch(layer, [&](const auto& concrete) {
    if (report.IsSupported()) Check(concrete, report);
  });
  if (layer.Is<qir::DequantizeLayer, qir::RequantizeLayer>()) {
    report.Need(!report.input.IsPerChannelQuantized(), "Per channel quantization is unsupported");
  }
  if (report.IsSupported()) report.CheckFit();
}

}  // namespace quiren::zuna::V3_0
