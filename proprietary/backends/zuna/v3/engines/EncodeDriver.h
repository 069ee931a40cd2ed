#pragma once

#include <mlir/IR/BuiltinOps.h>

#include <optional>

#include "proprietary/backends/zuna/v3/command/CmdStreamAssembler.h"
#include "proprietary/backends/zuna/v3/dialect/Ops.h"
#include "qir/serialization/ObjectDeclTable.h"
#include "qir/serialization/OpOriginMap.h"

// From a module whose tiles and buffers are settled to the programs of the cores.

namespace mlir::zuna::V3_0 {

// Commands name buffers by the ids of their objects, which stand in the module as "objectId" on the
// operations that define the tensors. `getId` is asked for each buffer that has none, in the order
// of the module. Signals between cores are numbered by position.
using ObjectIdFunction = llvm::function_ref<uint64_t(DramBufferInterface owner)>;
void AssignObjectIds(ModuleOp module, ObjectIdFunction getId);

// Each flow becomes a batch of its core. `origins`, unless null, gets the layers of each batch.
// Fails when an operation can't be encoded, which is reported on it, and when the commands don't
// fit into a stream, which is logged.
LogicalResult EncodeModule(ModuleOp module,
                           MutableArrayRef<quiren::zuna::V3_0::CmdStreamAssembler> cores,
                           quiren::platforms::OpOriginMap* origins = nullptr);

// Declares the buffer in which the value lies, and returns its object's id. Nothing when it is a
// constant that can't be written, which has been logged.
std::optional<uint64_t> RegisterBuffer(Value value, quiren::dla::ObjectDeclTable& objects);

}  // namespace mlir::zuna::V3_0
