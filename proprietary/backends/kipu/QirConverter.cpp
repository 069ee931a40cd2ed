#include "proprietary/backends/kipu/QirConverter.h"

#include "proprietary/backends/kipu/OpDescription.h"
#include "qir/Dump.h"
#include "qir/LayerQueries.h"

namespace quiren::kipu {

// Rejects a layer for which no operation library has an operation.
static void RejectMissingOperation(const qir::Layer& layer, const KipuOpDesc& description,
                                   SupportChecker::Report& report) {
  const std::string reason =
      fmt::format("Can't find kipu op in registration table. opcode({}), custom op name({})",
                  description.type, description.name);
  // If the layer has a dynamic shape, report that as well, since there is no operation that could
  // support it. Only in this case, the log also gets a warning about the missing operation.
  if (!VerifyNoDynamicShape(layer)) {
    report.Reject("{}: Dynamic shape not supported.", layer.GetKindName());
    LogWarning("{}: {}", reason, GetLayerLabel(layer));
  }
  report.Reject("{}", reason);
}

// Finds out whether the KIPU can run the layer, and rejects it if not. The report lists all
// reasons, so the checks go on after the first one that fails.
void QirConverter::VisitLayer(const qir::Layer& layer) {
  Report report(*this);
  KipuOpDesc description;
  if (!ConvertLayer(context_, layer, description)) {
    report.Reject("{}QIR Converter Fail.", layer.GetKindName());
  }
  if (HasScaledIntegers(layer)) {
    report.Reject("{}: INT32 with a scale is for biases", layer.GetKindName());
  }
  if (layer.Is<qir::ReduceAnyLayer>()) {
    report.Need(layer.GetInput(0)->shape.type == qir::DataType::Boolean,
                "{}: the input should be boolean", layer.GetKindName());
  }

  // The operation that computes this layer comes from a library.
  const KipuOpRegistration& operation = operations_.Find(description.type, description.name);
  if (!operation.IsInLibrary()) return RejectMissingOperation(layer, description, report);

  // The operation must support the layer, and also its shape if that is dynamic.
  const bool isDynamic = !VerifyNoDynamicShape(layer);
  if (isDynamic && !operation.IsDynamicShapeSupported(description)) {
    report.Reject("{}: Dynamic shape not supported.", layer.GetKindName());
  }
  std::string reason;
  if (!operation.IsSupportedOp(description, &reason)) report.Reject("{}", reason);
}

}  // namespace quiren::kipu
