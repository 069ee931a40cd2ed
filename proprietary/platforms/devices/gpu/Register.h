#pragma once

namespace quiren::gpu {

// Registers the compile target and the device for the GPU, if the device configuration lists it.
// The target isn't registered if one of the libraries that it needs is missing.
void Register();

}  // namespace quiren::gpu
