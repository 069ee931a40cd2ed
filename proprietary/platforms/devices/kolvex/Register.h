#pragma once

namespace quiren::kolvex {

// Registers the KolvexDevice, which runs commands, if the device configuration says that this
// machine has the second generation of Kolvex.
void Register();

}  // namespace quiren::kolvex
