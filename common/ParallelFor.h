#pragma once

#include <llvm/ADT/ArrayRef.h>
#include <llvm/ADT/STLFunctionalExtras.h>

#include <cstddef>
#include <cstdint>

namespace quiren {

// Calls `function` for each number below `count`, on the caller's thread and on as many others as
// the machine has cores for. All is done when it returns. A thread that can't be started is no
// failure: the others do its work. Behind a call that throws no others begin, and the caller gets
// that exception once all threads have ended.
void ParallelFor(size_t count, llvm::function_ref<void(size_t)> function);
// The same for parts that work on so many bytes each. Few of them are done before a thread has
// started, and the largest begin first: no thread is left with one when the others are done.
void ParallelFor(llvm::ArrayRef<uint64_t> bytes, llvm::function_ref<void(size_t)> function);

}  // namespace quiren
