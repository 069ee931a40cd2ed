#pragma once

#include "api/ModelBuilder.h"
#include "qir/Graph.h"

namespace quiren {

// Fills an empty module with the graph of a finished model, then the graphs of the models it refers
// to. With `allowUnknown`, operations that have no layers become placeholders; else they make the
// conversion fail. False, and lines that say why, when it fails.
bool ConvertModel(const ModelBuilder& model, bool allowUnknown, qir::Module& module);

}  // namespace quiren
