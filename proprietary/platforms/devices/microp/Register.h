#pragma once

namespace quiren::microp {

// Registers the MicroPDevice, which runs commands, if the device configuration says that this
// machine has the first generation of Kolvex.
void Register();

}  // namespace quiren::microp
