#pragma once

#include <mlir/IR/BuiltinOps.h>

#include <optional>

#include "proprietary/backends/zuna/v3/command/CmdStreamAssembler.h"
#include "proprietary/backends/zuna/v3/dialect/Ops.h"
#include "qir/serialization/ObjectDeclTable.h"
#include "qir/serialization/OpOriginMap.h"

// Converts a module of `zuna` operations to the programs of the accelerator's cores. Earlier passes
// must have chosen tiles, buffers and signals.

namespace mlir::zuna::V3_0 {

// Gives each buffer of the module an object id, by which commands refer to it until it has an
// address. The id becomes the annotation `objectId` of the operation whose result takes the whole
// buffer. Calls `getId` for each buffer without this annotation, in the order of the module. Also
// numbers the signals between cores.
using ObjectIdFunction = llvm::function_ref<uint64_t(DramBufferInterface owner)>;
void AssignObjectIds(ModuleOp module, ObjectIdFunction getId);

// Appends the commands of each flow to the program of its core, as one batch. If `origins` isn't
// null, it gets the layers that each batch computes.
//
// Fails, for instance, if an operation can't be encoded, with an error on this operation, or if the
// commands don't fit into a program, which is logged.
LogicalResult EncodeModule(ModuleOp module,
                           MutableArrayRef<quiren::zuna::V3_0::CmdStreamAssembler> cores,
                           quiren::platforms::OpOriginMap* origins = nullptr);

// Adds the buffer in which the tensor `value` lies to `objects`, unless it is there already, and
// returns its object id. Logs an error and returns std::nullopt for a constant of an unsupported
// type.
std::optional<uint64_t> RegisterBuffer(Value value, quiren::dla::ObjectDeclTable& objects);

}  // namespace mlir::zuna::V3_0
