#include "proprietary/backends/kipu/QirConverter.h"

#include "proprietary/backends/kipu/OpDescription.h"
#include "qir/Dump.h"
#include "qir/LayerQueries.h"

namespace quiren::kipu {

// Finds out whether the KIPU can run the layer. A few rules are checked here; then the library that
// has the operation for this layer decides. Each failed check adds a reason to the report. The
// checks go on after a failure, so that the report has further reasons, too.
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

  // Look up the operation that computes this layer. If no library has one, its type is negative.
  const KipuOpRegistration& operation = operations_.Find(description.type, description.name);
  const bool hasOperation = operation.type >= 0;

  // Only some operations can compute a layer with a dynamic shape.
  const bool isDynamic = !VerifyNoDynamicShape(layer);
  if (isDynamic && !(hasOperation && operation.IsDynamicShapeSupported(description))) {
    report.Reject("{}: Dynamic shape not supported.", layer.GetKindName());
  }

  if (!hasOperation) {
    const std::string reason =
        fmt::format("Can't find kipu op in registration table. opcode({}), custom op name({})",
                    description.type, description.name);
    // Only for layers with a dynamic shape, this is also a warning in the log.
    if (isDynamic) LogWarning("{}: {}", reason, GetLayerLabel(layer));
    return report.Reject("{}", reason);
  }

  // The library that has the operation must support the layer, too.
  std::string reason;
  if (!operation.IsSupportedOp(description, &reason)) report.Reject("{}", reason);
}

}  // namespace quiren::kipu
