#pragma once

namespace quiren::edma {

// Registers a compile target and a device for each EDMA version that the device configuration
// lists, if the machine has an accelerator system for it.
void Register();

}  // namespace quiren::edma
