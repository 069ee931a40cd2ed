#pragma once

namespace quiren::gpu {

// Enters the GPU's target and device in their registries, as far as this machine has what they
// need.
void Register();

}  // namespace quiren::gpu
