#pragma once

namespace quiren {

// Enters the targets and devices that this machine has in their registries. Runs by itself when the
// library is loaded. A test that changes the device configuration calls it again.
void RegisterAll();

}  // namespace quiren
