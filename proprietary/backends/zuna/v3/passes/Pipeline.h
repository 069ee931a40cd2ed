#pragma once

#include <mlir/IR/BuiltinOps.h>
#include <mlir/Pass/PassManager.h>

#include "qir/Graph.h"

namespace quiren {
struct CompilerOptions;
}

namespace quiren::zuna::V3_0 {

// Adds the passes that turn a module of layers into flows which can be encoded: with tiles,
// buffers, and a core for each of them. `cores` is the number of cores.
void AddPasses(mlir::PassManager& manager, const CompilerOptions& options, uint32_t cores);

// Imports a graph and runs these passes. Returns nullptr and logs an error if a layer can't be
// imported or a pass fails. `context` must know the `zuna` dialect, as after LoadZunaDialects.
mlir::OwningOpRef<mlir::ModuleOp> MakeFlows(mlir::MLIRContext& context, const qir::Graph& graph,
                                            const CompilerOptions& options, uint32_t cores);

}  // namespace quiren::zuna::V3_0
