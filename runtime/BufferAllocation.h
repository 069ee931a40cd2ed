#pragma once

#include <llvm/ADT/STLFunctionalExtras.h>

#include <cstdint>
#include <optional>

namespace quiren::dla {
class ObjectDeclTable;
struct BufferRecord;
struct CompiledResult;
struct MemoryMap;
struct MemoryObject;
}  // namespace quiren::dla

namespace quiren {

class MemoryManager;

// These functions allocate buffers of a compiled result in the memory of its device. They return
// false, and log an error, when that fails.

// Allocates `buffer` unless that has been done. Some managers give it memory only in
// FinalizeAllocation. `owner` is the result that the buffer belongs to. It can be nullptr for a
// buffer of constants or code.
bool AllocateFrom(MemoryManager& manager, dla::BufferRecord& buffer,
                  const dla::CompiledResult* owner);

// Allocates the buffers of the result that have no memory yet, except those of its inputs and
// outputs. Inputs and outputs get their buffers when a transit connects them with another result,
// when the caller binds memory to them, or at the latest before the first run.
//
// `shared` can be the manager of another runtime that has loaded the same constants. Then `manager`
// uses these constants instead of allocating memory for its own. Only a `manager` whose
// CanShareStaticBuffers returns true can do that. For all others, `shared` must be nullptr.
bool AllocateCompiledResultBuffers(dla::CompiledResult& result, MemoryManager& manager,
                                   MemoryManager* shared = nullptr);

// Allocates only the buffers of constants and code.
bool AllocateStaticBuffers(dla::MemoryMap& map, MemoryManager& manager,
                           MemoryManager* shared = nullptr);
// Allocates the buffers of constants and code, and writes the constants of `objects` into them.
bool AllocateAndFillStaticBuffers(const dla::ObjectDeclTable& objects, dla::MemoryMap& map,
                                  MemoryManager& manager);

// Enlarges the buffers that are too small for objects with a dynamic shape, such as a tensor whose
// batch is larger than in earlier inferences. What was in these buffers is lost. `getSize` returns
// how many bytes an object needs in this inference, or std::nullopt if its shape isn't valid, for
// instance because it is too large.
bool EnlargeDynamicBuffers(
    dla::CompiledResult& result, MemoryManager& manager,
    llvm::function_ref<std::optional<uint64_t>(const dla::MemoryObject& object)> getSize);

}  // namespace quiren
