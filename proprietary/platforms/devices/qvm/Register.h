#pragma once

namespace quiren::qvm {

// Registers the compile target and the device of the QVM, which every machine has.
void Register();

}  // namespace quiren::qvm
