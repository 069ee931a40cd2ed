#pragma once

#include <optional>

#include "qir/Layer.h"

namespace quiren::qir {

// Computes the extents of a layer's results from `inputs`, which holds those of its operands. The
// runtime needs this for networks whose inputs have dynamic extents, which are known only when the
// network runs.
//
// Logs an ERROR and returns std::nullopt if the extents don't fit the layer, or if those of the
// results can't be derived. That isn't supported for some kinds of layers, such as a TileLayer.
// Others need the data of a constant operand, such as the permutation of a TransposeLayer. A graph
// that was read from a file has no such data.
//
// Some results are as long as their data requires, such as a list of detected objects. Their first
// extent stays dynamic.
std::optional<llvm::SmallVector<Dimensions, 4>> DeriveOutputShapes(
    const Layer& layer, llvm::ArrayRef<Dimensions> inputs);
// Computes the extents of a layer's results from the extents that its operands have in the graph.
// The computed extents can differ from those that the caller of the library has given for the
// results.
std::optional<llvm::SmallVector<Dimensions, 4>> DeriveOutputShapes(const Layer& layer);

}  // namespace quiren::qir
