#pragma once

#include "qir/Graph.h"
#include "quiren/proprietary/kipu/Operation.h"

namespace quiren::kipu {

// Describes a layer to the operation libraries. False when they have no operation for its kind, or
// the description can't say all that the layer does: it then stays as new.
//
// What the description points to lies in the context.
bool ConvertLayer(qir::Context& context, const qir::Layer& layer, KipuOpDesc& description);

// What the layer is as the second part of an operation, kNone for those that can't be.
FusedActivation GetFusedActivation(const qir::Layer& layer);
// Whether a description has a place for a second part.
bool HasFusedActivation(const KipuOpDesc& description);

}  // namespace quiren::kipu
