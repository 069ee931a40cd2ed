#pragma once

#include <mlir/Pass/Pass.h>

#include <memory>

// Passes over flows, in the order in which they run. A file each.

namespace quiren::zuna::V3_0 {

// Arguments of a function become `zuna.input_tensor`s: all memory belongs to operations.
std::unique_ptr<mlir::Pass> CreateLegalizeZUNAPass();

}  // namespace quiren::zuna::V3_0
