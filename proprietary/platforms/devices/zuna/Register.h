#pragma once

namespace quiren::zuna {

// Registers a compile target and a device for each ZUNA version that the device configuration
// lists, if the machine has an accelerator system for it.
void Register();

}  // namespace quiren::zuna
