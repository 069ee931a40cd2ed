#pragma once

namespace quiren::edma {

// Registers a compile target and a device for each version of EDMA, the copy engine, that the
// device configuration lists, unless this machine has no Kolvex.
void Register();

}  // namespace quiren::edma
