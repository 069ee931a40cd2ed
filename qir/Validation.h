#pragma once

#include "qir/Layer.h"

namespace quiren::qir {

// Returns true if operands, results and parameters of a layer fit together. Else logs an ERROR with
// the layer's name, and usually a WARNING with the reason before it. Graph::Verify calls this for
// the layers of a graph.
bool ValidateLayer(const Layer& layer);

}  // namespace quiren::qir
