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

// Calls `function` once for each number below the size of `bytes`, as the function above does. This
// one is for calls that differ in how long they take: `bytes` has how many bytes each of them works
// on. Starts fewer threads when there is little to do, and begins with the largest parts, so that
// none of these is left over for a single thread at the end.
void ParallelFor(llvm::ArrayRef<uint64_t> bytes, llvm::function_ref<void(size_t)> function);

}  // namespace quiren
