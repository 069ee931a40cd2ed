#pragma once

namespace quiren::kolvex {

// The devices of the accelerator system.
void Register();

}  // namespace quiren::kolvex
