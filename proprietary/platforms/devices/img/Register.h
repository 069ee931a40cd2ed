#pragma once

namespace quiren::img {

// Registers the compile target and the device for the GPU, if the device configuration lists it as
// "IMG" and its vendor's library is installed.
void Register();

}  // namespace quiren::img
