#pragma once

#include <cstdint>

namespace quiren::dla {
struct CompiledResult;
}

namespace quiren::platforms::kolvex {

// Returns whether the accelerator system can run results of this target kind (TargetId::Kind).
bool IsMicroPSupported(uint8_t kind);

// Returns whether the accelerator system can run the result in one command with its neighbours. It
// can't if the shape of an output is known only after the result has run.
bool IsMicroPSupported(const dla::CompiledResult& result);

}  // namespace quiren::platforms::kolvex
