#pragma once

namespace quiren {
class MemoryManager;
}
namespace quiren::dla {
struct CompiledResult;
}

namespace quiren::compiler {

// Numbers the semaphores by which the command buffers of a result wait for each other, and writes
// the numbers into the commands: all that one buffer signals to another share one. Afterwards no
// binding of a semaphore is left. False when one lacks either end.
bool BindHardwareSemaphores(dla::CompiledResult& result, MemoryManager& manager);

}  // namespace quiren::compiler
