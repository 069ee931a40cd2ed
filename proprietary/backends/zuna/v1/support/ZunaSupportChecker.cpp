#include "proprietary/backends/zuna/v1/support/ZunaSupportChecker.h"

#include "proprietary/backends/zuna/support/SupportedTypes.h"
#include "proprietary/backends/zuna/v1/support/Rules.h"
#include "proprietary/backends/zuna/v1/tiling/TilingApi.h"

namespace quiren::zuna::V1_X {
namespace {

using compiler::TargetId;

bool IsBatchDynamic(const qir::Input* input) {
  const qir::Dimensions& dims = input->shape;
  return !dims.empty() && dims[0] == qir::kDynamic;
}

// Returns whether one of ZUNA 1.5 to 2.1 supports this kind of layer. ZUNA 2.1 supports all kinds
// that the others do.
bool IsKnown(qir::LayerKind kind) {
  return GetOperationSupportTable(TargetId::ZUNA_2_1).typeMasks[static_cast<size_t>(kind)] != 0;
}

}  // namespace

ZunaSupportChecker::ZunaSupportChecker(TargetId::Kind target,
                                       const CompilerOptions& compilerOptions,
                                       const qir::Graph& checkedGraph)
    : SupportChecker("ZUNA", compilerOptions, checkedGraph),
      settings_{target, compilerOptions, MakeBufferQuestions(target, compilerOptions),
                llvm::any_of(checkedGraph.inputs, IsBatchDynamic)} {}

void ZunaSupportChecker::VisitLayer(const qir::Layer& layer) {
  if (!IsKnown(layer.GetKind())) return SupportChecker::VisitLayer(layer);
  LayerReport report(*this, settings_, layer);
  report.CheckOperands();
  report.CheckExtents();
  qir::Dispatch(layer, [&](const auto& concrete) {
    if (report.IsSupported()) Check(concrete, report);
    CheckAlways(concrete, report);
  });
  if (report.IsSupported()) report.CheckFit();
}

}  // namespace quiren::zuna::V1_X
