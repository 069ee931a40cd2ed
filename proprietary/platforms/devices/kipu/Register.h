#pragma once

namespace quiren::kipu {

// Registers the compile target and the device for the KIPU, the chip's vector processor, if the
// device configuration lists it.
void Register();

}  // namespace quiren::kipu
