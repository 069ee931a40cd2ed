#pragma once

#include <cstdint>

namespace quiren::dla {
struct CompiledResult;
}

namespace quiren::platforms::kolvex {

// Whether the accelerator system takes work for devices of the kind.
bool IsMicroPSupported(uint8_t kind);

// Whether it runs the result, together with its neighbours: all of its shapes are known before.
bool IsMicroPSupported(const dla::CompiledResult& result);

}  // namespace quiren::platforms::kolvex
