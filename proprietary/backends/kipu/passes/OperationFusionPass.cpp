#include "proprietary/backends/kipu/OpDescription.h"
#include "proprietary/backends/kipu/passes/Passes.h"
#include "qir/Rewrite.h"

namespace quiren::kipu {
namespace {

// Returns the activation behind `layer` that the operation of `layer` could apply to its own
// results, or nullptr if there is none. The activation must be the only layer that reads the result
// of `layer`. Its own result must have the same type, scale and zero point, since a fused operation
// is only told those of the activation's result.
const qir::Layer* FindActivation(const qir::Layer& layer) {
  if (!layer.HasSingleOutput() || !layer.GetOutput()->HasSingleUse()) return nullptr;
  const qir::Layer& user = *(*layer.GetOutput()->uses.begin()).user;
  if (GetFusedActivation(user) == FusedActivation::kNone) return nullptr;
  const qir::Shape &from = layer.GetOutput()->shape, &to = user.GetOutput()->shape;
  return from.type == to.type && HasSameQuantization(from, to) ? &user : nullptr;
}

// Returns whether the operation that computes `layer` can apply `activation` to its own results.
bool CanApplyActivation(const KipuOpRegistrationTable& operations, qir::Context& context,
                        const qir::Layer& layer, const qir::Layer& activation) {
  KipuOpDesc description;
  const bool isDescribed = ConvertLayer(context, layer, description);
  if (!isDescribed || !HasActivationParameter(description)) return false;
  const KipuOpRegistration& library = operations.Find(description.type, description.name);
  const auto code = static_cast<uint32_t>(GetFusedActivation(activation));
  return library.IsInLibrary() && library.IsActivationSupported(description, code);
}

}  // namespace

// Fuses each activation with the layer before it if one operation can compute both. The two layers
// become a CompositeLayer.
bool OperationFusionPass::Run(qir::Graph& graph) {
  qir::Context& context = graph.GetContext();
  for (auto position = graph.begin(); position != graph.end(); ++position) {
    qir::Layer& layer = *position;
    const qir::Layer* activation = FindActivation(layer);
    if (!activation || !CanApplyActivation(operations, context, layer, *activation)) continue;

    // Move the layer and its activation into a composite, which takes their place in the graph. Its
    // operands are those of the layer, and its results are those of the activation.
    auto* composite = graph.InsertBefore(
        position, context.CreateLayer<qir::CompositeLayer>(/*results=*/{}, /*inputs=*/{}));
    composite->origin = layer.origin;
    SpliceLayers(*composite, layer, /*count=*/2);
    // Make the composite, not the layers in it, the user of its operands and the producer of its
    // results.
    SetBackPointers(*composite);
    position = PositionOf(composite);  // the loop goes on behind it
  }
  return true;
}

}  // namespace quiren::kipu
