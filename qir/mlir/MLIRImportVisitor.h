#pragma once

#include <mlir/IR/BuiltinOps.h>
#include <mlir/IR/OwningOpRef.h>

#include "qir/Graph.h"

// Graphs and layers as operations of the `qir` dialect. The context comes from MakeContext.
// Constants aren't copied: the module points at their bytes.

namespace quiren::qir {

// The module "qir.module" with a function for the graph, and one for each graph that its If and
// While layers lead to. Null, with an ERROR line, when a layer reads what can't be imported.
mlir::OwningOpRef<mlir::ModuleOp> ImportModule(mlir::MLIRContext& context, const Graph& graph);

// A module with a function that holds this layer. Its operands are arguments of the function, but
// for constants. Null when the layer can't be imported.
mlir::OwningOpRef<mlir::ModuleOp> ImportLayer(mlir::MLIRContext& context, const Layer& layer);

}  // namespace quiren::qir
