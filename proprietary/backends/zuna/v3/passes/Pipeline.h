#pragma once

#include <mlir/IR/BuiltinOps.h>
#include <mlir/Pass/PassManager.h>

#include "qir/Graph.h"

namespace quiren {
struct CompilerOptions;
}

namespace quiren::zuna::V3_0 {

// Lets a module of layers become flows with tiles, buffers, cores and waits.
void AddPasses(mlir::PassManager& manager, const CompilerOptions& options, uint32_t cores);

// Makes these flows from a graph. Null, and an ERROR line, when a layer can't be imported or a pass
// fails. The context knows the `zuna` dialect.
mlir::OwningOpRef<mlir::ModuleOp> MakeFlows(mlir::MLIRContext& context, const qir::Graph& graph,
                                            const CompilerOptions& options, uint32_t cores);

}  // namespace quiren::zuna::V3_0
