#include "proprietary/backends/kipu/QirConverter.h"

#include "proprietary/backends/kipu/OpDescription.h"
#include "qir/Dump.h"
#include "qir/LayerQueries.h"

namespace quiren::kipu {

// Finds out whether the KIPU can run the layer. A few rules are checked here; then the library that
// has the operation for this layer decides. Each failed check adds a reason to the report.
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
  const bool isMissing = operation.type < 0;

  const bool isDynamic = !VerifyNoDynamicShape(layer);

  // Without an operation, the layer isn't supported. If its shape is dynamic, the report also has
  // that as a reason, and the log names the layer.
  if (isMissing) {
    if (isDynamic) report.Reject("{}: Dynamic shape not supported.", layer.GetKindName());
    const std::string reason =
        fmt::format("Can't find kipu op in registration table. opcode({}), custom op name({})",
                    description.type, description.name);
    if (isDynamic) LogWarning("{}: {}", reason, GetLayerLabel(layer));
    return report.Reject("{}", reason);
  }

  // The library that has the operation must support the layer, too.
  if (isDynamic && !operation.IsDynamicShapeSupported(description)) {
    report.Reject("{}: Dynamic shape not supported.", layer.GetKindName());
  }
  std::string reason;
  if (!operation.IsSupportedOp(description, &reason)) report.Reject("{}", reason);
}

}  // namespace quiren::kipu
