#pragma once

#include "qir/Layer.h"

namespace quiren::qir {

// Whether operands, results and parameters of a layer fit together. If not, a WARNING says why and
// an ERROR names the layer. Graph::Verify asks this of every layer.
bool ValidateLayer(const Layer& layer);

}  // namespace quiren::qir
