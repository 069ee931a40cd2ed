#pragma once

#include "api/ModelBuilder.h"
#include "qir/Graph.h"

namespace quiren {

// Converts a finished model into graphs of layers, which the compiler works with. `module` has to
// be empty. It gets the graph of the model first, then those of the models that operands refer to.
//
// Returns false, and logs why, if the conversion fails, for instance because an operation isn't
// supported. If `allowUnknown` is true, such an operation becomes an UnknownLayer for each of its
// outputs instead, so that the other operations can still be looked at.
bool ConvertModel(const ModelBuilder& model, bool allowUnknown, qir::Module& module);

}  // namespace quiren
