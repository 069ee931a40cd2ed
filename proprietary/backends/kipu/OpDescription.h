#pragma once

#include "qir/Graph.h"
#include "quiren/proprietary/kipu/Operation.h"

namespace quiren::kipu {

// Describes a layer to the operation libraries. Returns false if they have no operation for this
// kind of layer, or if the description can't express all that the layer does. `description` is then
// empty, except for its `layer`.
//
// The description points to data of the layer, and to constants that this function makes, which
// `context` owns.
bool ConvertLayer(qir::Context& context, const qir::Layer& layer, KipuOpDesc& description);

// Returns the activation that the layer becomes when the operation before it applies it to its own
// results. Returns kNone if the layer can't be fused in this way.
FusedActivation GetFusedActivation(const qir::Layer& layer);
// Whether the parameters of the operation include a fused activation.
bool HasFusedActivation(const KipuOpDesc& description);

}  // namespace quiren::kipu
