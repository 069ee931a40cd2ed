#pragma once

namespace quiren::zuna {

// The compilers and devices of the generations that this machine has.
void Register();

}  // namespace quiren::zuna
