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

// Finds out whether the accelerator supports the layer, and records the reasons if it doesn't.
void ZunaSupportChecker::VisitLayer(const qir::Layer& layer) {
  if (!IsKnown(layer.GetKind())) return SupportChecker::VisitLayer(layer);  // rejects the layer

  LayerReport report(*this, settings_, layer);
  report.CheckOperands();
  report.CheckExtents();

  // The rules for this kind of layer may rely on the checks above, so they are only checked if the
  // layer has passed. The rules for conversions don't rely on these checks, and can give further
  // reasons for a layer that is already rejected.
  const bool isConversion = layer.Is<qir::DequantizeLayer, qir::RequantizeLayer>();
  if (report.IsSupported() || isConversion) {
    qir::Dispatch(layer, [&](const auto& concrete) { Check(concrete, report); });
  }
  if (report.IsSupported()) report.CheckFit();
}

}  // namespace quiren::zuna::V1_X
