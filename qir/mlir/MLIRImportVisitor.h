#pragma once

#include <mlir/IR/BuiltinOps.h>
#include <mlir/IR/OwningOpRef.h>

#include "qir/Graph.h"

// Turns graphs and layers into operations of the `qir` dialect. Create the context with
// MakeContext. Constants aren't copied, so their data must stay valid as long as the context.

namespace quiren::qir {

// Returns the module "qir.module" with a function for the graph, and one for each graph that its If
// and While layers run. Returns nullptr and logs an error if a layer can't be imported, for
// example because it reads a constant without data.
mlir::OwningOpRef<mlir::ModuleOp> ImportModule(mlir::MLIRContext& context, const Graph& graph);

// Returns a module with a function that contains only this layer. Constant operands are constants
// in the function, all others are its arguments. Returns nullptr if the layer can't be imported,
// for example because an operand is left out.
mlir::OwningOpRef<mlir::ModuleOp> ImportLayer(mlir::MLIRContext& context, const Layer& layer);

}  // namespace quiren::qir
