#pragma once

#include <mlir/IR/BuiltinOps.h>
#include <mlir/Pass/PassManager.h>

#include "qir/Graph.h"

namespace quiren {
struct CompilerOptions;
}

namespace quiren::zuna::V3_0 {

// Adds the passes that turn a module of layers into flows, which are blocks whose operations run on
// ZUNA's engines. Afterwards each flow has tiles and a core, and each tensor has a buffer, but no
// address yet. `cores` is the number of cores.
void AddPasses(mlir::PassManager& manager, const CompilerOptions& options, uint32_t cores);

// Imports a graph as an MLIR module, and runs the passes of AddPasses on it. Returns nullptr and
// logs an error if that fails, for example because a layer can't be imported. `context` must know
// the `zuna` dialect, for which there is LoadZunaDialects.
mlir::OwningOpRef<mlir::ModuleOp> MakeFlows(mlir::MLIRContext& context, const qir::Graph& graph,
                                            const CompilerOptions& options, uint32_t cores);

}  // namespace quiren::zuna::V3_0
