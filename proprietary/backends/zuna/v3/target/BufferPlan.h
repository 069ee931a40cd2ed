#pragma once

#include <mlir/IR/BuiltinOps.h>

#include <optional>

#include "compiler/CompilerOptions.h"
#include "compiler/OrderGraph.h"
#include "qir/Context.h"
#include "qir/serialization/CompiledResult.h"
#include "qir/serialization/ObjectDeclTable.h"

namespace quiren::zuna::V3_0 {

// Gives each buffer of a module the id of an object in memory. Buffers of inputs and outputs get
// the id of their tensor in `operands`. If two would get the same id, the second one gets a new id,
// which is also written to `operands`.
void NumberBuffers(mlir::ModuleOp module, qir::Context& context, dla::IOOpndToTensorMap& operands);

// The objects that flows read and write, and the order in which the flows run.
struct BufferPlan {
  dla::ObjectDeclTable objects;
  OrderGraph order;  // has a sequence for each core
};
// Returns std::nullopt and logs an error if a constant can't be written.
std::optional<BufferPlan> PlanBuffers(mlir::ModuleOp module, uint32_t cores);

// Gives each object a place in memory. Objects that aren't needed at the same time can share one.
dla::MemoryMap PlaceBuffers(const BufferPlan& plan, const CompilerOptions& options);

}  // namespace quiren::zuna::V3_0
