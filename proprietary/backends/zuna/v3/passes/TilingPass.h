#pragma once

#include <mlir/Pass/Pass.h>

#include <memory>

namespace quiren::zuna::V3_0 {

// Finds tiles for each flow that has none yet, one by one. A flow with tiles bears "FirstTileC".
std::unique_ptr<mlir::Pass> CreateTilingPass();

}  // namespace quiren::zuna::V3_0
