#pragma once

#include <mlir/IR/BuiltinOps.h>

#include <optional>

#include "compiler/CompilerOptions.h"
#include "compiler/OrderGraph.h"
#include "qir/Context.h"
#include "qir/serialization/CompiledResult.h"
#include "qir/serialization/ObjectDeclTable.h"

namespace quiren::zuna::V3_0 {

// Gives the buffers of a module the ids of their objects. Inputs and outputs have those of their
// tensors; where two would share one, the second gets its own, and so does its entry in `operands`.
void NumberBuffers(mlir::ModuleOp module, qir::Context& context, dla::IOOpndToTensorMap& operands);

// What flows read and write, and in which order they run.
struct BufferPlan {
  dla::ObjectDeclTable objects;
  OrderGraph order;  // a sequence for each core
};
// Nothing when a constant can't be written, which has been logged.
std::optional<BufferPlan> PlanBuffers(mlir::ModuleOp module, uint32_t cores);

// Objects share memory when none of them is needed while another one is.
dla::MemoryMap PlaceBuffers(const BufferPlan& plan, const CompilerOptions& options);

}  // namespace quiren::zuna::V3_0
