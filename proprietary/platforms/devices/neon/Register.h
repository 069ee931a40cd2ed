#pragma once

namespace quiren::neon {

// Registers the compile target and the device for NEON, the CPU's vector unit, if the device
// configuration lists it and its driver library can be used.
void Register();

}  // namespace quiren::neon
