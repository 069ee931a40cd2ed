#pragma once

namespace quiren::kolvex {

// Registers the device that runs the commands of the second accelerator system, if the device
// configuration lists that system.
void Register();

}  // namespace quiren::kolvex
