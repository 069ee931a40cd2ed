#pragma once

namespace quiren::microp {

// Registers the MicroP's device, if the device configuration lists the first accelerator system.
void Register();

}  // namespace quiren::microp
