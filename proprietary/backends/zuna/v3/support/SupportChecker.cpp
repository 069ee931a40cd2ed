#include "proprietary/backends/zuna/v3/support/SupportChecker.h"

#include "proprietary/backends/zuna/support/SupportedTypes.h"
#include "proprietary/backends/zuna/v3/support/Rules.h"

namespace quiren::zuna::V3_0 {

SupportChecker::SupportChecker(const CompilerOptions& compilerOptions,
                               const qir::Graph& checkedGraph, LayerFit layerFit)
    : quiren::SupportChecker("ZUNA", compilerOptions, checkedGraph),
      fit_(std::move(layerFit)),
      questions_(MakeBufferQuestions(fit_)) {}

void SupportChecker::VisitLayer(const qir::Layer& layer) {
  const auto& table = GetOperationSupportTable(compiler::TargetId::ZUNA_3_0);
  if (table.typeMasks[static_cast<size_t>(layer.GetKind())] == 0) {
    return quiren::SupportChecker::VisitLayer(layer);
  }
  LayerReport report(*this, options, fit_, questions_, layer);
  report.CheckOperands();
  qir::Dispatch(layer, [&](const auto& concrete) {
    if (report.IsSupported()) Check(concrete, report);
  });
  if (layer.Is<qir::DequantizeLayer, qir::RequantizeLayer>()) {
    report.Need(!report.in.IsPerChannelQuantized(), "Per channel quantization is unsupported");
  }
  if (report.IsSupported()) report.CheckFit();
}

}  // namespace quiren::zuna::V3_0
