#include "proprietary/backends/kipu/OpDescription.h"
#include "proprietary/backends/kipu/passes/Passes.h"
#include "qir/Rewrite.h"

namespace quiren::kipu {
namespace {

// Returns the activation behind `layer` that the operation of `layer` could apply to its own
// results, or nullptr if there is none. The activation must be the only layer that reads the
// result. It must also keep the type, the scale and the zero point. Otherwise it would limit other
// values when it is fused.
const qir::Layer* FindActivation(const qir::Layer& layer) {
  if (!layer.HasSingleOutput() || !layer.GetOutput()->HasSingleUse()) return nullptr;
  const qir::Layer& user = *(*layer.GetOutput()->uses.begin()).user;
  if (GetFusedActivation(user) == FusedActivation::kNone) return nullptr;
  const qir::Shape &from = layer.GetOutput()->shape, &to = user.GetOutput()->shape;
  return from.type == to.type && HasSameQuantization(from, to) ? &user : nullptr;
}

}  // namespace

// Fuses each activation with the layer before it if one operation can compute both. The two layers
// become a CompositeLayer.
bool OperationFusionPass::Run(qir::Graph& graph) {
  for (auto position = graph.begin(); position != graph.end();) {
    // Looks for an activation, and checks that the operation can apply it.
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

    // Moves both layers into a composite, and goes on behind it.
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
