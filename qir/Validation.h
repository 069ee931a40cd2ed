#pragma once

#include "qir/Layer.h"

namespace quiren::qir {

// Returns true if operands, results and parameters of a layer fit together. Else logs a WARNING
// with the reason and an ERROR with the layer's name. Graph::Verify calls this for every layer.
bool ValidateLayer(const Layer& layer);

}  // namespace quiren::qir
