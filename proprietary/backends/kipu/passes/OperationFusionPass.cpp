#include "proprietary/backends/kipu/OpDescription.h"
#include "proprietary/backends/kipu/passes/Passes.h"
#include "qir/Rewrite.h"

namespace quiren::kipu {
namespace {

// Returns the activation that can be fused with `layer`, or nullptr. It must be the only layer that
// reads the result. It must also keep the type and the quantisation. Otherwise the fused activation
// would cut off other values.
const qir::Layer* FindActivation(const qir::Layer& layer) {
  if (!layer.HasSingleOutput() || !layer.GetOutput()->HasSingleUse()) return nullptr;
  const qir::Layer& user = *(*layer.GetOutput()->uses.begin()).user;
  if (GetFusedActivation(user) == FusedActivation::kNone) return nullptr;
  const qir::Shape &from = layer.GetOutput()->shape, &to = user.GetOutput()->shape;
  return from.type == to.type && HasSameQuantization(from, to) ? &user : nullptr;
}

}  // namespace

bool OperationFusionPass::Run(qir::Graph& graph) {
  for (auto position = graph.begin(); position != graph.end();) {
    // Find an activation, and check that the operation can apply it.
    qir::Layer& layer = *position++;
    const qir::Layer* activation = FindActivation(layer);
    KipuOpDesc description;
    if (!activation || !ConvertLayer(graph.GetContext(), layer, description) ||
        !HasFusedActivation(description)) {
      continue;
    }
    const KipuOpRegistration& operation = operations.Find(description.type, description.name);
    const auto code = static_cast<uint32_t>(GetFusedActivation(*activation));
    if (operation.type < 0 || !operation.IsActivationSupported(description, code)) continue;

    // Move both layers into a composite, and go on behind it.
    auto* composite = graph.InsertBefore(
        PositionOf(&layer), graph.GetContext().CreateLayer<qir::CompositeLayer>({}, {}));
    composite->origin = layer.origin;
    SpliceLayers(*composite, layer, /*count=*/2);
    SetBackPointers(*composite);
    position = ++PositionOf(composite);
  }
  return true;
}

}  // namespace quiren::kipu
