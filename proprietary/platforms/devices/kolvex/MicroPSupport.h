#pragma once

#include <cstdint>

namespace quiren::dla {
struct CompiledResult;
}

namespace quiren::platforms::kolvex {

// Returns whether Kolvex can run results of this target kind (TargetId::Kind) on this machine,
// which must have Kolvex. The name comes from the MicroP, which executes commands in the first
// generation of Kolvex, but the function is for both generations.
bool IsMicroPSupported(uint8_t kind);

// Returns whether Kolvex can run `result`: it must support the target kind, and the shapes of all
// outputs must be known before the result runs.
bool IsMicroPSupported(const dla::CompiledResult& result);

}  // namespace quiren::platforms::kolvex
