#pragma once

namespace quiren {
class MemoryManager;
}
namespace quiren::dla {
struct CompiledResult;
}

namespace quiren::compiler {

// Gives numbers to the hardware semaphores by which the command buffers of a result wait for each
// other, and writes them into the commands. Two semaphores get the same number if the same buffer
// signals both, and the same buffer waits for both. Removes the bindings that told where the
// numbers go. Returns false and logs an error if no buffer signals a semaphore, or none waits for
// it.
bool BindHardwareSemaphores(dla::CompiledResult& result, MemoryManager& manager);

}  // namespace quiren::compiler
