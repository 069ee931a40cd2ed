#pragma once

namespace quiren::zuna {

// Registers a compile target and a device for each version of ZUNA that the device configuration
// lists, unless this machine lacks the generation of Kolvex that the version works with.
void Register();

}  // namespace quiren::zuna
