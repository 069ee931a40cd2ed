#pragma once

namespace quiren::edma {

// The devices of the generations that this machine has.
void Register();

}  // namespace quiren::edma
