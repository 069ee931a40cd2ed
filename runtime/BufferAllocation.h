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

// Allocates memory for `buffer` unless it has some. `owner` is the result that the buffer belongs
// to, or nullptr for a buffer of constants or code.
bool AllocateFrom(MemoryManager& manager, dla::BufferRecord& buffer,
                  const dla::CompiledResult* owner);

// Allocates the buffers of the result that have no memory yet, except those of its inputs and
// outputs: they get theirs when results are connected by transits, or when the caller's memory is
// bound to them, and at the latest before the first run.
//
// If `shared` isn't nullptr, constants needn't be allocated: `manager` may use those in `shared`
// instead. See MemoryManager::ShareStaticBuffers.
bool AllocateCompiledResultBuffers(dla::CompiledResult& result, MemoryManager& manager,
                                   MemoryManager* shared = nullptr);

// Allocates only the buffers of constants and code.
bool AllocateStaticBuffers(dla::MemoryMap& map, MemoryManager& manager,
                           MemoryManager* shared = nullptr);
// Allocates these buffers, too, and then writes the constants of `objects` into them.
bool AllocateAndFillStaticBuffers(const dla::ObjectDeclTable& objects, dla::MemoryMap& map,
                                  MemoryManager& manager);

// Enlarges buffers where the objects with a dynamic shape need more room in this inference.
// `getSize` returns how many bytes such an object needs now, or std::nullopt if its shape is
// impossible.
bool FitOpenObjects(
    dla::CompiledResult& result, MemoryManager& manager,
    llvm::function_ref<std::optional<uint64_t>(const dla::MemoryObject& object)> getSize);

}  // namespace quiren
