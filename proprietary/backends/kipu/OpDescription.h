#pragma once

#include "qir/Graph.h"
#include "quiren/proprietary/kipu/Operation.h"

namespace quiren::kipu {

// Writes the description by which the operation libraries know a layer. Returns false if the layer
// can't be described, for example because there is no op::Type for this kind of layer.
// `description` is then empty, except for its `layer`. This function doesn't check whether a
// library has the operation.
//
// The description points to data of the layer, and to constants that this function makes, which
// `context` owns.
bool ConvertLayer(qir::Context& context, const qir::Layer& layer, KipuOpDesc& description);

// Returns the code of the activation that the layer computes, or kNone if there is no code for it.
// An operation whose parameters hold such a code applies the activation to its own results, so that
// the activation needs no operation of its own.
FusedActivation GetFusedActivation(const qir::Layer& layer);
// Returns whether the operation can get a FusedActivation in its parameters. A transposed
// convolution can't, although ConvolutionParams has a field for it.
bool HasActivationParameter(const KipuOpDesc& description);

}  // namespace quiren::kipu
