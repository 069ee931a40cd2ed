#pragma once

#include <cstdint>

namespace quiren::dla {
struct CompiledResult;
}

namespace quiren::platforms::kolvex {

// Returns whether Kolvex can run results of this target kind (TargetId::Kind). The name comes from
// the MicroP, which executes commands in the first generation of Kolvex, but the function is for
// both generations.
bool IsMicroPSupported(uint8_t kind);

// Returns whether Kolvex can run `result` in one command with others. It can't if the shape of an
// output is known only after the result has run.
bool IsMicroPSupported(const dla::CompiledResult& result);

}  // namespace quiren::platforms::kolvex
