#pragma once

namespace quiren {

// Registers the compile targets and devices that this machine has, so that the compiler and the
// runtime find them. Runs by itself when the library is loaded. A test that changes the machine's
// configuration has to call it again. That adds targets, but removes none.
void RegisterAll();

}  // namespace quiren
