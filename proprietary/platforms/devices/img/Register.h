#pragma once

namespace quiren::img {

// Enters the GPU's target and device in their registries, where the device configuration lists an
// "IMG".
void Register();

}  // namespace quiren::img
