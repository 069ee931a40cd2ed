#pragma once

namespace quiren::edma {

// The compilers and devices of the generations that this machine has, behind the accelerator
// system's.
void Register();

}  // namespace quiren::edma
