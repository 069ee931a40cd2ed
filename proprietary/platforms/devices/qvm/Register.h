#pragma once

namespace quiren::qvm {

// Enters the interpreter's target and device in their registries.
void Register();

}  // namespace quiren::qvm
