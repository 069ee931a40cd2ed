#pragma once

namespace quiren::gpu {

// Registers the compile target and the device for the GPU, if the device configuration lists it.
// The target is left out if a library is missing that it needs.
void Register();

}  // namespace quiren::gpu
