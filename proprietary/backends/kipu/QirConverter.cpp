#include "proprietary/backends/kipu/QirConverter.h"

#include "proprietary/backends/kipu/OpDescription.h"
#include "qir/Dump.h"
#include "qir/LayerQueries.h"

namespace quiren::kipu {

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
  const KipuOpRegistration& operation = operations_.Find(description.type, description.name);
  const bool isMissing = operation.type < 0;
  const std::string missing =
      fmt::format("Can't find kipu op in registration table. opcode({}), custom op name({})",
                  description.type, description.name);

  // Dynamic extents are only possible if the operation supports them.
  if (!VerifyNoDynamicShape(layer)) {
    if (isMissing) LogWarning("{}: {}", missing, GetLayerLabel(layer));
    if (isMissing || !operation.IsDynamicShapeSupported(description)) {
      report.Reject("{}: Dynamic shape not supported.", layer.GetKindName());
    }
  }

  if (isMissing) return report.Reject("{}", missing);
  std::string reason;
  if (!operation.IsSupportedOp(description, &reason)) report.Reject("{}", reason);
}

}  // namespace quiren::kipu
