#pragma once

#include <optional>

#include "qir/Layer.h"

namespace quiren::qir {

// The extents of a layer's results when its operands have these, one for each operand: for networks
// whose input sizes are known only when they run. Logs why when there is no answer.
//
// Some kinds have results whose size depends on the data; their extents stay unknown.
std::optional<llvm::SmallVector<Dimensions, 4>> DeriveOutputShapes(
    const Layer& layer, llvm::ArrayRef<Dimensions> inputs);
// The same with the extents that the operands state: a caller may have stated others for the
// results.
std::optional<llvm::SmallVector<Dimensions, 4>> DeriveOutputShapes(const Layer& layer);

}  // namespace quiren::qir
