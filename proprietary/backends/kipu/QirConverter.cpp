#include "proprietary/backends/kipu/QirConverter.h"

#include "proprietary/backends/kipu/OpDescription.h"
#include "qir/Dump.h"
#include "qir/LayerQueries.h"

namespace quiren::kipu {

static bool HasDynamicShape(const qir::Layer& layer) { return !VerifyNoDynamicShape(layer); }

// Rejects the layer if it breaks one of two rules for the types of its tensors.
static void CheckTypes(const qir::Layer& layer, SupportChecker::Report& report) {
  if (HasScaledIntegers(layer)) {
    report.Reject("{}: INT32 with a scale is for biases", layer.GetKindName());
  }
  if (layer.Is<qir::ReduceAnyLayer>()) {
    report.Need(layer.GetInput(0)->shape.type == qir::DataType::Boolean,
                "{}: the input should be boolean", layer.GetKindName());
  }
}

// Rejects a layer with a dynamic shape, unless an operation library has an operation that supports
// it.
static void CheckDynamicShape(const KipuOpRegistration& operation, const qir::Layer& layer,
                              const KipuOpDesc& description, SupportChecker::Report& report) {
  if (!HasDynamicShape(layer)) return;
  const bool isSupported =
      operation.IsInLibrary() && operation.IsDynamicShapeSupported(description);
  if (!isSupported) report.Reject("{}: Dynamic shape not supported.", layer.GetKindName());
}

// Rejects a layer for which no operation library has an operation.
static void RejectMissingOperation(const qir::Layer& layer, const KipuOpDesc& description,
                                   SupportChecker::Report& report) {
  const std::string reason =
      fmt::format("Can't find kipu op in registration table. opcode({}), custom op name({})",
                  description.type, description.name);
  report.Reject("{}", reason);
  // For a layer with a dynamic shape, the log also gets a warning.
  if (HasDynamicShape(layer)) LogWarning("{}: {}", reason, GetLayerLabel(layer));
}

// Rejects the layer if its operation, which comes from an operation library, doesn't support it.
static void CheckOperation(const KipuOpRegistration& operation, const KipuOpDesc& description,
                           SupportChecker::Report& report) {
  std::string reason;
  if (!operation.IsSupportedOp(description, &reason)) report.Reject("{}", reason);
}

// Finds out whether the KIPU can run the layer, and rejects it if not. The report can list several
// reasons, so the checks go on after the first one that fails.
void QirConverter::VisitLayer(const qir::Layer& layer) {
  Report report(*this);
  KipuOpDesc description;
  if (!ConvertLayer(context_, layer, description)) {
    report.Reject("{}QIR Converter Fail.", layer.GetKindName());
  }
  CheckTypes(layer, report);

  // After a failed conversion, `description` is empty, so no operation is found for it.
  const KipuOpRegistration& operation = operations_.Find(description.type, description.name);
  CheckDynamicShape(operation, layer, description, report);
  if (operation.IsInLibrary()) {
    CheckOperation(operation, description, report);
  } else {
    RejectMissingOperation(layer, description, report);
  }
}

}  // namespace quiren::kipu
