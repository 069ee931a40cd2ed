#pragma once

#include <mlir/IR/BuiltinOps.h>

#include <optional>

#include "compiler/CompilerOptions.h"
#include "compiler/OrderGraph.h"
#include "qir/Context.h"
#include "qir/serialization/CompiledResult.h"
#include "qir/serialization/ObjectDeclTable.h"

namespace quiren::zuna::V3_0 {

// Gives each buffer of a module the id of a memory object. Buffers for inputs and outputs of the
// graph get the id that their tensor has in `operands`. If two buffers would get the same id, the
// second one gets a new one, which is also written to `operands`. Inputs without a buffer
// are marked as unread in `operands`.
void NumberBuffers(mlir::ModuleOp module, qir::Context& context, dla::IOOpndToTensorMap& operands);

// The memory objects that flows read and write, and the order in which the flows run.
struct BufferPlan {
  dla::ObjectDeclTable objects;
  OrderGraph order;  // has a sequence for each core
};
// Returns the plan for a module that runs on `cores` cores. Returns std::nullopt and logs an error
// if one of its constants has an unsupported type.
std::optional<BufferPlan> PlanBuffers(mlir::ModuleOp module, uint32_t cores);

// Finds a place in memory for each object. Temporary objects that aren't needed at the same time
// can share a place.
dla::MemoryMap PlaceBuffers(const BufferPlan& plan, const CompilerOptions& options);

}  // namespace quiren::zuna::V3_0
