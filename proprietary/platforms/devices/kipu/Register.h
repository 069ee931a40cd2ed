#pragma once

namespace quiren::kipu {

// The vector processor.
void Register();

}  // namespace quiren::kipu
