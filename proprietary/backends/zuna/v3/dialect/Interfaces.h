#pragma once

#include <mlir/IR/OpDefinition.h>

#include "proprietary/backends/zuna/v3/dialect/BufferPitch.h"
#include "qir/serialization/ObjectDeclTable.h"

namespace quiren::zuna::V3_0 {
class CmdStreamAssembler;
struct FlowTiles;
}  // namespace quiren::zuna::V3_0

namespace mlir::zuna::V3_0 {

class BufferAnalysis;
class DependencyAnalysis;

// What a buffer in memory is for: a constant, an input, ...
using MemoryKind = quiren::dla::ObjectKind;

// The methods in Interfaces.td call these functions if an operation doesn't define its own method.
namespace detail {
uint32_t GetBufferCMode(Operation* op);
uint64_t GetBufferSize(Operation* op);
void GetBufferPitch(Operation* op, BufferPitch& pitch);
SmallVector<Operation*, 4> GetCfgConsumers(Operation* op);
[[noreturn]] void FailMissingMethod(Operation* op, StringRef method);
}  // namespace detail

}  // namespace mlir::zuna::V3_0

#include "proprietary/backends/zuna/v3/dialect/Interfaces.h.inc"
