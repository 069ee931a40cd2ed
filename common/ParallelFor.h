#pragma once

#include <llvm/ADT/ArrayRef.h>
#include <llvm/ADT/STLFunctionalExtras.h>

#include <cstddef>
#include <cstdint>

namespace quiren {

// Calls `function` once for each number from 0 to `count` - 1, on up to as many threads as the
// machine has cores. The caller's thread is one of them. Returns when all calls are done. If a
// thread can't be started, the others do its work.
//
// If a call throws an exception, the loop ends early, and ParallelFor throws that exception once
// all threads have ended.
void ParallelFor(size_t count, llvm::function_ref<void(size_t)> function);

// Calls `function(i)` once for each position `i` in `bytes`, on several threads, as the function
// above does. `bytes[i]` tells how many bytes `function(i)` works on. Calls on more bytes are taken
// to last longer, and begin first. If a long call came last, a single thread would still work on it
// when the other threads have ended. If there is little to do, fewer threads are started.
void ParallelFor(llvm::ArrayRef<uint64_t> bytes, llvm::function_ref<void(size_t)> function);

}  // namespace quiren
