#pragma once

namespace quiren::qvm {

// Registers the compile target and the device of the QVM, the interpreter in this library. Every
// machine has it.
void Register();

}  // namespace quiren::qvm
