#pragma once

#include <mlir/Pass/PassManager.h>

namespace quiren {
struct CompilerOptions;
}

namespace quiren::zuna::V3_0 {

// Lets a module of layers become flows with tiles, buffers, cores and waits.
void AddPasses(mlir::PassManager& manager, const CompilerOptions& options, uint32_t cores);

}  // namespace quiren::zuna::V3_0
