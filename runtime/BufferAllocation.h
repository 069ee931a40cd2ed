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

// Gives the buffer memory unless it has some. `owner` is null for static data.
bool AllocateFrom(MemoryManager& manager, dla::BufferRecord& buffer,
                  const dla::CompiledResult* owner);

// All buffers of the result that don't have memory yet, but for those of its inputs and outputs,
// which get theirs when something is bound to them. Where there is a `shared` manager, static data
// may lie there.
bool AllocateCompiledResultBuffers(dla::CompiledResult& result, MemoryManager& manager,
                                   MemoryManager* shared = nullptr);

// The buffers of code and constants alone.
bool AllocateStaticBuffers(dla::MemoryMap& map, MemoryManager& manager,
                           MemoryManager* shared = nullptr);
// And then writes the constants that the table declares.
bool AllocateAndFillStaticBuffers(const dla::ObjectDeclTable& objects, dla::MemoryMap& map,
                                  MemoryManager& manager);

// Makes room for the objects whose shapes the graph leaves open, as they are in this inference.
// `getSize` says how much one takes, or nothing when there can't be such an object.
bool FitOpenObjects(
    dla::CompiledResult& result, MemoryManager& manager,
    llvm::function_ref<std::optional<uint64_t>(const dla::MemoryObject& object)> getSize);

}  // namespace quiren
