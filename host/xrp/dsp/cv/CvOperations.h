// Every operation on pictures. A record's head says which one it is; its parameters stand behind
// that.
#pragma once

#include "host/xrp/dsp/Operation.h"

namespace quiren::host::xrp {

// Differences.cpp
void AbsoluteDifference(const vpu::AbsdiffParams& params, const Call& call);

}  // namespace quiren::host::xrp
