#pragma once

namespace quiren::microp {

// Where the device configuration lists the first accelerator system.
void Register();

}  // namespace quiren::microp
