#pragma once

namespace quiren::neon {

// Enters the target and the device in their registries, where the device configuration lists the
// unit and its driver library is there.
void Register();

}  // namespace quiren::neon
